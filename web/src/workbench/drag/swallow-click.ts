/** Drops the click that the browser makes of a drag's release. */

const CLICK_WAIT_MS = 100
const RELEASE_WAIT_MS = 2000

/** Listener options that hold for `ms`, and a function that ends them early. */
function listenFor(ms: number) {
  const listeners = new AbortController()
  const stop = () => listeners.abort()
  setTimeout(stop, ms)
  return { stop, options: { capture: true, signal: listeners.signal } }
}

export function swallowNextClick() {
  const { stop, options } = listenFor(CLICK_WAIT_MS)
  window.addEventListener(
    'click',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
      stop()
    },
    options,
  )
  // After a new press, the next click is a real one.
  window.addEventListener('pointerdown', stop, options)
}

/** Call it for a drag that was cancelled while the button is still down. */
export function swallowClickOfRelease(pointerId: number) {
  const { stop, options } = listenFor(RELEASE_WAIT_MS)
  window.addEventListener(
    'pointerup',
    (event) => {
      if (event.pointerId !== pointerId) return
      stop()
      swallowNextClick()
    },
    options,
  )
  window.addEventListener('pointerdown', stop, options)
  window.addEventListener('pointercancel', stop, options)
  window.addEventListener('blur', stop, { signal: options.signal })
}
