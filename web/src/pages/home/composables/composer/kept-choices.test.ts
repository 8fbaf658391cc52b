/*
 * Checks who gets the stored choices of a composer when windows open, close and restart. The
 * window identity is mocked, so one test can act as several windows in turn, while the store of
 * kept values is the real module. Each test starts in window a, with an agent already chosen in
 * its first tab.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { clearKeptValues, keptValues } from '@/utils/kept-values'
import { keepChoices, readChoices, takeOverChoices } from './kept-choices'

/**
 * Hoisted because vi.mock is moved above the imports and its factory reads this object.
 */
const windows = vi.hoisted(() => ({ own: 'a', open: ['a'] }))
vi.mock('@/utils/window-identity', () => ({
  windowId: () => windows.own,
  openWindowIds: async () => new Set(windows.open),
}))
/**
 * Continues as another window. Those that are not named count as closed.
 */
const goTo = (own: string, ...others: string[]) => Object.assign(windows, { own, open: [own, ...others] })

const swift = { sessionId: '', model: { id: 'swift', effort: 'low' } }
const codex = { sessionId: '', agent: { agentId: 'codex', runtime: 'codex' } }

beforeEach(() => {
  clearKeptValues()
  goTo('a')
  keepChoices('atlas:chat:1', codex)
})

it('gives the choices back to their composer, and to nobody while its window is open', async () => {
  expect(await readChoices('atlas:chat:1', '')).toMatchObject(codex)
  expect(await readChoices('atlas:chat:2', '')).toBeUndefined()
  keepChoices('atlas:chat:2', swift)
  expect(await readChoices('atlas:chat:2', '')).toMatchObject(swift)
  goTo('b', 'a')
  expect(await readChoices('atlas:chat:1', '')).toBeUndefined()
  // Null is a choice too, so window b stores a record of its own. The record of window a has
  // another name and survives.
  keepChoices('atlas:chat:1', { sessionId: '', agent: null })
  goTo('a', 'b')
  expect(await readChoices('atlas:chat:1', '')).toMatchObject(codex)
})

it('hands them to one window after a restart', async () => {
  goTo('b')
  expect(await readChoices('atlas:chat:1', '')).toMatchObject(codex)
  // Window b moved the record to its own name when it read it, and b is still open, so c finds
  // nothing.
  goTo('c', 'b')
  expect(await readChoices('atlas:chat:1', '')).toBeUndefined()
})

it("gives the files of a closed window's chat to no other chat in a tab of the same name", async () => {
  keepChoices('atlas:chat:1', { sessionId: 'tides', files: ['budget.pdf'] })
  goTo('b')
  // The tab name matches but the session does not, and the refused read leaves the record in place
  // for the next line.
  expect(await readChoices('atlas:chat:1', 'harbour')).toBeUndefined()
  expect(await readChoices('atlas:chat:1', 'tides')).toMatchObject({ files: ['budget.pdf'] })
})

it('moves them with a draft that another tab has taken over, but not over a choice made there', async () => {
  const draft = { key: 'atlas:chat:1', windowId: 'a' }
  goTo('b')
  keepChoices('atlas:chat:3', { sessionId: '', agent: null })
  // The third tab already holds a choice, so the draft's record stays where it was and can still
  // go to the second tab below.
  takeOverChoices('atlas:chat:3', draft)
  expect(await readChoices('atlas:chat:3', '')).toMatchObject({ agent: null })
  takeOverChoices('atlas:chat:2', draft)
  expect(await readChoices('atlas:chat:2', '')).toMatchObject(codex)
  expect(await readChoices('atlas:chat:1', '')).toBeUndefined()
})

it('forgets what is no longer chosen', () => {
  // An empty list of files counts as no choice, so the record is removed instead of being stored
  // empty.
  keepChoices('atlas:chat:1', { sessionId: '', files: [] })
  expect(keptValues('')).toEqual([])
})
