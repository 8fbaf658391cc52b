import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { toasts } from '../toasts'
import DeviceCodePanel from './DeviceCodePanel.vue'
import { remainingTime } from './remaining-time'

const writeText = vi.fn<(text: string) => Promise<void>>()
const open = vi.fn()

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2030-01-01T12:00:00Z') })
  writeText.mockReset().mockResolvedValue()
  open.mockReset()
  vi.stubGlobal('navigator', { clipboard: { writeText } })
  vi.stubGlobal('open', open)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

function devicePanel(
  props: { code?: string; verificationUri?: string; expiresAt?: string; retryLoading?: boolean } = {},
) {
  return mount(DeviceCodePanel, {
    props: {
      code: ' WDJB-MJHT ',
      verificationUri: ' https://example.com/device ',
      hint: 'Enter this code',
      copyAndOpenLabel: 'Copy & Open',
      retryLabel: 'New code',
      expiredLabel: 'Code expired',
      expiresInLabel: (time: string) => `Expires in ${time}`,
      copyFailedMessage: 'Failed to copy',
      ...props,
    },
  })
}

it.each([
  [61_200, '1:02'],
  [59_001, '1:00'],
  [900_000, '15:00'],
  [7_200_000, '120:00'],
  [-5, '0:00'],
])('writes %i ms as %s', (milliseconds, text) => {
  expect(remainingTime(milliseconds)).toBe(text)
})

it('opens the page even when the copy fails', async () => {
  writeText.mockRejectedValue(new Error('not allowed'))
  await devicePanel().get('button').trigger('click')
  expect(writeText).toHaveBeenCalledWith('WDJB-MJHT')
  expect(open).toHaveBeenCalledWith('https://example.com/device', '_blank', 'noopener')
  await vi.advanceTimersByTimeAsync(0)
  expect(toasts).toMatchObject([{ variant: 'error', title: 'Failed to copy' }])
})

it.each([
  { code: '  ' },
  { verificationUri: 'javascript:alert(1)//https://' },
  { verificationUri: 'file:///etc/passwd' },
])('does nothing with %o', async (props) => {
  await devicePanel(props).get('button').trigger('click')
  expect(writeText).not.toHaveBeenCalled()
  expect(open).not.toHaveBeenCalled()
})

it('counts down, asks for a new code once expired, and starts afresh with it', async () => {
  const panel = devicePanel({ expiresAt: '2030-01-01T12:00:02Z' })
  expect(panel.text()).toContain('Expires in 0:02')
  await vi.advanceTimersByTimeAsync(1000)
  expect(panel.text()).toContain('Expires in 0:01')
  await vi.advanceTimersByTimeAsync(1000)
  expect(panel.text()).toContain('Code expired')

  await panel.get('button').trigger('click')
  expect(panel.emitted('retry')).toHaveLength(1)
  expect(open).not.toHaveBeenCalled()
  await panel.setProps({ retryLoading: true })
  expect(panel.get('button').element.disabled).toBe(true)
  expect(panel.findAll('button svg')).toHaveLength(1)
  expect(panel.find('[data-slot=spinner]').exists()).toBe(true)

  await panel.setProps({ retryLoading: false, expiresAt: '2030-01-01T12:10:00Z' })
  expect(panel.text()).toContain('Expires in 9:58')
  panel.unmount()
  expect(vi.getTimerCount()).toBe(0)
})

it('keeps the focus on its button while a new code is fetched', async () => {
  const panel = devicePanel({ expiresAt: '2029-01-01T12:00:00Z' })
  document.body.append(panel.element)
  const button = panel.get('button').element
  button.focus()
  await panel.setProps({ retryLoading: true })
  // The browser would take the focus from a disabled button.
  expect(button.disabled).toBe(false)
  await panel.setProps({ retryLoading: false, expiresAt: '2030-01-01T13:00:00Z' })
  await nextTick()
  expect(document.activeElement).toBe(button)
})

it('expires as soon as a hidden page is seen again', async () => {
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  const panel = devicePanel({ expiresAt: '2030-01-01T12:00:02Z' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(panel.text()).toContain('Expires in 0:02')
  hidden.mockReturnValue(false)
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.advanceTimersByTimeAsync(0)
  expect(panel.text()).toContain('Code expired')
})

it.each([undefined, '', 'soon'])('never expires a code valid until %o', async (expiresAt) => {
  const panel = devicePanel({ expiresAt })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(panel.text()).toBe('Enter this code WDJB-MJHT Copy & Open')
})
