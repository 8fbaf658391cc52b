/**
 * The payload of a provider import link. It holds an API key, so it leaves the address, and the browser's history with
 * it, before the server is asked for anything.
 */
let opened = ''

/** Has to be called before the router exists, which would keep a copy of the address. */
export function followImportLinks() {
  keepPayload()
  window.addEventListener('popstate', keepPayload)
}

function keepPayload() {
  const payload = new URLSearchParams(location.hash.slice(1)).get('payload')
  if (payload === null) return
  opened = payload
  history.replaceState(history.state, '', location.pathname)
}

/** The payload that was opened last, once. Empty when there is none. */
export function takeImportPayload(): string {
  // A link inside the page changes the address without an event.
  keepPayload()
  const payload = opened
  opened = ''
  return payload
}
