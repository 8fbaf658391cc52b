declare global {
  interface Window {
    /** `pre-paint.js` provides it, since it has to work without any other code of the page. */
    showBootFailure?: (detail: string) => void
  }
}

/** Shows that the interface could not start. */
export const showBootFailure = (detail: string) => window.showBootFailure?.(detail)
