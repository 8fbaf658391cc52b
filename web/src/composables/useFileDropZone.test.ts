/*
 * Checks how nested drop zones share a drag and when their highlight goes out. Zones are set up in
 * an effect scope on real elements, bubbling events are sent through them, and fake timers step
 * over the exit delay.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type EffectScope, effectScope } from 'vue'
import { useFileDropZone } from './useFileDropZone'

let scope: EffectScope
let frame: HTMLElement
let panel: HTMLElement

beforeEach(() => {
  vi.useFakeTimers()
  // Attached to the page, so that events also reach the listeners on the document.
  frame = document.body.appendChild(document.createElement('div'))
  panel = frame.appendChild(document.createElement('div'))
  scope = effectScope()
})
afterEach(() => {
  // Releases the zone that still holds the drag; that claim is shared by the whole module and
  // would reach into the next case.
  scope.stop()
  frame.remove()
  vi.useRealTimers()
})

function zoneOn(element: HTMLElement, disabled?: () => boolean) {
  const onDrop = vi.fn()
  const zone = scope.run(() => useFileDropZone({ onDrop, disabled }))!
  for (const [type, handle] of Object.entries(zone.handlers)) {
    element.addEventListener(type, handle as EventListener)
  }
  return { onDrop, isActive: () => zone.active.value }
}

/**
 * Builds a plain event and adds only the fields that the handlers read. A relatedTarget of null
 * means that the pointer left the window.
 */
function drag(
  type: string,
  target: HTMLElement,
  { types = ['Files'], relatedTarget = null as unknown } = {},
) {
  const event = new Event(type, { bubbles: true, cancelable: true })
  Object.assign(event, { dataTransfer: { types }, relatedTarget })
  target.dispatchEvent(event)
  return event
}

it('gives a drop to the innermost area that takes it, and lights up only that one', () => {
  let isBusy = true
  const [outer, inner] = [zoneOn(frame), zoneOn(panel, () => isBusy)]
  drag('dragover', panel)
  expect([outer.isActive(), inner.isActive()]).toEqual([true, false])
  isBusy = false
  drag('dragover', panel)
  expect([outer.isActive(), inner.isActive()]).toEqual([false, true])
  expect(drag('drop', panel).defaultPrevented).toBe(true)
  expect([outer.onDrop.mock.calls.length, inner.onDrop.mock.calls.length]).toEqual([0, 1])
  expect(inner.isActive()).toBe(false)
})

it('stays lit while the pointer crosses it, and goes out shortly after it left', () => {
  const zone = zoneOn(frame)
  drag('dragenter', frame)
  drag('dragleave', frame, { relatedTarget: panel })
  vi.advanceTimersByTime(200)
  expect(zone.isActive()).toBe(true)
  drag('dragleave', frame)
  // At 70 of 80 ms the zone is still lit, and the dragover stops the timer. Without that, the next
  // 200 ms would put it out.
  vi.advanceTimersByTime(70)
  drag('dragover', frame)
  vi.advanceTimersByTime(200)
  expect(zone.isActive()).toBe(true)
  drag('dragleave', frame)
  vi.advanceTimersByTime(80)
  expect(zone.isActive()).toBe(false)
})

it('leaves dragged text alone', () => {
  const zone = zoneOn(frame)
  expect(drag('dragover', frame, { types: ['text/plain'] }).defaultPrevented).toBe(false)
  expect(zone.isActive()).toBe(false)
})
