import { computed, ref, toValue, watch, type MaybeRefOrGetter } from 'vue'

/**
 * Tells whether a scroller has more content above or below what shows. `fadeStyle` sets the distances of the
 * `scroll-fade` class accordingly.
 */
export function useScrollFade(scroller: MaybeRefOrGetter<HTMLElement | null | undefined>) {
  const fadeTop = ref(false)
  const fadeBottom = ref(false)

  function update() {
    const element = toValue(scroller)
    if (!element) return
    fadeTop.value = element.scrollTop > 1
    fadeBottom.value = element.scrollHeight - element.clientHeight - element.scrollTop > 1
  }

  watch(
    () => toValue(scroller),
    (element, _before, onCleanup) => {
      update()
      if (!element) return
      // The scroller keeps its size while its content grows, so its children are watched too.
      const sizes = new ResizeObserver(update)
      const observe = () => [element, ...element.children].forEach((part) => sizes.observe(part))
      observe()
      const children = new MutationObserver(observe)
      children.observe(element, { childList: true })
      element.addEventListener('scroll', update, { passive: true })
      onCleanup(() => {
        sizes.disconnect()
        children.disconnect()
        element.removeEventListener('scroll', update)
      })
    },
    { immediate: true, flush: 'post' },
  )

  const fadeStyle = computed(() => ({
    '--scroll-fade-top': fadeTop.value ? '16px' : '0px',
    '--scroll-fade-bottom': fadeBottom.value ? '16px' : '0px',
  }))

  return { fadeTop, fadeBottom, fadeStyle }
}
