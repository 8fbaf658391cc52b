import { PiniaColada } from '@pinia/colada'
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { i18n, i18nReady } from '@/i18n'
import SessionSelect from './index.vue'
import { buildSessionOptions } from './session-options'

const listSessions = vi.hoisted(() => vi.fn())
vi.mock('@tavro/sdk', async (original) => ({
  ...(await original<object>()),
  getBotsByBotIdSessions: listSessions,
  getBotsByBotIdAgents: async () => ({ data: {} }),
  getBotsByBotIdWorkdirs: async () => ({ data: {} }),
}))
afterEach(() => listSessions.mockReset())

const labels = {
  untitled: 'Untitled',
  recents: 'Recents',
  unavailableFolder: 'Gone',
  schedule: 'Task',
  agent: 'Agent',
}
const folders = [
  { id: 'old', name: 'Old', archived: true },
  { id: 'docs', name: 'Docs' },
]

it('groups sessions: outside folders, live folders, then the others as they come', () => {
  const sessions = [
    { id: 'a', workdir_id: 'unknown' },
    { id: 'b', workdir_id: 'old', type: 'schedule' },
    { id: 'c', workdir_id: ' docs ', type: 'acp_agent' },
    { id: 'd' },
  ]
  const options = buildSessionOptions(sessions, folders, labels, [])
  expect(options.map(({ value, groupLabel, meta }) => `${value} ${groupLabel} ${meta.kind}`)).toEqual([
    'd Recents chat',
    'c Docs acp',
    'a Gone chat',
    'b Old schedule',
  ])
  expect(buildSessionOptions([{ id: 'd' }], folders, labels, [])[0]?.groupLabel).toBe('')
})

it("names the chosen session, also one that is not on offer, and drops a former bot's late answer", async () => {
  await i18nReady
  const answers = new Map<string, (answer: object) => void>()
  listSessions.mockImplementation(({ path }) => new Promise((resolve) => answers.set(path.bot_id, resolve)))
  const select = mount(SessionSelect, {
    props: { botId: 'mira', modelValue: 's', modes: ['chat'] },
    global: { plugins: [i18n, createPinia(), PiniaColada] },
  })
  await select.setProps({ botId: 'juno' })
  expect(select.get('button').text()).toBe('Loading...')

  const session = { id: 's', title: 'Of Juno', type: 'discuss' }
  answers.get('juno')!({ data: { items: [session] } })
  answers.get('mira')!({ data: { items: [{ id: 's', title: 'Of Mira' }] } })
  await flushPromises()
  expect(select.get('button').text()).toBe('Of Juno')
  expect(select.emitted('update:session')).toEqual([[null], [session]])
})

it('asks for another choice when the chosen session is not listed', async () => {
  await i18nReady
  listSessions.mockResolvedValue({ data: { items: [{ id: 's', title: 'New' }] } })
  const select = mount(SessionSelect, {
    props: { botId: 'mira', modelValue: 'old' },
    global: { plugins: [i18n, createPinia(), PiniaColada] },
  })
  await flushPromises()
  expect(select.get('button').text()).toBe('Select a session')
  expect(select.emitted('update:session')?.at(-1)).toEqual([null])
  await select.setProps({ modelValue: 's' })
  expect(select.get('button').text()).toBe('New')
})
