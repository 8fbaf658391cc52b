import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { attachmentToFile, fileToAttachment, isTextLike } from './attachment-files'
import { type ComposerAttachments, useComposerAttachments } from './useComposerAttachments'

let scope: EffectScope
let attachments: ComposerAttachments

beforeEach(() => {
  scope = effectScope()
  attachments = scope.run(useComposerAttachments)!
})
afterEach(() => scope.stop())

const file = (name: string, type = '', content = 'one\ntwo') => new File([content], name, { type })
const names = () => attachments.pendingFiles.map(({ name }) => name)

/** Returns whether the text goes into the field. */
function paste(text: string, ...files: File[]) {
  const event = new Event('paste', { cancelable: true })
  const items = files.map((each) => ({ kind: 'file', getAsFile: () => each }))
  attachments.handlePaste(Object.assign(event, { clipboardData: { items, getData: () => text } }) as never)
  return !event.defaultPrevented
}

describe('a paste', () => {
  it.each([
    ['49 lines', 'a\n'.repeat(48), false],
    ['50 lines', 'a\n'.repeat(49), true],
    ['1,999 characters', 'a'.repeat(1999), false],
    ['2,000 characters', 'a'.repeat(2000), true],
  ])('of %s', (_, text, becomesFile) => {
    expect(paste(text)).toBe(!becomesFile)
    expect(attachments.pendingPreviews.map(({ pastedText }) => pastedText)).toEqual(becomesFile ? [text] : [])
  })

  it('of a picture inserts none of the text that comes with it', () => {
    expect(paste('shot.png', file('shot.png', 'image/png'))).toBe(false)
    expect(names()).toEqual(['shot.png'])
  })
})

it.each([
  ['Makefile', '', true],
  ['.env', '', true],
  ['a.YML', 'application/octet-stream', true],
  ['a.bin', 'application/octet-stream', false],
  ['a.bin', '', false],
  ['a.svg', 'image/svg+xml', false],
])('counts the lines of %s (%j): %s', (name, type, isCounted) => {
  expect(isTextLike(file(name, type))).toBe(isCounted)
})

it('shows a count once it is read, and frees a picture when it is removed', async () => {
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  attachments.addFiles([file('notes.md'), file('quay.png', 'image/png')])
  expect(attachments.pendingPreviews[0]).toMatchObject({ ext: 'MD', loading: true })
  await vi.waitFor(() => expect(attachments.pendingPreviews[0]).toMatchObject({ lines: 2, loading: false }))
  const { url } = attachments.pendingPreviews[1]!
  attachments.removeAttachment(1)
  expect(revoke).toHaveBeenCalledWith(url)
})

it('has dropped the last file as soon as it is removed', () => {
  attachments.addFiles([file('secret.txt')])
  attachments.removeAttachment(0)
  attachments.addFiles([file('other.txt')])
  expect(names()).toEqual(['other.txt'])
})

it('has read a file before it is sent, and tries one again that could not be read', async () => {
  const read = vi.spyOn(FileReader.prototype, 'readAsDataURL')
  read.mockImplementationOnce(function (this: FileReader) {
    this.dispatchEvent(new Event('error'))
  })
  attachments.addFiles([file('gone.txt'), file('notes.md')])
  await Promise.resolve()
  const sent = await attachments.readForSend()
  expect(sent.map(({ name }) => name)).toEqual(['gone.txt', 'notes.md'])
  expect(read).toHaveBeenCalledTimes(3)
})

it('puts the files of a failed send back as they were, before newer ones and only once', async () => {
  paste('a'.repeat(2000))
  const sent = await attachments.readForSend()
  attachments.clear()
  attachments.addFiles([file('newer.txt')])
  attachments.restoreAttachments(sent)
  attachments.restoreAttachments(sent)
  expect(names()).toEqual(['pasted-text.txt', 'newer.txt'])
  expect(attachments.pendingPreviews[0]!.isPasted).toBe(true)
})

it('turns an attachment back into the file that it was', async () => {
  const back = attachmentToFile(await fileToAttachment(file('港.txt', 'text/plain', '港の話')))!
  expect([back.name, back.type, await back.text()]).toEqual(['港.txt', 'text/plain', '港の話'])
  expect(attachmentToFile({ base64: 'YQ==' })).toMatchObject({
    name: 'attachment',
    type: 'application/octet-stream',
  })
  expect(attachmentToFile({ base64: 'data:image/png;base64,YQ==' })?.type).toBe('image/png')
  expect(attachmentToFile({ base64: 'data:,*' })).toBeUndefined()
})
