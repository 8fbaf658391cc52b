import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { toasts } from '../toasts'
import CodePanel from './CodePanel.vue'
import CopyButton from './CopyButton.vue'

const writeText = vi.fn<(text: string) => Promise<void>>()
const labels = { label: 'Copy', copiedLabel: 'Copied', failedMessage: 'Failed to copy' }
// The glyphs need their real transitions, since the button waits for them to end.
const global = { stubs: { transition: false } }

beforeEach(() => {
  vi.useFakeTimers()
  writeText.mockReset().mockResolvedValue()
  vi.stubGlobal('navigator', { clipboard: { writeText } })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

function copyButton() {
  const button = mount(CopyButton, { props: { text: 'npm test', ...labels }, global })
  const busy = () => button.emitted('update:busy')?.at(-1)?.[0] ?? false
  return { button, busy, label: () => button.attributes('aria-label') }
}

it('shows the check for a while, and is busy until the copy glyph is back', async () => {
  const { button, busy, label } = copyButton()
  await button.trigger('click')
  await vi.advanceTimersByTimeAsync(200)
  expect([label(), busy()]).toEqual(['Copied', true])

  await button.trigger('click')
  expect(writeText.mock.calls).toEqual([['npm test']])

  await vi.advanceTimersByTimeAsync(1200)
  expect(label()).toBe('Copied')
  await vi.advanceTimersByTimeAsync(400)
  expect([label(), busy()]).toEqual(['Copy', false])
})

it('keeps the check under a resting pointer until it leaves', async () => {
  const { button, busy, label } = copyButton()
  await button.trigger('pointerenter')
  await button.trigger('click')
  await vi.advanceTimersByTimeAsync(5000)
  expect([label(), busy()]).toEqual(['Copied', true])
  await button.trigger('pointerleave')
  expect(label()).toBe('Copy')
  await vi.advanceTimersByTimeAsync(200)
  expect(busy()).toBe(false)
})

it('reports a failed copy and is ready at once', async () => {
  writeText.mockRejectedValue(new Error('not allowed'))
  const { button, busy, label } = copyButton()
  await button.trigger('click')
  await vi.advanceTimersByTimeAsync(0)
  expect([label(), busy()]).toEqual(['Copy', false])
  expect(toasts).toMatchObject([{ variant: 'error', title: 'Failed to copy' }])
})

it('copies the code of a panel, not what the panel shows', async () => {
  const panel = mount(CodePanel, {
    props: { code: 'let a = 1', copyLabel: 'Copy', copiedLabel: 'Copied', copyFailedMessage: '' },
    slots: { default: '<b>let</b> a' },
    attrs: { 'aria-label': 'Command' },
    global,
  })
  expect(panel.text()).toBe('let a')
  expect(panel.attributes()).toMatchObject({ 'data-slot': 'code-panel', 'aria-label': 'Command' })
  await panel.get('button').trigger('click')
  expect(writeText).toHaveBeenCalledWith('let a = 1')
})
