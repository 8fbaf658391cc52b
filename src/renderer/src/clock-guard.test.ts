/*
 * Mounts nested Vue keydown listeners under fake time and checks that both still hear a key after
 * the clock goes back.
 */
import { expect, it, vi } from 'vitest'
import { createApp, h } from 'vue'
import { installClockGuard } from './clock-guard'

it('lets a key through to every listener after the clock was set back', () => {
  vi.useFakeTimers({ now: Date.parse('2031-03-30T12:00:00Z') })
  installClockGuard()
  const heard: string[] = []
  const field = h('input', { onKeydown: () => heard.push('field') })
  const host = document.body.appendChild(document.createElement('div'))
  createApp(() => h('form', { onKeydown: () => heard.push('form') }, [field])).mount(host)
  const press = () =>
    host.querySelector('input')!.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true }))

  // The press one second after mounting gives the guard its latest time; the second press then
  // falls about a day before it.
  vi.advanceTimersByTime(1000)
  press()
  vi.setSystemTime('2031-03-29T12:00:00Z')
  press()
  expect(heard).toEqual(['field', 'form', 'field', 'form'])
})
