/*
 * Mounts the panel with a draft in session storage that points to a staged API key, and follows
 * that key: restored, refused, discarded or handed off. The last two cases guard the input field,
 * while a save is under way and when the team changes.
 */
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, it } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import { writeAgentAuthorizationDraft } from '@/lib/agent-authorization-draft'
import { currentTeamId } from '@/lib/api-client'
import AgentAuthorization from './agent-authorization.vue'

const READ = 'GET /agent-authorizations/a1'
const DISCARD = 'DELETE /agent-authorizations/a1'
/**
 * Expires a minute after the call, so the key is valid unless a case overrides that.
 */
const staged = (changes = {}) => ({
  id: 'a1',
  runtime: 'codex',
  auth_kind: 'openai_api_key',
  status: 'ready',
  expires_at: new Date(Date.now() + 60_000).toISOString(),
  ...changes,
})

// Written anew for each test, because a key that can't be used takes its draft with it.
beforeEach(() => writeAgentAuthorizationDraft('draft', { id: 'a1', runtime: 'codex' }))
const openPanel = (answer: Answers[string]) =>
  mountWithAnswers(AgentAuthorization, { runtime: 'codex', storageKey: 'draft' }, { [READ]: answer })

it.each([
  ['ready', staged(), true, 'API key saved'],
  ['expired', staged({ expires_at: '2020-01-01T00:00:00Z' }), false, 'has expired'],
  ['claimed', staged({ status: 'claimed' }), false, 'encrypted at rest'],
])('restores a key that is %s', async (_, answer, ready, text) => {
  const { wrapper } = await openPanel(answer)
  // Only the last report counts, whatever the panel emitted while it was still reading.
  expect(wrapper.emitted('status')?.at(-1)).toEqual([
    { ready, busy: false, id: ready ? 'a1' : '', auth: 'api_key' },
  ])
  expect(wrapper.text()).toContain(text)
  expect(sessionStorage.getItem('draft') !== null).toBe(ready)
})

it.each([false, true])('discards the key on leaving, unless it was handed off (%s)', async (isHandedOff) => {
  const { wrapper, calls } = await openPanel(staged())
  if (isHandedOff) (wrapper.vm as InstanceType<typeof AgentAuthorization>).handoff()
  wrapper.unmount()
  await flushPromises()
  expect(calls.includes(DISCARD)).toBe(!isHandedOff)
})

it('takes no other key while one is being saved, since that would be lost', async () => {
  // The save never settles, so the panel is still saving when the field is checked.
  const answers = { [READ]: staged(), 'POST /agent-authorizations': new Promise(() => {}) }
  const { wrapper } = await mountWithAnswers(
    AgentAuthorization,
    { runtime: 'codex', storageKey: 'draft' },
    answers,
  )
  const field = wrapper.get<HTMLInputElement>('input[type=password]')
  await field.setValue('first key')
  // Checked before Enter as well, to show that saving locks the field and typing doesn't.
  expect(field.element.readOnly).toBe(false)
  await field.trigger('keydown', { key: 'Enter' })
  expect(field.element.readOnly).toBe(true)
})

it('drops a typed key when another window switches the team, which would get it', async () => {
  const { wrapper } = await openPanel(staged())
  const field = wrapper.get<HTMLInputElement>('input[type=password]')
  await field.setValue('key of the former team')
  // The team is a shared ref, so setting it stands for the switch made in another window.
  currentTeamId.value = 'other'
  await flushPromises()
  expect(field.element.value).toBe('')
})
