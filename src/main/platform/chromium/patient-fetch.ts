type Dispatcher = { dispatch(options: object, handler: unknown): boolean }

/** Where Node keeps the connection pool of its `fetch`; it is there by the time a request is dispatched. */
const NODE_DISPATCHER = Symbol.for('undici.globalDispatcher.1')

/**
 * Node's `fetch` gives up when an answer has not begun after five minutes, and a backup can take longer. Here the
 * caller's signal is the only limit, as in Electron.
 */
export function patientFetch(url: URL, init: RequestInit): Promise<Response> {
  const dispatcher: Dispatcher = {
    dispatch(options, handler) {
      const pool = Reflect.get(globalThis, NODE_DISPATCHER) as Dispatcher
      return pool.dispatch({ ...options, headersTimeout: 0 }, handler)
    },
  }
  return fetch(url, { ...init, dispatcher } as RequestInit)
}
