/*
 * Plays a reply that grows by one letter in each 16 ms frame, with and without key presses, and
 * records the frames in which `useShownText` lets the text grow.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { h, reactive } from 'vue'
import { useShownText } from './useShownText'

afterEach(() => vi.useRealTimers())

it('leaves the frame after a key to that key, and still follows the reply while one is held down', async () => {
  // Promises stay real, so Vue's own updates run between the faked frames.
  vi.useFakeTimers({ toFake: ['requestAnimationFrame', 'cancelAnimationFrame', 'performance'] })
  const options = reactive({ content: '', streaming: true, effects: false, batchRendering: true })
  const text = mount({
    setup() {
      const shown = useShownText(options)
      return () => h('p', shown.value.text)
    },
  })
  /** One letter arrives in each frame. Returns in which frames the text grew. */
  async function play(frames: string) {
    let grown = ''
    for (const frame of frames) {
      const before = text.text()
      options.content += 'a'
      if (frame === 'k') window.dispatchEvent(new Event('keydown'))
      await vi.advanceTimersByTimeAsync(16)
      grown += text.text() === before ? '.' : 'X'
    }
    return grown
  }

  // An update needs about 28 ms since the last one, so every second frame brings one.
  expect(await play('....')).toBe('X.X.')
  expect(await play('k...')).toBe('.X.X')
  // With a key in each frame the wait is about 95 ms, which the sixth frame reaches at 96.
  expect(await play('kkkkkkkkkkkk')).toBe('.....X.....X')
  text.unmount()
})
