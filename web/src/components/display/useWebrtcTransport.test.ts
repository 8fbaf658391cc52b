/*
 * Checks that a clipboard error on the connection reaches the user as a toast. The connection is
 * mocked around one shared ref; writing an error to it triggers the watcher in useWebrtcTransport,
 * with a known code or without one.
 */
import { toast } from '@tavro/ui'
import { expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { i18nReady } from '@/i18n'
import { useWebrtcTransport } from './useWebrtcTransport'

const clipboardError = shallowRef<object>()
vi.mock('@/composables/display/useBotDisplayConnection', () => ({
  useBotDisplayConnection: () => ({ clipboardError, stream: ref(), status: ref('connected') }),
}))

it.each([
  ['workspace.display_clipboard_too_large', /^Clipboard text exceeds 48 KiB/],
  [undefined, /^Clipboard synchronization failed/],
])('says why the desktop could not copy: %s', async (code, text) => {
  await i18nReady
  const shown = vi.spyOn(toast, 'error')
  const scope = effectScope()
  const options = { botId: 'mira', viewing: ref(true), releaseInput() {} }
  // The scope owns the watchers, so stopping it keeps them out of the next case.
  scope.run(() => useWebrtcTransport(shallowRef(null), options))
  clipboardError.value = { type: 'clipboard_error', code }
  await nextTick()
  expect(shown.mock.lastCall?.[0]).toMatch(text)
  scope.stop()
})
