/** Whether the page is in motion, by the wheel or by a text that is arriving. Work that can wait would make it stutter. */
const SETTLE_MS = 400

let lastMotion = -Infinity

export function noteMotion() {
  lastMotion = performance.now()
}

export const isInMotion = () => performance.now() - lastMotion < SETTLE_MS

globalThis.addEventListener?.('wheel', noteMotion, { capture: true, passive: true })
