/*
 * Mounts the recorder in a small page under KeepAlive and presses keys on it. The tests follow
 * three things together: the calls that pause the native menu, the chords recorded, and whether a
 * key was kept from its default action.
 */
import { toast } from '@tavro/ui'
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { defineComponent, h, KeepAlive, nextTick, ref } from 'vue'
import { DesktopWindowKey } from '@/lib/desktop-shell'
import { useChordRecorder } from './useChordRecorder'

vi.mock('@tavro/ui', () => ({ toast: { error: vi.fn() } }))
vi.mock('vue-i18n', () => ({ useI18n: () => ({ t: (key: string) => key }) }))

/**
 * Shared by the tests, so `openPage` resets both before it mounts.
 */
const isWanted = ref(false)
const isPageShown = ref(true)

function openPage(setIgnoreMenuShortcuts: (ignore: boolean) => Promise<void>) {
  isWanted.value = false
  isPageShown.value = true
  // Filled during setup, which has run by the time `mount` returns.
  let recorder!: ReturnType<typeof useChordRecorder>
  const Page = defineComponent(() => {
    recorder = useChordRecorder(() => isWanted.value)
    return () => h('button', 'Save')
  })
  // Hiding the page deactivates it without unmounting, so its window listener may live on. It is
  // attached to the document because events on a detached button would not pass through the
  // window.
  const wrapper = mount(() => h(KeepAlive, () => (isPageShown.value ? h(Page) : undefined)), {
    attachTo: document.body,
    global: { provide: { [DesktopWindowKey as symbol]: { setIgnoreMenuShortcuts } } },
  })
  return { wrapper, recorder }
}

/**
 * Returns true when a listener prevented the default. The event must be cancelable for that to
 * show.
 */
function press(key: string, options: KeyboardEventInit = {}, target: Element = document.body) {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options })
  target.dispatchEvent(event)
  return event.defaultPrevented
}

it('keeps the native menu quiet for as long as it listens', async () => {
  const ignore = vi.fn((_ignore: boolean) => Promise.resolve())
  const { wrapper, recorder } = openPage(ignore)
  isWanted.value = true
  await nextTick()
  expect(ignore).toHaveBeenLastCalledWith(true)
  expect(press('w', { ctrlKey: true })).toBe(true)
  expect(recorder.recorded.value).toEqual([{ key: 'w', mod: true, alt: false, shift: false }])

  // In the background the recorder must give the menu back and let keys through, although it is
  // still wanted.
  isPageShown.value = false
  await nextTick()
  expect(ignore).toHaveBeenLastCalledWith(false)
  expect(press('w', { ctrlKey: true })).toBe(false)
  isPageShown.value = true
  await nextTick()
  expect(ignore).toHaveBeenLastCalledWith(true)
  wrapper.unmount()
  expect(ignore).toHaveBeenLastCalledWith(false)
})

it('leaves the keys that press a button to the button, and records on when the menu refuses', async () => {
  const { wrapper, recorder } = openPage(() => Promise.reject(new Error('refused')))
  isWanted.value = true
  // The toast comes only after the rejected promise has been handled. The mocked `t` returns the
  // key itself.
  await vi.waitFor(() => expect(toast.error).toHaveBeenCalledWith('settings.keyboard.dialog.menuPauseFailed'))
  const button = wrapper.find('button').element
  expect(press('Enter', {}, button)).toBe(false)
  // With Ctrl, Enter no longer presses the button, so it is recorded even though the menu could
  // not be paused.
  expect(press('Enter', { ctrlKey: true }, button)).toBe(true)
  expect(recorder.recorded.value[0]).toMatchObject({ key: 'Enter', mod: true })
  wrapper.unmount()
})
