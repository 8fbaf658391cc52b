/** A workspace with one text file behind the real API client, and a page in which composables can run. */
import { PiniaColada } from '@pinia/colada'
import { createPinia } from 'pinia'
import { onTestFinished, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { setupApiClient } from '@/lib/api-client'
import { utf8ByteLength } from '@/utils/format-bytes'

type Operation = 'stat' | 'read' | 'write'
type Write = { content: string; expectedRevision?: string }

export const refusal = (status: number, code: string) => Response.json({ code, status }, { status })

export function createDisk(initial: string | null) {
  // Answers wait on a timer, so under fake time none arrives until a test moves the clock with
  // pass or settled.
  vi.useFakeTimers()
  let file: { content: string; size: number; revision: string; modTime: string } | null = null
  let version = 0
  const calls: Operation[] = []
  const writes: Write[] = []
  const failures = new Map<Operation, () => Response>()
  const delays = new Map<Operation, number>()

  // Every call makes a new revision, even for equal content or a deletion: the initial file is r1,
  // the next change r2. A test can pass a size that differs from the real one.
  function set(content: string | null, size = utf8ByteLength(content ?? '')) {
    version += 1
    const modTime = new Date().toISOString()
    file = content === null ? null : { content, size, revision: `r${version}`, modTime }
  }
  set(initial)

  function answer(operation: Operation, body: string): Response {
    // A planned failure comes before the work, so such a write is neither recorded nor stored.
    const failure = failures.get(operation)
    if (failure) return failure()
    if (operation === 'write') {
      const { content, expectedRevision } = JSON.parse(body) as Write
      // Recorded before the revision is checked, so a refused write still shows up in writes.
      writes.push({ content, expectedRevision })
      // A write without a revision goes through unchecked. One with a revision is refused after a
      // deletion too, since there is no revision left to match.
      if (expectedRevision && expectedRevision !== file?.revision)
        return refusal(409, 'workspace_file.revision_conflict')
      set(content)
    }
    if (!file) return refusal(404, 'workspace_file.not_found')
    return Response.json(file)
  }

  setupApiClient({
    baseUrl: 'http://localhost/api',
    async fetch(input) {
      const request = input as Request
      const operation = (/\/fs\/(read|write)/.exec(request.url)?.[1] ?? 'stat') as Operation
      calls.push(operation)
      // The answer is fixed when the request arrives. A set during the delay below doesn't change
      // what the caller gets.
      const response = answer(operation, await request.text())
      await new Promise((resolve) => setTimeout(resolve, delays.get(operation) ?? 1))
      return response
    },
  })

  const app = createApp({}).use(createPinia()).use(PiniaColada)
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    vi.useRealTimers()
  })

  return {
    set,
    text: () => file?.content ?? null,
    count: (operation: Operation) => calls.filter((call) => call === operation).length,
    writes,
    failures,
    /** How long an answer is on its way, after the server has done the work. */
    delays,
    // The app supplies the stores and the query cache, and the scope owns the watchers, which stop
    // when the test ends.
    run: <Result>(setup: () => Result) => app.runWithContext(() => scope.run(setup)!),
  }
}

export const pass = (ms = 50) => vi.advanceTimersByTimeAsync(ms)

/**
 * The clock has to move before the await: work that waits for an answer would otherwise never
 * finish.
 */
export async function settled<Result>(work: Promise<Result>): Promise<Result> {
  await pass()
  return work
}
