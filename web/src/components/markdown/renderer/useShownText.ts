import { onBeforeUnmount, type Ref, ref, watch } from 'vue'

type Options = {
  content: string
  /** More text will follow at the end. */
  streaming: boolean
  /** Text that arrives in gushes is shown at an even pace. */
  effects: boolean
  /** A long text is drawn a piece in each frame, so that the page never stands still. */
  batchRendering: boolean
}

const PIECE = 16_000

/** How much of a text is shown by now. It follows the text at most once a frame, however often more arrives. */
export function useShownText(options: Readonly<Options>): Ref<{ text: string; isWhole: boolean }> {
  let length = 0
  let lastArrival = 0
  /** Time between arrivals, averaged. */
  let interval = 0
  let frame = 0

  function next() {
    const { content, streaming, effects, batchRendering } = options
    const missing = content.length - length
    let step = missing
    // What came in one gush is spread over the time until the next, most of it at once.
    if (streaming && effects && interval > 25) step = Math.ceil((missing * 25) / interval)
    if (batchRendering) step = Math.min(step, PIECE)
    length = Math.max(0, length + step)
    // A character of two units comes whole.
    if (/[\ud800-\udbff]/.test(content[length - 1] ?? '')) length++
    length = Math.min(length, content.length)
    if (length < content.length) frame ||= requestAnimationFrame(update)
    return { text: content.slice(0, length), isWhole: !streaming && length === content.length }
  }
  function update() {
    frame = 0
    shown.value = next()
  }
  const shown = ref(next())

  watch(
    () => options.content,
    () => {
      const now = performance.now()
      interval = 0.7 * interval + 0.3 * Math.min(now - lastArrival, 400)
      lastArrival = now
    },
  )
  watch(
    () => [options.content, options.streaming, options.effects],
    () => {
      if (options.streaming && options.effects) frame ||= requestAnimationFrame(update)
      else {
        cancelAnimationFrame(frame)
        update()
      }
    },
  )
  onBeforeUnmount(() => cancelAnimationFrame(frame))
  return shown
}
