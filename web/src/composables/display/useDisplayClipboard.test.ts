/*
 * Runs the clipboard composable against a stubbed browser and a fake link, and checks which
 * desktop texts get written and which errors are shown. `setUp` builds both and returns
 * `desktopCopies`, which plays an update from the desktop. The tests then compare the recorded
 * texts and errors. Timeouts are faked, so the life of an armed copy can be passed at will.
 */
import { toast } from '@tavro/ui'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { i18nReady } from '@/i18n'
import { pass } from '@/utils/time.fixtures'
import { encodeClipboardPaste } from './clipboard-messages'
import { useDisplayClipboard } from './useDisplayClipboard'

async function setUp(permission: PermissionState = 'prompt') {
  const written: string[] = []
  const errors: unknown[] = []
  // Waits for the promised content, so a text is recorded only once the copy is filled, and a
  // cancelled copy rejects the write.
  const write = vi.fn(async ([item]: { content: Record<string, Promise<Blob>> }[]) => {
    written.push(await (await item!.content['text/plain'])!.text())
  })
  vi.stubGlobal('navigator', {
    clipboard: { write, writeText: async (text: string) => written.push(text) },
    permissions: { query: async () => Object.assign(new EventTarget(), { state: permission }) },
  })
  vi.spyOn(toast, 'error').mockImplementation((text) => String(errors.push(text)))
  const isViewed = ref(true)
  const link = {
    inputChannel: ref(1),
    clipboardText: ref(''),
    clipboardRevision: ref(0),
    inputReady: () => true,
    // An empty encoding counts as a refused paste, so the encoder's own limit is what gets tested.
    pasteText: (text: string, shift: boolean) => encodeClipboardPaste(text, shift) !== '',
  }
  const clipboard = effectScope().run(() => useDisplayClipboard(link, () => isViewed.value))!
  // Lets the permission query finish, since its answer decides whether pointer gestures arm a
  // copy.
  await pass()
  async function desktopCopies(text: string) {
    // The text goes first: the watcher on the revision runs synchronously and reads it at once.
    link.clipboardText.value = text
    link.clipboardRevision.value += 1
    await pass()
  }
  return { clipboard, link, isViewed, desktopCopies, write, written, errors }
}

beforeAll(() => i18nReady)
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('isSecureContext', true)
  vi.stubGlobal(
    'ClipboardItem',
    class {
      constructor(readonly content: object) {}
    },
  )
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

it('fills the write that a selection began, and writes nothing that no gesture asked for', async () => {
  const { clipboard, desktopCopies, write, written } = await setUp()
  clipboard.preparePointerCopy()
  clipboard.preparePointerCopy(true)
  expect(write).toHaveBeenCalledTimes(1)
  await desktopCopies('selected')
  // The armed copy is used up by now, and without the granted permission the mirror stops before
  // writing.
  await desktopCopies('unasked')
  expect(written).toEqual(['selected'])
})

it('mirrors the desktop where it may, but only while the pane is in view', async () => {
  const { clipboard, desktopCopies, isViewed, write, written } = await setUp('granted')
  clipboard.preparePointerCopy()
  await desktopCopies('seen')
  isViewed.value = false
  await desktopCopies('unseen')
  // The mirror goes through `writeText`, so `write` has no calls.
  expect([written, write.mock.calls]).toEqual([['seen'], []])
})

it.each(['five seconds', 'a new link'])('drops a copy without a word after %s', async (cause) => {
  const { clipboard, link, desktopCopies, written, errors } = await setUp()
  clipboard.prepareRemoteCopy()
  if (cause === 'a new link') link.inputChannel.value += 1
  else await pass(5000)
  await desktopCopies('late')
  // Both causes disarm the copy before any text arrived, which clears the timer and leaves nothing
  // to report.
  expect([written, errors, vi.getTimerCount()]).toEqual([[], [], 0])
})

it('reports a refused write for the shortcut, not for a click', async () => {
  const { clipboard, write, errors } = await setUp()
  write.mockRejectedValue(new Error('denied'))
  clipboard.preparePointerCopy()
  await pass()
  expect(errors).toEqual([])
  clipboard.prepareRemoteCopy()
  await pass()
  expect(errors).toEqual([expect.stringContaining('denied clipboard access')])
})

it('counts the limit in bytes, both ways', async () => {
  const { clipboard, desktopCopies, written, errors } = await setUp()
  // Each character takes three bytes in UTF-8, so 16,384 of them make 49,152 bytes, exactly 48
  // KiB. One more full stop exceeds that.
  const full = '語'.repeat(16_384)
  clipboard.pasteText(full)
  expect(errors).toEqual([])
  clipboard.pasteText(`${full}.`)
  clipboard.prepareRemoteCopy()
  await desktopCopies(`${full}.`)
  // The oversized text disarms the copy first, so its rejected write adds no third error.
  expect(errors).toEqual([
    expect.stringContaining('Could not paste'),
    expect.stringContaining('exceeds 48 KiB'),
  ])
  expect(written).toEqual([])
})
