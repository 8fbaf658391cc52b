/*
 * Drives startPointerSession with made-up window events and records its callbacks in one shared
 * list, so that each test can compare their order as well as their number. All pointer events
 * share one id, since a session ignores those of another pointer. The cases follow a gesture from
 * the threshold to its end, its replacement by a newer one, and the click after its release.
 */
import { beforeEach, expect, it } from 'vitest'
import { cancelActiveWorkbenchDrag, startPointerSession } from './index'

/**
 * The buttons value tells whether the primary button is held: 1 while it is down, 0 for a release
 * or for a move after an unseen one.
 */
const pointer = (type: string, clientX: number, buttons = 1) =>
  new PointerEvent(type, { clientX, clientY: 0, buttons, pointerId: 1, cancelable: true })
const send = (event: Event) => window.dispatchEvent(event)

const happened: string[] = []
beforeEach(() => {
  // The running session outlives a test, and cancelling it can still record an end, so this comes
  // before the list is emptied.
  cancelActiveWorkbenchDrag()
  happened.length = 0
})

function press(thresholdPx: number, name = '') {
  return startPointerSession({
    event: pointer('pointerdown', 0),
    thresholdPx,
    suppressClickAfterDrag: true,
    onStart: () => happened.push(`${name}start`),
    onMove: ({ clientX }) => happened.push(`${name}${clientX}`),
    onUp: () => happened.push(`${name}drop`),
    onEnd: (reason) => happened.push(`${name}${reason}`),
  })
}

it('becomes a drag once the pointer has travelled far enough', () => {
  press(5)
  send(pointer('pointermove', 4))
  // The distance counts from the press at 0, so 4 is short of the threshold and leaves no trace,
  // while 9 brings the start and the first move together.
  send(pointer('pointermove', 9))
  send(pointer('pointerup', 9, 0))
  send(pointer('pointermove', 20))
  expect(happened).toEqual(['start', '9', 'drop', 'up'])
})

it('stays an ordinary press without that', () => {
  press(5)
  send(pointer('pointermove', 2))
  send(pointer('pointerup', 2, 0))
  expect(happened).toEqual([])
})

it.each([
  ['user-cancel', () => send(new KeyboardEvent('keydown', { key: 'Escape' }))],
  ['user-cancel', () => send(new MouseEvent('contextmenu'))],
  ['programmatic', () => send(new Event('blur'))],
  ['programmatic', () => send(pointer('pointermove', 3, 0))],
  ['programmatic', cancelActiveWorkbenchDrag],
])('ends by %s, once and for all', (reason, end) => {
  // A threshold of 0 starts the drag during the press itself, so there is an end to report without
  // any move.
  press(0)
  end()
  send(pointer('pointermove', 9))
  expect(happened).toEqual(['start', reason])
})

it('gives way to the next one', () => {
  const stopFirst = press(0, 'a ')
  press(0, 'b ')
  // The first session has already ended when the second began, so its cancel function does nothing
  // and leaves the second one running.
  stopFirst()
  send(pointer('pointermove', 1))
  expect(happened).toEqual(['a start', 'a programmatic', 'b start', 'b 1'])
})

it('drops the click that its release makes, and none of a new press', () => {
  // dispatchEvent returns false when a listener has prevented the default, which is how a dropped
  // click shows here.
  const click = () => send(new MouseEvent('click', { cancelable: true }))
  const drag = () => {
    press(0)
    send(pointer('pointerup', 9, 0))
  }
  drag()
  expect(click()).toBe(false)
  drag()
  // A new press lifts the block, so its click goes through even though the click of the release
  // never came.
  send(pointer('pointerdown', 9))
  expect(click()).toBe(true)
})
