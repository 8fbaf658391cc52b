import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, effectScope, h, nextTick, ref } from 'vue'
import { mount } from '@vue/test-utils'
import { IS_RUN_NEAR, useDeferredDrawing } from './useDeferredDrawing'
import { useLongPress } from '@/composables/useLongPress'

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

const Turn = defineComponent({
  props: { height: { type: Number, required: true } },
  setup(props) {
    const place = ref<HTMLElement | null>(null)
    const { isDrawn } = useDeferredDrawing(place, props.height)
    return () => h('p', { ref: place }, isDrawn.value ? 'X' : '.')
  },
})

function showTurns(count: number) {
  const idle: IdleRequestCallback[] = []
  vi.stubGlobal('requestIdleCallback', (callback: IdleRequestCallback) => idle.push(callback))
  const isNear = ref(false)
  const turns = () =>
    Array.from({ length: count }, (_, key) => h(Turn, { key, height: window.innerHeight / 2 }))
  const list = mount(turns, { global: { provide: { [IS_RUN_NEAR as symbol]: isNear } } })
  const rest = async (timeRemaining: number) => {
    idle.shift()?.({ didTimeout: false, timeRemaining: () => timeRemaining })
    await nextTick()
  }
  return { list, isNear, rest }
}

it('shows the end of a long transcript first, and the rest when there is time', async () => {
  const { list, isNear, rest } = showTurns(8)
  await nextTick()
  expect(list.text()).toBe('.....XXX')
  await rest(5)
  expect(list.text()).toBe('.....XXX')
  await rest(40)
  expect(list.text()).toBe('....XXXX')

  // The reader scrolls towards the beginning.
  isNear.value = true
  await vi.waitFor(() => expect(list.text()).toBe('XXXXXXXX'))
  list.unmount()
})

it('shows the end of what arrives in each of two panes', async () => {
  vi.stubGlobal('requestIdleCallback', () => 0)
  const turns = () => Array.from({ length: 8 }, (_, key) => h(Turn, { key, height: window.innerHeight / 2 }))
  const pane = () => h('div', { 'data-slot': 'scroll-area-viewport' }, turns())
  const panes = mount(() => [pane(), pane()], {
    global: { provide: { [IS_RUN_NEAR as symbol]: ref(false) } },
  })
  await nextTick()
  expect(panes.findAll('div').map((each) => each.text())).toEqual(['.....XXX', '.....XXX'])
  panes.unmount()
})

it('takes a finger that rests for a long press, and one that moves for scrolling', () => {
  vi.useFakeTimers()
  const onLongPress = vi.fn()
  const press = effectScope().run(() => useLongPress(onLongPress))!
  const at = (clientX: number, pointerType = 'touch') =>
    ({ clientX, clientY: 0, pointerType, isPrimary: true }) as PointerEvent

  press.pointerdown(at(0))
  press.pointermove(at(10))
  vi.advanceTimersByTime(500)
  expect(onLongPress).toHaveBeenCalledTimes(1)
  for (const interrupt of [() => press.pointermove(at(11)), press.pointerup, press.pointercancel]) {
    press.pointerdown(at(0))
    vi.advanceTimersByTime(490)
    interrupt()
    vi.advanceTimersByTime(500)
  }
  press.pointerdown(at(0, 'mouse'))
  vi.advanceTimersByTime(1000)
  expect(onLongPress).toHaveBeenCalledTimes(1)
})
