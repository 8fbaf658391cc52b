import { expect, it } from 'vitest'
import {
  createInitialDesktopUpdateState,
  type DesktopUpdateEvent,
  type DesktopUpdateState,
  reduceDesktopUpdateState,
} from './updates'

const initial = createInitialDesktopUpdateState('1.0.0')
const after = (...events: DesktopUpdateEvent[]) => events.reduce(reduceDesktopUpdateState, initial)
const offer: DesktopUpdateEvent = { type: 'available', latestVersion: '2.0.0', releaseNotes: 'Faster.' }

it('tells from the start when the build names no feed', () => {
  expect(createInitialDesktopUpdateState('1.0.0', false)).toMatchObject({
    status: 'unavailable',
    error: 'No update feed URL is configured.',
  })
})

it('follows a download to its end, keeping what the offer told', () => {
  const states = [
    offer,
    { type: 'download-progress', percent: 37.6 } as const,
    { type: 'downloaded' } as const,
  ]
  expect(after(...states.slice(0, 2))).toMatchObject({ status: 'downloading', progress: 38 })
  expect(after(...states)).toMatchObject({
    status: 'downloaded',
    latestVersion: '2.0.0',
    releaseNotes: 'Faster.',
    progress: 100,
  })
})

it.each([
  [130, 100],
  [-5, 0],
  [Infinity, 0],
  [NaN, 0],
])('shows a progress of %s as %s', (percent, progress) => {
  expect(after({ type: 'download-progress', percent }).progress).toBe(progress)
})

it('keeps a ready download through later checks, and drops it for a newer version', () => {
  const ready = after(offer, { type: 'downloaded' })
  for (const event of [{ type: 'checking' }, { type: 'not-available' }, offer] as DesktopUpdateEvent[]) {
    expect(reduceDesktopUpdateState(ready, event)).toBe(ready)
  }
  expect(reduceDesktopUpdateState(ready, { type: 'available', latestVersion: '3.0.0' })).toMatchObject({
    status: 'downloading',
    latestVersion: '3.0.0',
    releaseNotes: null,
  })
})

it('lets nothing but a failure end an install', () => {
  const installing = after(offer, { type: 'downloaded' }, { type: 'installing' })
  const late: DesktopUpdateEvent[] = [
    { type: 'checking' },
    offer,
    { type: 'downloaded' },
    { type: 'unavailable', error: 'gone' },
  ]
  for (const event of late) expect(reduceDesktopUpdateState(installing, event)).toBe(installing)
  expect(reduceDesktopUpdateState(installing, { type: 'preference', autoUpdate: false })).toEqual({
    ...installing,
    autoUpdate: false,
  })
  const failed = reduceDesktopUpdateState(installing, { type: 'error', error: new Error('disk full') })
  expect(failed).toMatchObject({ status: 'error', error: 'disk full', latestVersion: '2.0.0' })
})

it('takes the running version for the latest when the feed names none', () => {
  expect(after({ type: 'not-available' })).toMatchObject({ status: 'up-to-date', latestVersion: '1.0.0' })
})

it.each([
  [new Error(''), 'Update failed'],
  ['  ', 'Update failed'],
  [7, 'Update failed'],
  ['  no network ', 'no network'],
])('words the failure %j', (error, text) => {
  const state: DesktopUpdateState = after({ type: 'error', error })
  expect(state.error).toBe(text)
})
