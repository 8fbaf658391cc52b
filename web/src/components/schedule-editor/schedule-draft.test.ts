/*
 * Checks the way of a schedule from the server's record to the draft and back, and the rules for
 * editing it in between. Most tests build a draft with `draftOf`, change a few fields and compare
 * what would be sent or accepted. The last one mounts the pattern fields, to see that merely
 * passing through them changes nothing.
 */
import type { ScheduleRecord } from '@tavro/sdk'
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { ref } from 'vue'
import { i18n, i18nReady } from '@/i18n'
import { fromCron, toCron } from '@/utils/cron-pattern'
import {
  changeOf,
  changesToFollow,
  creationOf,
  draftOf,
  isComplete,
  parseRunLimit,
  toggleWeekday,
  withMode,
} from './schedule-draft'
import SchedulePatternFields from './schedule-pattern-fields.vue'

/**
 * Gives the body as it travels: keys that are undefined disappear in the JSON.
 */
const asSent = (body: object): unknown => JSON.parse(JSON.stringify(body))
/**
 * Each value differs from the default of a new draft, so a field lost on the way would show.
 */
const details = {
  name: 'Review',
  description: 'Of the week',
  command: 'Look',
  pattern: '15 8,17 * * *',
  enabled: false,
  max_calls: 3,
  notify_policy: 'every_run',
  contact_via_channels: false,
}
const execution = {
  max_run_seconds: 600,
  run_target: 'new_session',
  runtime_type: 'acp_agent',
  bot_agent_id: 'reviewer',
  acp_agent_id: 'acp',
  acp_model_id: 'large',
  reasoning_effort: 'high',
  workdir_id: 'harbour',
}
const record = { ...details, ...execution }

it('sends back what it read: flat to create, nested to change', () => {
  expect(asSent(creationOf(draftOf(record)))).toEqual(record)
  expect(asSent(changeOf(draftOf(record)))).toEqual({ ...details, execution })
})

it('sends the defaults of a new schedule, and no empty setting', () => {
  // 60 minutes become 3600 seconds. The description is sent even when empty, while an empty model
  // or agent is left out.
  expect(asSent(creationOf({ ...draftOf(), name: ' News ', command: 'Read\n' }))).toEqual({
    name: 'News',
    description: '',
    command: 'Read',
    pattern: '0 9 * * *',
    enabled: true,
    max_calls: null,
    notify_policy: 'important',
    contact_via_channels: true,
    max_run_seconds: 3600,
    run_target: 'new_session',
  })
})

it('leaves agent and folder to an existing session', () => {
  const draft = draftOf({ ...record, run_target: 'existing_session', target_session_id: 'chat' })
  // The draft still holds the agent and the folder; they are dropped only when the body is built.
  // Model and effort stay.
  expect(asSent(changeOf(draft).execution!)).toEqual({
    max_run_seconds: 600,
    run_target: 'existing_session',
    target_session_id: 'chat',
    acp_model_id: 'large',
    reasoning_effort: 'high',
  })
})

it.each<[ScheduleRecord, boolean]>([
  [{}, true],
  [{ max_run_seconds: 0, max_calls: -1 }, true],
  [{ name: ' ' }, false],
  [{ command: '' }, false],
  [{ pattern: '0 9 * *' }, false],
  [{ max_run_seconds: 630 }, false],
  [{ max_run_seconds: 240 }, false],
  [{ run_target: 'existing_session' }, false],
])('with %o it is complete: %s', (fields, expected) => {
  expect(isComplete(draftOf({ ...record, ...fields }))).toBe(expected)
})

it('carries the time from mode to mode, and never reads the advanced text back', () => {
  const daily = fromCron('30 9,17 * * *')
  // A monthly schedule has one hour, so only the first of 9 and 17 remains.
  expect(toCron(withMode(daily, 'monthly'))).toBe('30 9 1 * *')
  const advanced = withMode(daily, 'advanced')
  expect(advanced.advancedPattern).toBe('30 9,17 * * *')
  const back = withMode({ ...advanced, advancedPattern: '1 2 3 4 5' }, 'daily')
  // The hours were untouched by the advanced text. That text is kept as well, since `withMode`
  // fills it in only when it is blank.
  expect([toCron(back), toCron(withMode(back, 'advanced'))]).toEqual(['30 9,17 * * *', '1 2 3 4 5'])
})

it('keeps the last weekday, and reads only the digits of a limit', () => {
  expect([toggleWeekday([3], 3), toggleWeekday([3], 0), toggleWeekday([0, 3], 3)]).toEqual([[3], [0, 3], [0]])
  // Text without digits becomes 0, and 0 means no limit.
  expect(['12a', '0', 'abc', ''].map(parseRunLimit)).toEqual([12, null, null, null])
})

it('follows what changed on the server, except in fields that are being edited', () => {
  const former = { name: 'Tides', command: 'Look', pattern: '0 9 * * *', enabled: true }
  const draft = { ...draftOf(former), name: 'Typed', description: 'Typed too' }
  const stored = { ...former, name: 'Renamed', enabled: false }
  // The name changed on both sides, so the typed one stays. The description was only typed;
  // `enabled` changed only on the server and is taken over.
  expect(changesToFollow(draft, draftOf(former), stored)).toEqual({ enabled: false })
})

it.each([
  ['0 9,17 * * *', '0 10 * * *'],
  ['0 9 1,15 * *', '0 10 1,15 * *'],
])('keeps all times of %s while one only passes through its fields', async (pattern, later) => {
  await i18nReady
  const state = ref(fromCron(pattern))
  // The fields get the very object that `state` holds and no listener, so their changes have to
  // show in that object.
  const props = { id: 'pattern', submitted: false, modelValue: state.value }
  const fields = mount(SchedulePatternFields, { props, global: { plugins: [i18n] } })
  for (const input of fields.findAll('input')) await input.trigger('blur')
  expect(toCron(state.value)).toBe(pattern)
  // One step up takes 9 to 10. The first pattern then loses its second hour, while the second
  // keeps both its days.
  await fields.get('[role=group][data-slot=input-group] input').trigger('keydown', { key: 'ArrowUp' })
  expect(toCron(state.value)).toBe(later)
})
