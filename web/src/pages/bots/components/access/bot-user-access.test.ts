import { useQueryCache } from '@pinia/colada'
import { toast } from '@tavro/ui'
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { h, ref } from 'vue'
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

it('counts each of several quick clicks, whatever an earlier read of the list says', async () => {
  const grant = {
    id: 'eve',
    subject_type: 'user',
    permissions: ['chat', 'workspace_write', 'workspace_exec'],
  }
  const answers: Answers = { [LIST]: { items: [{ ...grant }] } }
  const { wrapper, puts } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  const ticked = () => wrapper.findAll('[aria-checked=true]').map((box) => box.attributes('aria-label'))
  let save = (_answer: object) => {}
  answers['PUT /bots/b/user-access/eve'] = new Promise<object>((resolve) => (save = resolve))
  for (const name of ['Run commands', 'Write files', 'Read files']) {
    await wrapper.get(`[aria-label="${name}"]`).trigger('click')
    await flushPromises()
    void useQueryCache(wrapper.vm.$pinia).invalidateQueries()
    await flushPromises()
  }
  expect(ticked()).toEqual(['Can chat'])
  answers[LIST] = () => ({ items: [{ ...grant, ...(puts.at(-1) as object) }] })
  save({})
  await expect.poll(() => puts).toHaveLength(2)
  expect(puts).toEqual([
    { permissions: ['chat', 'workspace_read', 'workspace_write'] },
    { permissions: ['chat'] },
  ])
  expect(ticked()).toEqual(['Can chat'])
})

it('puts a refused change back, and says so', async () => {
  const told = vi.spyOn(toast, 'error')
  const answers = {
    [LIST]: { items: [{ id: 'eve', permissions: ['chat'] }] },
    'PUT /bots/b/user-access/eve': 403,
  }
  const { wrapper } = await mountWithAnswers(BotUserAccess, { botId: 'b' }, answers)
  const box = wrapper.get('[aria-label="Run commands"]')
  await box.trigger('click')
  expect(box.attributes('aria-checked')).toBe('true')
  await expect.poll(() => box.attributes('aria-checked')).toBe('false')
  expect(told).toHaveBeenCalledOnce()
})

it('never shows a box as it was before the click, when one leaves while it is saved and comes back', async () => {
  const grant = { id: 'eve', subject_type: 'user', permissions: ['chat'] }
  const answers: Answers = { [LIST]: { items: [grant] } }
  const isOpen = ref(true)
  const Page = () => isOpen.value && h(BotUserAccess, { botId: 'b' })
  const { wrapper } = await mountWithAnswers(Page, {}, answers)
  let save = (_answer: object) => {}
  answers['PUT /bots/b/user-access/eve'] = new Promise<object>((resolve) => (save = resolve))
  await wrapper.get('[aria-label="Read files"]').trigger('click')
  await flushPromises()
  isOpen.value = false
  await flushPromises()
  save({})
  await flushPromises()
  let read = (_answer: object) => {}
  answers[LIST] = new Promise<object>((resolve) => (read = resolve))
  isOpen.value = true
  await flushPromises()
  expect(wrapper.find('[aria-label="Read files"][aria-checked=false]').exists()).toBe(false)
  read({ items: [{ ...grant, permissions: ['chat', 'workspace_read'] }] })
  await flushPromises()
  expect(wrapper.get('[aria-label="Read files"]').attributes('aria-checked')).toBe('true')
})
