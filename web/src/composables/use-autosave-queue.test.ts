/*
 * Edits a reactive form and settles its saves by hand, to see what the queue sends, puts back and
 * reports. A save stays open until the test calls its `finish` or `fail`, which leaves room for
 * edits in between. Assigning to the form is enough to start a run, because the queue watches it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick, reactive } from 'vue'
import { settled } from '@/utils/time.fixtures'
import { type AutosaveJob, useAutosaveQueue } from './use-autosave-queue'

type Form = { name: string; zone: string }
type Save = { payload: Partial<Form>; finish: () => void; fail: (error: Error) => void }

let form: Form
let synced: Form
let saves: Save[]
/**
 * Built anew for each test, and stopped afterwards so that its watcher doesn't outlive the form.
 */
let queue: ReturnType<typeof useAutosaveQueue<Form>>
let options: Partial<AutosaveJob<Form>>
const onDrained = vi.fn()
const onError = vi.fn()

/** One job for each changed field; a blank zone can't be saved. */
const buildJobs = (changed: (keyof Form)[]): AutosaveJob<Form>[] =>
  changed
    .filter((key) => form[key] !== ' ')
    .map((key) => {
      const payload = { [key]: form[key].trim() }
      const save = () => new Promise<void>((finish, fail) => saves.push({ payload, finish, fail }))
      return { payload, save, onError, ...options }
    })

const sent = () => saves.map(({ payload }) => payload)

beforeEach(() => {
  form = reactive({ name: 'Atlas', zone: 'UTC' })
  synced = reactive({ ...form })
  saves = []
  options = {}
  onDrained.mockReset()
  onError.mockReset()
  queue = useAutosaveQueue<Form>({ form, synced, buildJobs, onDrained })
})
afterEach(() => queue.stop())

it('sends what is typed during a save once, with the latest text', async () => {
  form.name = 'A'
  await nextTick()
  for (const name of ['Ab', 'Abc', 'Abcd']) {
    form.name = name
    await nextTick()
  }
  // The edits only marked the run as queued. Its next pass compares `Abcd` with the saved `A` and
  // sends one job.
  saves[0]!.finish()
  await settled()
  expect(sent()).toEqual([{ name: 'A' }, { name: 'Abcd' }])
  saves[1]!.finish()
  await settled()
  expect(synced.name).toBe('Abcd')
  expect(onDrained.mock.calls).toEqual([[new Set(['name'])]])
  expect(saves).toHaveLength(2)
})

it('puts back what could not be saved, unless it was edited since', async () => {
  form.name = 'A'
  form.zone = 'CET'
  await nextTick()
  saves[0]!.fail(new Error('taken'))
  await settled()
  expect(form.name).toBe('Atlas')
  // The form now differs from the failed payload `CET`, so the rollback skips it, and the queued
  // edit starts a new run with `EET`.
  form.zone = 'EET'
  saves[1]!.fail(new Error('offline'))
  await settled()
  expect(form.zone).toBe('EET')
  expect(onError).toHaveBeenCalledTimes(2)
  expect(sent().at(-1)).toEqual({ zone: 'EET' })
})

it('leaves a refused value in the form, and tries again only after the next edit', async () => {
  options = { rollback: false }
  form.name = 'A'
  form.zone = 'CET'
  await nextTick()
  saves[0]!.fail(new Error('taken'))
  await settled()
  saves[1]!.finish()
  await settled()
  expect(form.name).toBe('A')
  expect(onDrained).toHaveBeenCalledWith(new Set(['zone']))
  // The failure ends the run, and no edit has queued another, so the name isn't sent again
  // although it still differs.
  expect(saves).toHaveLength(2)
  form.name = 'Ab'
  await settled()
  expect(sent().at(-1)).toEqual({ name: 'Ab' })
})

it.each(['finish', 'fail'] as const)('touches no other form that is shown by then: %s', async (outcome) => {
  options = { isCurrent: () => form.zone !== 'other' }
  form.name = 'A'
  // Called directly, because it reaches the first save before it returns; the watcher would run
  // only after the form has changed below.
  queue.scheduleSync()
  // The name is `A` here too. Without `isCurrent`, a failure would take it for the unsaved value
  // and put `Another` in its place.
  Object.assign(form, { name: 'A', zone: 'other' })
  Object.assign(synced, { name: 'Another', zone: 'other' })
  // The running job copied its `isCurrent` when it was built, so this affects later jobs only.
  options = {}
  saves[0]![outcome](new Error('offline'))
  await settled()
  expect(form.name).toBe('A')
  expect(synced.name).toBe('Another')
})

it('ends where nothing can be saved, or was saved in another form', async () => {
  form.zone = ' '
  await settled()
  expect(saves).toEqual([])
  // The job saves `A` while the field keeps `A ` with its space. They go on differing, yet the
  // value counts as settled and isn't sent twice.
  form.name = 'A '
  await settled()
  saves[0]!.finish()
  await settled()
  expect(sent()).toEqual([{ name: 'A' }])
})
