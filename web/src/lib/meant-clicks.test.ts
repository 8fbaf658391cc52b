import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { followPresses, ignoreEarlyClicks, isMeant } from './meant-clicks'
import { clickAt } from './meant-clicks.fixtures'

let counted: string[] = []
let now = 0

beforeAll(followPresses)
beforeEach(() => {
  now += 10_000
  counted = []
  document.body.innerHTML = `
    <div id="card"><button id="allow"></button></div><button id="next"><svg id="icon"></svg></button>
    <button id="both" data-action="stop"></button><button id="quick"></button>`
  for (const control of document.querySelectorAll<HTMLElement>('button:not(#quick)')) {
    control.addEventListener('click', (click) => {
      const { action } = control.dataset
      if (isMeant(click, action)) counted.push(action ?? control.id)
      if (action) control.dataset.action = 'send'
    })
  }
})

it.each<[string, [ms: number, id: string, x?: number][], string]>([
  [
    'half a double click',
    [
      [0, 'allow'],
      [300, 'next', 5],
    ],
    'allow',
  ],
  [
    'who clicks on and on',
    [
      [0, 'allow'],
      [300, 'next'],
      [600, 'next'],
      [900, 'next'],
    ],
    'allow',
  ],
  [
    'a click after a pause',
    [
      [0, 'allow'],
      [600, 'next'],
    ],
    'allow next',
  ],
  [
    'a click elsewhere',
    [
      [0, 'allow'],
      [100, 'next', 20],
    ],
    'allow next',
  ],
  [
    'the same control twice',
    [
      [0, 'icon'],
      [100, 'next'],
    ],
    'next next',
  ],
  [
    'a control that was disabled a moment before',
    [
      [0, 'card'],
      [100, 'allow'],
    ],
    'allow',
  ],
  [
    'a control that comes where one was that never asks',
    [
      [0, 'quick'],
      [100, 'next'],
    ],
    '',
  ],
  [
    'one that has come to do something else',
    [
      [0, 'both'],
      [900, 'both'],
      [2000, 'both'],
    ],
    'stop send',
  ],
])('knows what a click was meant for: %s', (_name, clicks, expected) => {
  for (const [ms, id, clientX = 0] of clicks) clickAt(now + ms, document.getElementById(id)!, { clientX })
  expect(counted.join(' ')).toBe(expected)
})

it('counts every click of a key', () => {
  clickAt(now, document.getElementById('allow')!)
  document.getElementById('next')!.click()
  expect(counted).toEqual(['allow', 'next'])
})

it.each([
  ['elsewhere', 20, 1],
  ['in its place', 0, 0],
])('keeps early clicks from what appears soon after a press %s', (_name, clientX, times) => {
  const request = document.getElementById('card')!
  request.animate = vi.fn()
  clickAt(performance.now(), document.body, { clientX })
  ignoreEarlyClicks(request)
  expect(request.animate).toHaveBeenCalledTimes(times)
})
