import { onBeforeUnmount, type Ref, shallowRef, watch } from 'vue'
import { noteMotion } from '@/lib/page-motion'

type Options = {
  content: string
  /** More text will follow at the end. */
  streaming: boolean
  /** Text that arrives in bursts is shown at an even pace. */
  effects: boolean
  /** A long text is drawn a piece in each frame, so that the page never stands still. */
  batchRendering: boolean
}
type ShownText = { text: string; isWhole: boolean }

/** More than 30 updates a second are no help to the reader, and each costs the page a layout. */
const UPDATE_MS = 1000 / 30
/** The most that is added in one frame: so many characters, or fewer that hold so many marks and line breaks. */
const PIECE = 16_000
const MARKS_IN_PIECE = 3000
/** Without batches a reply of ordinary length is there at once, but no text may stop the page. */
const PIECES_AT_ONCE = 3

function pieceLength(text: string, start: number, pieces: number): number {
  const piece = text.slice(start, start + PIECE * pieces)
  let marks = MARKS_IN_PIECE * pieces
  for (const { index } of piece.matchAll(/[\n*_~`[\]()<>|$\\-]/g)) {
    if (--marks === 0) return index + 1
  }
  return piece.length
}

let keysPressed = 0
globalThis.addEventListener?.('keydown', () => keysPressed++, { capture: true })

/** How much of a text is shown by now. */
export function useShownText(options: Readonly<Options>): Ref<ShownText> {
  let length = 0
  let frame = 0
  let lastUpdate = -Infinity
  let keysSeen = keysPressed
  let lastArrival = performance.now()
  /** The average time between arrivals. */
  let interval = 0

  function next(): ShownText {
    const { content, streaming, effects, batchRendering } = options
    const missing = content.length - length
    // A burst of text is spread over the time until the next, most of it at once.
    const share = streaming && effects ? Math.min(1, (1.5 * UPDATE_MS) / interval) : 1
    const step = Math.min(
      Math.ceil(missing * share),
      pieceLength(content, length, batchRendering ? 1 : PIECES_AT_ONCE),
    )
    length = Math.max(0, length + step)
    // A surrogate pair is never split.
    if (/[\ud800-\udbff]/.test(content[length - 1] ?? '')) length++
    length = Math.min(length, content.length)
    if (length < content.length) requestUpdate()
    return { text: content.slice(0, length), isWhole: !streaming && length === content.length }
  }

  function requestUpdate() {
    frame ||= requestAnimationFrame((time) => {
      frame = 0
      const isAfterKey = keysPressed > keysSeen
      keysSeen = keysPressed
      if (options.streaming) {
        noteMotion()
        // After a key the next update waits longer, so that the typed letter has its frame to itself.
        const pause = isAfterKey ? 3 * UPDATE_MS : UPDATE_MS
        // A frame comes a little early or late.
        if (time - lastUpdate < pause - 5) return requestUpdate()
      }
      lastUpdate = time
      shown.value = next()
    })
  }
  function updateNow() {
    cancelAnimationFrame(frame)
    frame = 0
    shown.value = next()
  }

  const shown = shallowRef(next())
  watch(
    () => options.content,
    () => {
      const now = performance.now()
      interval = 0.7 * interval + 0.3 * Math.min(now - lastArrival, 400)
      lastArrival = now
      if (options.streaming) requestUpdate()
      else updateNow()
    },
  )
  watch(() => [options.streaming, options.effects], updateNow)
  onBeforeUnmount(() => cancelAnimationFrame(frame))
  return shown
}
