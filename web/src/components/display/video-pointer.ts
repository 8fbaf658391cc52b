/** The mouse over the desktop's video, as pointer messages in the desktop's own pixels. */
import { clamp } from '@vueuse/core'
import type { SendDisplayInput } from '@/composables/display/types'

const FALLBACK_DISPLAY_WIDTH = 1280
const FALLBACK_DISPLAY_HEIGHT = 960
const WHEEL_UP = 8
const WHEEL_DOWN = 16

const buttonBit = ({ button }: MouseEvent) => [1, 2, 4][button] ?? 0

/** The desktop's pixel under the pointer, or undefined on the bars beside the picture. */
export function resolveVideoPoint(video: HTMLVideoElement | null, { clientX, clientY }: MouseEvent) {
  if (!video) return undefined
  const width = video.videoWidth || FALLBACK_DISPLAY_WIDTH
  const height = video.videoHeight || FALLBACK_DISPLAY_HEIGHT
  const box = video.getBoundingClientRect()
  const scale = Math.min(box.width / width, box.height / height)
  const x = (clientX - box.left - (box.width - width * scale) / 2) / scale
  const y = (clientY - box.top - (box.height - height * scale) / 2) / scale
  if (!(x >= 0 && y >= 0 && x <= width && y <= height)) return undefined
  return { x: clamp(Math.round(x), 0, width - 1), y: clamp(Math.round(y), 0, height - 1) }
}

export interface VideoPointerOptions {
  video: () => HTMLVideoElement | null
  inputReady: () => boolean
  send: SendDisplayInput
  /** A button went down on the picture. */
  onPress: (event: MouseEvent) => void
  onRelease: (event: MouseEvent) => void
}

export function createVideoPointer({ video, inputReady, send, onPress, onRelease }: VideoPointerOptions) {
  let pointerMask = 0
  let lastPointerPoint: { x: number; y: number } | undefined

  const pointOf = (event: MouseEvent) => (inputReady() ? resolveVideoPoint(video(), event) : undefined)

  function sendAt(point: typeof lastPointerPoint, mask: number) {
    if (!point) return
    lastPointerPoint = point
    send({ type: 'pointer', ...point, button_mask: mask })
  }

  function onPointerDown(event: MouseEvent) {
    const point = pointOf(event)
    if (!point) return
    onPress(event)
    pointerMask |= buttonBit(event)
    sendAt(point, pointerMask)
  }

  function onPointerMove(event: MouseEvent) {
    sendAt(pointOf(event), pointerMask)
  }

  function onPointerUp(event: MouseEvent) {
    onRelease(event)
    const wasHeld = (pointerMask & buttonBit(event)) !== 0
    pointerMask &= ~buttonBit(event)
    // A drag that ends beside the picture is released at its last point inside.
    sendAt(pointOf(event) ?? (wasHeld ? lastPointerPoint : undefined), pointerMask)
  }

  function onPointerLeave(event: MouseEvent) {
    pointerMask = 0
    sendAt(pointOf(event) ?? lastPointerPoint, 0)
  }

  function onWheel(event: WheelEvent) {
    // The desktop only knows scrolling up and down.
    if (event.deltaY === 0) return
    const point = pointOf(event)
    sendAt(point, pointerMask | (event.deltaY < 0 ? WHEEL_UP : WHEEL_DOWN))
    sendAt(point, pointerMask)
  }

  /** Forgets the pressed buttons, after the desktop has been told to release them. */
  function reset() {
    pointerMask = 0
    lastPointerPoint = undefined
  }

  return { onPointerDown, onPointerMove, onPointerUp, onPointerLeave, onWheel, reset }
}
