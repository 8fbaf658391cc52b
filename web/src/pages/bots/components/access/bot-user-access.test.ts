import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { type Answers, mountWithAnswers } from '@/lib/answering-server.fixtures'
import BotUserAccess from './bot-user-access.vue'

const LIST = 'GET /bots/b/user-access'
const CREATE = 'POST /bots/b/user-access'
const EVERYONE = { id: 'all', subject_type: 'everyone', permissions: ['chat'] }

afterEach(() => vi.restoreAllMocks())

async function openAccess(answers: Answers) {
  const { wrapper } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  async function press(name: string) {
    await wrapper
      .findAll('button')
      .find((button) => button.text() === name)!
      .trigger('click')
    await flushPromises()
  }
  async function admitEveryone() {
    await press('Add')
    await press('Everyone')
    await press('Save')
  }
  return { wrapper, press, admitEveryone }
}

it('lets the next member be chosen, but not saved yet, while a slow server saves the one before', async () => {
  let answer = (_grant: object) => {}
  const saving = new Promise<object>((resolve) => (answer = resolve))
  const { wrapper, press, admitEveryone } = await openAccess({ [LIST]: { items: [] }, [CREATE]: saving })
  await admitEveryone()
  await press('Cancel')
  await press('Add')
  await press('Everyone')
  const save = wrapper.findAll('button').find((button) => button.text() === 'Save')
  expect(save!.attributes()).toHaveProperty('disabled')
  answer(EVERYONE)
  await flushPromises()
  expect(wrapper.text()).toContain('Cancel')
})

it('gives no permission back that a colleague has taken away meanwhile', async () => {
  const grant = { id: 'eve', subject_type: 'user', permissions: ['chat', 'workspace_write'] }
  const answers = { [LIST]: { items: [{ ...grant }] } }
  const { wrapper, puts } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  answers[LIST] = { items: [{ ...grant, permissions: ['chat'] }] }
  await wrapper.get('[aria-label="Run commands"]').trigger('click')
  await flushPromises()
  expect(puts).toEqual([{ permissions: ['chat', 'workspace_exec'] }])
})

it('shows what a colleague has left of the permissions, and takes the last one from nobody', async () => {
  const grant = { id: 'eve', subject_type: 'user', permissions: ['chat', 'workspace_read'] }
  const answers = { [LIST]: { items: [{ ...grant }] } }
  const { wrapper, puts } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  answers[LIST] = { items: [{ ...grant, permissions: ['chat'] }] }
  await wrapper.get('[aria-label="Can chat"]').trigger('click')
  await flushPromises()
  expect(puts).toEqual([])
  expect(wrapper.get('[aria-label="Read files"]').attributes('aria-checked')).toBe('false')
})
