import { type CodeRequest, renderCode } from './render-code'

export type WorkerRequest = { id: number; request: CodeRequest }
export type WorkerAnswer = { id: number; html?: string }

// Take the requests one after the other: a growing text is only read on from what came before.
let last: Promise<unknown> = Promise.resolve()

addEventListener('message', ({ data: { id, request } }: MessageEvent<WorkerRequest>) => {
  last = last
    .then(() => renderCode(request))
    .then(
      (html) => postMessage({ id, html } satisfies WorkerAnswer),
      () => postMessage({ id } satisfies WorkerAnswer),
    )
})
