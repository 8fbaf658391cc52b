/*
 * Exercises the toasts from the outside: calls to toast on one side, the shared list and the drawn
 * cards on the other. Cases without a mounted Toaster test the store alone; those with one also
 * cover attention, focus, text actions and giving way. Time is faked throughout, so countdowns
 * move only when a test advances them, while rendering still needs an awaited tick before a card
 * can be found.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { toast, toasts, Toaster } from './index'

enableAutoUnmount(afterEach)
beforeEach(() => {
  vi.useFakeTimers()
  // The store belongs to the module and outlives each mounted Toaster, so leftovers of the test
  // before have to be cleared here.
  toast.dismiss()
})

const shown = () => toasts.map((record) => record.id)
const cards = () => [...document.querySelectorAll<HTMLElement>('.tavro-toast')]
/**
 * Cards stand newest first in the document while the list is oldest first, hence the reversed
 * search. Call it only after the toast is drawn.
 */
const card = (id: string) => cards()[toasts.toReversed().findIndex((record) => record.id === id)]!
const button = (id: string, label: string) => card(id).querySelector<HTMLElement>(`[aria-label="${label}"]`)!

describe('shape', () => {
  const path = '/srv/data/files/reports/2026-01/a'
  // The rows sit on both sides of each limit: 56 characters pass and 57 do not, an unbroken run of
  // 31 passes and one of 32 does not. An empty description still counts as given, so the last
  // message stays the title at 100 characters.
  it.each([
    ['x '.repeat(28), undefined, false],
    ['x '.repeat(28) + 'x', undefined, true],
    [`Kept ${path.slice(0, 31)}`, undefined, false],
    [`Kept ${path.slice(0, 32)}`, undefined, true],
    ['x '.repeat(50), '', false],
  ])('heads "%s" with description %j: general heading %s', (message, description, autoHeading) => {
    toast.error(message, { description })
    expect(toasts[0]).toMatchObject(
      autoHeading ? { title: 'Error', description: message, autoHeading } : { title: message, autoHeading },
    )
  })

  // The second toast carries the word "Error" as its own short message, so it must stay as written
  // although it equals a general heading.
  it('translates general headings only', async () => {
    mount(Toaster, { props: { headings: { error: 'Fehler' } } })
    toast.error('x '.repeat(50))
    toast.error('Error')
    await nextTick()
    expect(cards().map((element) => element.querySelector('p')!.textContent)).toEqual(['Error', 'Fehler'])
  })
})

describe('countdown', () => {
  it('takes a toast away after its time, or never', () => {
    toast('short')
    for (const duration of [0, -1, Infinity]) toast('sticky', { duration })
    vi.advanceTimersByTime(3999)
    expect(shown()).toHaveLength(4)
    vi.advanceTimersByTime(1e9)
    expect(toasts.map((record) => record.title)).toEqual(['sticky', 'sticky', 'sticky'])
  })

  // Raised again at 3000, the first toast now lasts until 7000, while the second ends at 4000; at
  // 6000 only the first is left. The number 1 and the text "1" are the same id, and the duration
  // of 0 must also cancel the countdown already running.
  it('starts anew, in place, when a toast is raised again', () => {
    toast('first', { id: 1 })
    toast('second', { id: 2 })
    vi.advanceTimersByTime(3000)
    toast('again', { id: 1 })
    expect(toasts[0]!.title).toBe('again')
    vi.advanceTimersByTime(3000)
    expect(shown()).toEqual(['1'])
    toast('kept', { id: '1', duration: 0 })
    vi.advanceTimersByTime(9000)
    expect(shown()).toEqual(['1'])
  })

  // Both toasts have used 2800 of their 4000 ms when the pointer arrives. The minute of pointing
  // costs nothing, so 1200 ms remain after it leaves: 1199 keep them, one more removes them.
  it('stands still while somebody points at any toast', async () => {
    mount(Toaster)
    toast('a', { id: 'a' })
    toast('b', { id: 'b' })
    await nextTick()
    vi.advanceTimersByTime(2800)
    card('a').dispatchEvent(new Event('pointerenter'))
    vi.advanceTimersByTime(60_000)
    expect(shown()).toEqual(['a', 'b'])
    card('a').dispatchEvent(new Event('pointerleave'))
    vi.advanceTimersByTime(1199)
    expect(shown()).toEqual(['a', 'b'])
    vi.advanceTimersByTime(1)
    expect(shown()).toEqual([])
  })

  // No pointerleave is sent here. The watcher has to notice that the toast pointed at is no longer
  // listed and resume the other, or it would stay for good.
  it('goes on for the others when the toast under the pointer is closed', async () => {
    mount(Toaster)
    toast('a', { id: 'a' })
    toast('b', { id: 'b' })
    await nextTick()
    card('b').dispatchEvent(new Event('pointerenter'))
    button('b', 'Dismiss notification').click()
    await nextTick()
    vi.advanceTimersByTime(4000)
    expect(shown()).toEqual([])
  })

  // Pausing stops only the countdowns that exist at that moment, so the later toast runs out after
  // 4000 ms while the first stays.
  it('starts at once for a new toast, also while somebody points at another', async () => {
    mount(Toaster)
    toast('a', { id: 'a' })
    await nextTick()
    card('a').dispatchEvent(new Event('pointerenter'))
    toast('b', { id: 'b' })
    await nextTick()
    vi.advanceTimersByTime(4000)
    expect(shown()).toEqual(['a'])
  })

  it('stands still while the page is hidden', async () => {
    mount(Toaster)
    toast('a')
    const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
    document.dispatchEvent(new Event('visibilitychange'))
    toast('raised meanwhile', { id: 'b' })
    await nextTick()
    // A replacement leaves the length of the list as it was but starts a fresh countdown, which
    // must be paused again while the page is hidden.
    toast('raised again', { id: 'b' })
    await nextTick()
    vi.advanceTimersByTime(60_000)
    expect(shown()).toHaveLength(2)
    hidden.mockReturnValue(false)
    document.dispatchEvent(new Event('visibilitychange'))
    vi.advanceTimersByTime(4000)
    expect(shown()).toEqual([])
  })
})

