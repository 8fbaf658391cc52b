/** The key code that some browsers report instead of `isComposing` for the key that ends a composition. */
const INPUT_METHOD_KEY_CODE = 229

/** Whether a key belongs to a word that is still being composed in Chinese or Japanese. */
export const isComposingKey = ({ isComposing, keyCode }: Pick<KeyboardEvent, 'isComposing' | 'keyCode'>) =>
  isComposing || keyCode === INPUT_METHOD_KEY_CODE
