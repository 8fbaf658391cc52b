import { onMounted, useTemplateRef, watch } from 'vue'

type Text = string | number
type TextElement = HTMLInputElement | HTMLTextAreaElement

/**
 * Binds a text element to a model. The element's value is written only when it differs in meaning: rewriting
 * "1.0" as 1 would move the caret, and any write while a Chinese or Japanese word is being composed destroys it.
 * The template gives the element ref="text" and the listeners returned here.
 */
export function useTextValue(
  props: { modelValue?: Text | null; defaultValue?: Text },
  emit: (text: string) => void,
) {
  const element = useTemplateRef<TextElement>('text')
  let composing = false

  function show(value: Text | null | undefined) {
    const field = element.value
    if (!field || composing || means(field.value, value ?? '')) return
    field.value = String(value ?? '')
  }

  onMounted(() => show(props.modelValue ?? props.defaultValue))
  watch(() => props.modelValue, show, { flush: 'post' })

  function take() {
    if (!composing && element.value) emit(element.value.value)
  }

  return {
    input: take,
    compositionstart() {
      composing = true
    },
    compositionend() {
      composing = false
      take()
    },
    /** Keys of the input method are not keys of the page: Enter picks a word, Escape drops it. */
    keydown(event: KeyboardEvent) {
      if (event.isComposing || event.keyCode === 229) event.stopImmediatePropagation()
    },
  }
}

function means(text: string, value: Text) {
  return text === String(value) || (typeof value === 'number' && text.trim() !== '' && Number(text) === value)
}
