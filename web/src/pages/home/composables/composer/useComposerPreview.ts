import { type Ref, shallowRef, watch } from 'vue'

/** A starter prompt that is shown over the text field before it is chosen. */
export interface ComposerPreview {
  text: string
  /** The prompt was chosen, and is about to become the composer's text. */
  landing: boolean
}

/** The text field's place, so that a preview breaks its lines where typed text would. */
export function useComposerPreviewBox(
  textarea: Readonly<Ref<HTMLElement | null>>,
  shown: Readonly<Ref<boolean>>,
) {
  const box = shallowRef<Record<'top' | 'left' | 'width', string>>()
  watch(
    [shown, textarea],
    ([isShown, field]) => {
      if (!isShown) return
      box.value = field
        ? { top: `${field.offsetTop}px`, left: `${field.offsetLeft}px`, width: `${field.offsetWidth}px` }
        : undefined
    },
    { immediate: true, flush: 'post' },
  )
  return box
}
