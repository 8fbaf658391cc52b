/*
 * Replaces the browser's XMLHttpRequest with a class that sends nothing and keeps its newest
 * instance. Each test starts an upload, then plays the server through that instance: it reports
 * progress, answers or aborts. The promise from uploadWithProgress shows what came of it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type UploadOptions, uploadWithProgress } from './upload-with-progress'

/** The browser's side of one upload; the test plays the network. */
class Upload {
  /**
   * Set by the constructor, which the code under test calls synchronously, so it is there as soon
   * as upload() returns.
   */
  static latest: Upload
  upload: { onprogress?: (event: object) => void } = {}
  sent?: FormData
  status = 0
  responseText = ''
  onload = () => {}
  onerror = () => {}
  onabort = () => {}
  onloadend = () => {}
  open = vi.fn()
  setRequestHeader = vi.fn()
  /**
   * Gives an id only for the request header's name and null for others, as a browser does for a
   * missing header.
   */
  getResponseHeader = (name: string) => (name === 'X-Request-ID' ? 'r1' : null)
  constructor() {
    Upload.latest = this
  }
  send(body: FormData) {
    this.sent = body
  }
  /**
   * Like a browser, calls the handler for the outcome first and onloadend after it.
   */
  abort() {
    this.onabort()
    this.onloadend()
  }
  /**
   * Status and text must be in place before onload, whose handler reads both.
   */
  answer(status: number, text: string) {
    Object.assign(this, { status, responseText: text })
    this.onload()
    this.onloadend()
  }
}

beforeEach(() => void vi.stubGlobal('XMLHttpRequest', Upload))
afterEach(() => void vi.unstubAllGlobals())

const upload = (options: Partial<UploadOptions> = {}) =>
  uploadWithProgress({ url: '/bots/backup/import', formData: new FormData(), ...options })

it('tells how far it is, and answers what the server says', async () => {
  const onProgress = vi.fn()
  const answer = upload({ onProgress })
  const report = Upload.latest.upload.onprogress!
  report({ loaded: 1000, total: 2000, lengthComputable: true })
  // With a length that can't be computed, percent is 0 rather than a division by zero.
  report({ loaded: 1500, total: 0, lengthComputable: false })
  expect(onProgress.mock.calls.flat()).toEqual([
    { loaded: 1000, total: 2000, percent: 50 },
    { loaded: 1500, total: 0, percent: 0 },
  ])
  Upload.latest.answer(200, '{"id":"b1"}')
  expect(await answer).toEqual({ id: 'b1' })
})

// An id in the JSON body wins over the header's `r1`. Plain text and an empty body carry none, so
// the header's id is used, with the general message.
it.each([
  ['{"code":"x.unknown","request_id":"r2"}', { requestId: 'r2', cause: { code: 'x.unknown' } }],
  ['too big', { requestId: 'r1', message: 'Request failed with status 413' }],
  ['', { requestId: 'r1', message: 'Request failed with status 413' }],
])('fails with the answer %s', async (text, failure) => {
  const answer = upload()
  Upload.latest.answer(413, text)
  await expect(answer).rejects.toMatchObject({ status: 413, ...failure })
})

it('stops when told to, also before anything is sent', async () => {
  const given = new AbortController()
  const answer = upload({ signal: given.signal })
  const sent = Upload.latest
  given.abort()
  await expect(answer).rejects.toThrow('Upload aborted')
  await expect(upload({ signal: given.signal })).rejects.toThrow('Upload aborted')
  // The second upload made no request at all: its signal was already aborted, so the newest
  // instance is still the first.
  expect(Upload.latest).toBe(sent)
})
