/** The elements that own the keys pressed inside them, the code editors and the terminal among them. */
export const TEXT_INPUT_OWNER = [
  'input',
  'textarea',
  'select',
  '[contenteditable]:not([contenteditable="false"])',
  ...['textbox', 'combobox', 'listbox', 'menu', 'tree', 'grid', 'slider', 'spinbutton'].map(
    (role) => `[role="${role}"]`,
  ),
  '.monaco-editor',
  '.cm-editor',
  '.xterm',
].join(',')

export const focusIsInTextInput = (root: Document = document) =>
  Boolean(root.activeElement?.closest(TEXT_INPUT_OWNER))
