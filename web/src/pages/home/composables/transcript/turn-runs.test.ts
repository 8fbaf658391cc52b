import { expect, it } from 'vitest'
import { groupTurnRuns, type TurnRun } from './turn-runs'

const ids = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `t${from + index}`)
const group = (shown: string[], previous?: TurnRun[], keyOf = (id: string) => id) =>
  groupTurnRuns(
    shown.map((id) => ({ id, messages: [] })),
    keyOf,
    previous,
  )
const runOf = (runs: TurnRun[], id: string) => runs.find(({ turns }) => turns.some((turn) => turn.id === id))

it.each([
  ['an older page arrives', ids(69, 130)],
  ['more turns follow', ids(100, 160)],
  ['one comes between the others', [...ids(100, 105), 'late', ...ids(105, 130)]],
  ['the oldest go', ids(115, 130)],
  ['the oldest gets its beginning', [...ids(80, 100), ...ids(101, 130)]],
])('keeps the order, and each turn in its run, when %s', (_, shown) => {
  const before = group(ids(100, 130))
  const after = group(shown, before)
  expect(after.flatMap(({ turns }) => turns.map(({ id }) => id))).toEqual(shown)
  expect(new Set(after.map(({ number }) => number)).size).toBe(after.length)
  expect(Math.max(...after.map(({ turns }) => turns.length))).toBeLessThan(14)
  for (const id of shown.filter((each) => runOf(before, each))) {
    expect(runOf(after, id)?.number).toBe(runOf(before, id)?.number)
  }
})

it('leaves an edited turn in the run of the one that it replaces', () => {
  const before = group(ids(0, 13), group(['t12']))
  const after = group([...ids(0, 5), 'edited'], before, (id) => (id === 'edited' ? 't12' : id))
  expect(runOf(after, 'edited')?.number).toBe(runOf(before, 't12')?.number)
})
