import { TextDecoderStream, TransformStream } from 'node:stream/web'
import { BroadcastChannel } from 'node:worker_threads'
import { afterAll, vi } from 'vitest'

// The test page lacks these globals, or has versions that don't work with Node's other ones.
Object.assign(globalThis, { TextDecoderStream, TransformStream, BroadcastChannel })

// A component that loads on demand may still be on its way, which fails the run once the environment is gone.
// Compiling it on a busy computer can take longer than a hook usually may.
afterAll(() => vi.dynamicImportSettled(), 300_000)

// `waitFor` gives up after a second, which a busy computer can miss, and has no setting for that.
const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 15_000, ...options })
