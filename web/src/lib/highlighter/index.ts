import type { WorkerAnswer, WorkerRequest } from './highlight.worker'
import type { CodeRequest } from './render-code'

export type { CodeThemes, InlineMark } from './render-code'

type Pending = { resolve: (html: string) => void; reject: (reason: Error) => void }

let worker: Worker | undefined
let lastId = 0
const pending = new Map<number, Pending>()

/**
 * Returns the code as HTML, one element for each line. Runs in a worker: a grammar's first use alone would hold up
 * typing and scrolling for half a second.
 */
export async function highlightCode(request: CodeRequest): Promise<string> {
  // Unit tests run where there are no workers.
  if (import.meta.env.DEV && typeof Worker === 'undefined') {
    return (await import('./render-code')).renderCode(request)
  }
  worker ??= startWorker()
  const id = ++lastId
  const answer = new Promise<string>((resolve, reject) => pending.set(id, { resolve, reject }))
  worker.postMessage({ id, request } satisfies WorkerRequest)
  return answer
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight.worker.ts', import.meta.url), { type: 'module' })
  started.addEventListener('message', ({ data: { id, html } }: MessageEvent<WorkerAnswer>) => {
    const request = pending.get(id)
    pending.delete(id)
    if (html === undefined) request?.reject(new Error('The code could not be highlighted'))
    else request?.resolve(html)
  })
  // A request that goes wrong gets an answer. This event is about the worker itself, whose file didn't load.
  started.addEventListener('error', () => {
    worker = undefined // so that the next request tries again
    for (const { reject } of pending.values()) reject(new Error('The highlighter could not be started'))
    pending.clear()
  })
  return started
}