// Screen readers announce changes inside a live region they already know, so it must exist before
// the toast. A second live region nested in it could have the text read twice.
it('puts the text into a region that was there before', async () => {
  mount(Toaster)
  const region = document.querySelector('[aria-live=polite]')!
  toast('Saved')
  await nextTick()
  expect(region.textContent).toBe('Saved')
  expect(region.querySelectorAll('[aria-live], [role=status], [role=alert]')).toHaveLength(0)
})

it('gives the focus back when the focused toast goes', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  mount(Toaster)
  toast('a', { id: 'a' })
  await nextTick()
  field.focus()
  const close = button('a', 'Dismiss notification')
  close.focus()
  // Sent by hand with relatedTarget set, since that is where the place to return the focus to is
  // read from.
  close.dispatchEvent(new FocusEvent('focusin', { relatedTarget: field, bubbles: true }))
  close.click()
  await nextTick()
  expect(document.activeElement).toBe(field)
  field.remove()
})

// The first round returns the focus to the field. The second toast is entered from nowhere, so the
// field remembered in the first round must be overwritten and the focus stay on the body.
it('gives no focus back to where an earlier toast was closed from', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  mount(Toaster)
  for (const [id, from] of Object.entries({ a: field, b: null })) {
    toast(id, { id })
    await nextTick()
    field.blur()
    const close = button(id, 'Dismiss notification')
    close.dispatchEvent(new FocusEvent('focusin', { relatedTarget: from, bubbles: true }))
    close.click()
    await nextTick()
    expect(document.activeElement).toBe(from ?? document.body)
  }
  field.remove()
})

it('runs the action once and closes', async () => {
  const onClick = vi.fn()
  mount(Toaster)
  toast('Hidden', { duration: 0, action: { label: 'Undo', onClick } })
  await nextTick()
  ;[...cards()[0]!.querySelectorAll('button')].find((element) => element.textContent === 'Undo')!.click()
  expect(onClick).toHaveBeenCalledOnce()
  expect(shown()).toEqual([])
})

describe('text action', () => {
  const textAction = (onClick: () => Promise<boolean>) => ({
    label: 'Request 1',
    ariaLabel: 'Copy',
    successLabel: 'Copied',
    failureLabel: 'Not copied',
    onClick,
  })
  const status = (id: string) => card(id).querySelector('[data-outcome]')?.textContent

  // A rejected promise counts as a failure like an answer of false. Only the success label
  // disappears after 1500 ms; a failure stays readable.
  it.each([
    ['works', async () => true, 'Copied', undefined],
    ['fails', async () => false, 'Not copied', 'Not copied'],
    ['throws', () => Promise.reject(new Error('no')), 'Not copied', 'Not copied'],
  ])('says how it ended when it %s', async (_case, onClick, said, saidLater) => {
    mount(Toaster)
    toast.error('Failed', { id: 'a', duration: 0, textAction: textAction(onClick) })
    await nextTick()
    button('a', 'Copy').click()
    await flushPromises()
    expect(status('a')).toBe(said)
    vi.advanceTimersByTime(1500)
    await nextTick()
    expect(status('a')).toBe(saidLater)
  })

  // The second click falls into the pending phase and is ignored. Then the toast gets another
  // action under the same id, so the old answer, though true, must not show "Copied" on it.
  it('runs once at a time, and drops an answer for an action that was replaced', async () => {
    let finish = (_worked: boolean) => {}
    const onClick = vi.fn(() => new Promise<boolean>((resolve) => (finish = resolve)))
    mount(Toaster)
    toast.error('Failed', { id: 'a', duration: 0, textAction: textAction(onClick) })
    await nextTick()
    button('a', 'Copy').click()
    await nextTick()
    button('a', 'Copy').click()
    expect(onClick).toHaveBeenCalledOnce()

    toast.error('Failed', { id: 'a', duration: 0, textAction: textAction(async () => true) })
    finish(true)
    await flushPromises()
    expect(status('a')).toBeUndefined()
  })
})

// The stack covers 16 to 76 from the top and 900 to 1200 from the left. The first control ends at
// 72, so the stack moves to 80, a shift of 64. The last one ends at 760 and would need a window
// 828 high.
it.each([
  ['over the control that was used last', 40, 32, 900, 'translateY(64px)'],
  ['beside it', 40, 32, 200, ''],
  ['above it', 400, 32, 900, ''],
  ['over it, without room below', 20, 740, 900, ''],
])('moves off a control only where it lies %s', async (_case, top, height, left, moved) => {
  const box = (y: number, tall: number, x: number) => () => new DOMRect(x, y, 300, tall)
  mount(Toaster)
  const stack = document.querySelector<HTMLElement>('[data-slot=toaster]')!
  stack.getBoundingClientRect = box(16, 60, 900)
  const save = document.body.appendChild(document.createElement('button'))
  save.getBoundingClientRect = box(top, height, left)
  // The focus has to come before the toast: the control focused last is what the stack avoids once
  // it is drawn.
  save.focus()
  toast('a')
  await flushPromises()
  expect(stack.style.transform).toBe(moved)
  save.remove()
})
