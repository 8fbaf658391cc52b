/*
 * Covers how attachments are shown and opened: line counts of small texts, the target of a click,
 * the gallery across messages, the lightbox keys and the wording of file sizes. Blocks and the
 * lightbox are mounted in a chat fixture, while the gallery and the helpers are called directly.
 * Network access is a stub that records each address, so the tests can tell a remembered count
 * from a new request.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { nextTick, shallowRef } from 'vue'
import MediaGalleryLightbox from '@/components/media-gallery-lightbox/index.vue'
import { createKeyboardCommandRegistry, KEYBOARD_REGISTRY } from '@/lib/keyboard-commands'
import { openAssetPreviewKey, openInFileManagerKey } from '@/lib/workbench-actions'
import type { ChatAttachment, ChatMessage } from '@/store/chat/types'
import { formatFileSize } from '@/utils/format-bytes'
import { readBoundedTextLines } from '../../composables/messages/useLineCounts'
import { useMediaGallery } from '../../composables/messages/useMediaGallery'
import { mountInChat } from '../chat-view.fixtures'
import AttachmentBlock from './attachment-block.vue'

const LIMIT = 256 * 1024
const block = (attachments: ChatAttachment[], provide = {}) =>
  mountInChat(AttachmentBlock, { props: { block: { attachments } }, provide })

afterEach(() => vi.unstubAllGlobals())

it('counts lines up to the limit, and stops reading a file that never ends', async () => {
  // The text after the last line break counts as a line even when it is empty, hence 3.
  expect(await readBoundedTextLines(new Response('a\nb\n'))).toBe(3)
  expect(await readBoundedTextLines(new Response('x'.repeat(LIMIT)))).toBe(1)
  const cancel = vi.fn()
  // Each pull adds 65,536 bytes, so four chunks make exactly 262,144, the limit, and the next one
  // exceeds it. The headers name no length, so the size can only be found out by reading.
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(65_536)), cancel })
  expect(await readBoundedTextLines({ headers: new Headers(), body: endless } as Response)).toBe('skipped')
  expect(cancel).toHaveBeenCalled()
})

it('fetches a small text once, a failed one again, and a large or foreign one never', async () => {
  const fetched: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    fetched.push(url.slice('https://x/'.length))
    return new Response('a\nb', { status: url.endsWith('gone') ? 404 : 200 })
  })
  const files = [
    { name: 'a.txt', url: 'https://x/small' },
    { name: 'b.txt', url: 'https://x/gone' },
    { name: 'c.txt', url: 'https://x/large', size: LIMIT + 1 },
    { name: 'd.zip', url: 'https://x/zip' },
  ]
  const first = block(files)
  // Only a.txt gets a count. The failed b.txt, the c.txt that is one byte over the limit and the
  // zip show just name and type.
  await vi.waitFor(() => expect(first.text()).toBe('a.txt2 linesTXTb.txtTXTc.txtTXTd.zipZIP'))
  // A second block with the same files asks only for the one that failed; the count of the small
  // text is remembered.
  block(files)
  await flushPromises()
  expect(fetched).toEqual(['small', 'gone', 'gone'])
})

it('opens each file where it lives, and none that has no usable address', async () => {
  const openFile = vi.fn()
  const openAsset = vi.fn()
  const files = [
    { metadata: { source_path: ' /data/a.zip ' } },
    { name: 'b.zip', content_hash: 'h', bot_id: 'bot' },
    { name: 'c.zip', url: 'HTTPS://x/c' },
    { name: 'd.zip', url: 'javascript:alert(1)' },
  ]
  // Each kind of address has its own way out: a source path goes to the file manager, trimmed,
  // while a content hash or a web address goes to the asset preview. The scheme may be in
  // capitals; a "javascript:" address calls neither.
  const shown = block(files, { [openInFileManagerKey]: openFile, [openAssetPreviewKey]: openAsset })
  for (const button of shown.findAll('button')) await button.trigger('click')
  expect(openFile.mock.calls).toEqual([['/data/a.zip', false]])
  expect(openAsset.mock.calls.flat()).toEqual([
    { key: 'h', name: 'b.zip', botId: 'bot', contentHash: 'h' },
    { key: expect.stringMatching(/^[0-9a-z]{1,7}$/), name: 'c.zip', src: 'HTTPS://x/c' },
  ])
})

it('finds a picture of the gallery whatever its query, and knows a video by its media type', () => {
  const sent = [{ type: 'file', mime: 'video/mp4', url: 'https://x/v' }, { type: 'image' }]
  const answered = [{ type: 'attachments', attachments: [{ type: 'gif', url: 'https://x/p?team_id=1' }] }]
  const gallery = useMediaGallery([
    { role: 'user', attachments: sent },
    { role: 'assistant', messages: answered },
  ] as ChatMessage[])
  // The picture without an address is left out. The other file is listed as a video because of its
  // media type, although its type is "file".
  expect(gallery.items.value.map(({ type }) => type)).toEqual(['video', 'image'])
  gallery.openBySrc('https://x/p')
  // An unknown address leaves the open picture as it is, so the index is still 1.
  gallery.openBySrc('https://x/unknown')
  expect(gallery.openIndex.value).toBe(1)
})

it('opens the picture that was pressed where others differ in their query alone', () => {
  const sent = [1, 2].map((file) => ({ type: 'image', url: `https://x/download?file=${file}` }))
  const gallery = useMediaGallery([{ role: 'user', attachments: sent }] as ChatMessage[])
  // Both addresses are equal without their query, so the full address has to decide before the
  // looser match does.
  gallery.openBySrc('https://x/download?file=2')
  expect(gallery.openIndex.value).toBe(1)
})

it('goes on showing the same picture while earlier messages arrive and go', async () => {
  const picture = (name: string) =>
    ({ role: 'user', attachments: [{ type: 'image', url: `https://x/${name}` }] }) as ChatMessage
  const messages = shallowRef([picture('b'), picture('c')])
  const gallery = useMediaGallery(messages)
  gallery.openBySrc('https://x/b')
  // The gallery needs a tick after each change before its index is checked. The picture "b" moves
  // from 0 to 1 when "a" arrives before it, and back when "a" is removed.
  await nextTick()
  messages.value = [picture('a'), ...messages.value]
  await nextTick()
  expect(gallery.openIndex.value).toBe(1)
  messages.value = messages.value.slice(1)
  await nextTick()
  expect(gallery.openIndex.value).toBe(0)
})

it('steps around the ends of the lightbox, and leaves the keys alone while it is closed', async () => {
  const registry = createKeyboardCommandRegistry()
  const items = ['a', 'b', 'c'].map((src) => ({ src, type: 'image' }))
  const box = mountInChat(MediaGalleryLightbox, {
    props: { items, openIndex: null },
    provide: { [KEYBOARD_REGISTRY]: registry },
  })
  expect(registry.dispatch('close-media-lightbox')).toBe(false)
  // The lightbox only emits the index it wants, so the test sets the prop itself. From 0, "prev"
  // asks for 2; from 2, "next" asks for 0; closing asks for null.
  await box.setProps({ openIndex: 0 })
  registry.dispatch('media-lightbox-prev')
  await box.setProps({ openIndex: 2 })
  registry.dispatch('media-lightbox-next')
  expect(registry.dispatch('close-media-lightbox')).toBe(true)
  expect(box.emitted('update:openIndex')).toEqual([[2], [0], [null]])
  box.unmount()
})

it('names sizes at the edges of their units', () => {
  // One unit is 1024 of the one below: 1023 stays in bytes, and 1536 / 1024 gives 1.5 KB.
  expect([1023, 1536, 1_048_576].map(formatFileSize)).toEqual(['1023 B', '1.5 KB', '1.0 MB'])
})
