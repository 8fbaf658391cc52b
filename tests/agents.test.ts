/** Slash commands, skills, and chats that an external agent answers. */
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, it } from 'vitest'
import { stableId } from '../dev/server/seed/sections'
import { agentIds, agents } from '../dev/server/world/agents'
import { botIds } from '../dev/server/world/bots'
import { chats } from '../dev/server/world/chats'
import { NORTHWIND } from '../dev/server/world/teams'
import { button, composer } from './support/locators'
import { control, openWorkspace, server } from './support/world'

beforeEach(() => control('pace', { factor: 0 }))

const open = (query = '') => openWorkspace({ path: `/bot/atlas${query}` })
const option = (page: Page, name: string) => page.getByRole('option', { name })
const panel = (page: Page) => page.locator('[data-command-panel]')
const says = (page: Page, text: string) => page.locator('[data-role=assistant]').getByText(text).waitFor()
const agentSessions = () =>
  [...chats(server.state).values()].map(({ record }) => record).filter(({ bot_agent_id }) => bot_agent_id)

async function send(page: Page, text: string) {
  await composer(page).fill(text)
  await expect.poll(() => button(page, 'Send').isEnabled()).toBe(true)
  await composer(page).press('Enter')
}

async function choose(page: Page, menu: RegExp, name: string) {
  await page.getByRole('button', { name: menu }).click()
  await page.getByRole('menu').getByText(name, { exact: true }).click()
  await expect.poll(() => composer(page).and(page.locator(':focus')).count()).toBe(1)
}

async function pick(page: Page) {
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
}

async function lookAtAnotherBot(page: Page) {
  for (const [from, to] of [
    ['Atlas', 'Mira'],
    ['Mira', 'Atlas'],
  ] as const) {
    await button(page, new RegExp(`^Switch bot: ${from}`)).click()
    await page.getByRole('menuitem', { name: to }).click()
  }
  await button(page, /^Switch bot: Atlas/).waitFor()
}

describe('the slash menu', () => {
  it('adds a skill to a message by keyboard', async () => {
    const page = await open()
    await composer(page).fill('/release')
    await option(page, 'Release notes').waitFor()
    await pick(page)
    await button(page, 'Remove Release notes').waitFor()
    expect(await composer(page).inputValue()).toBe('')

    await send(page, 'for 4.2')
    await says(page, 'for 4.2')
    const sent = [...chats(server.state).values()].at(-1)?.turns[0]
    expect(sent?.skill_activation?.skills).toMatchObject([{ name: 'release-notes' }])
    expect(await button(page, 'Remove Release notes').count()).toBe(0)
  })

  it("shows a command's answer, whose rows leave a begun message alone", async () => {
    const page = await open()
    await composer(page).fill('/he')
    await option(page, '/help').waitFor()
    await pick(page)
    await panel(page).getByRole('option', { name: '/skill list' }).waitFor()

    await composer(page).fill('Half a thought')
    await pick(page)
    await panel(page).getByRole('option', { name: 'Invoice check' }).waitFor()
    expect(await composer(page).inputValue()).toBe('Half a thought')
    await page.keyboard.press('Escape')
    await panel(page).waitFor({ state: 'detached' })
  })
})

it('pursues a goal with a direct agent, in the mode that was chosen before the first message', async () => {
  const page = await open()
  await choose(page, /^Agent:/, 'Codex')
  await choose(page, /^Permission mode:/, 'Full access')
  await send(page, '/goal')
  await button(page, 'Cancel goal input').waitFor()
  await composer(page).fill('Make the tests pass')
  await lookAtAnotherBot(page)
  await button(page, 'Cancel goal input').waitFor()
  await composer(page).press('Enter')
  await says(page, 'I am starting with those.')
  expect(agentSessions()).toMatchObject([
    { runtime_type: 'codex', bot_agent_id: agentIds.codex, runtime_metadata: { permission_mode: 'yolo' } },
  ])

  const goal = page.getByRole('group', { name: 'Goal', exact: true })
  await button(page, 'Pause goal').click()
  await goal.getByText('Goal paused').waitFor()
  await send(page, '/plan')
  await button(page, 'Exit Plan mode before creating or resuming a goal.').waitFor()
  await button(page, 'Turn plan mode off').click()
  await button(page, 'Resume goal').click()
  await goal.getByText('Goal completed').waitFor()
  await button(page, 'Clear goal').click()
  await goal.waitFor({ state: 'detached' })

  await send(page, '/status')
  await panel(page).getByText('Permissions: yolo').waitFor()
  await send(page, 'quota')
  await page.getByText(/5-hour limit reached · resets in/).waitFor()
})

it("takes an ACP agent's mode from the draft into the session, and lets the agent start over", async () => {
  const page = await open()
  await choose(page, /^Agent:/, 'Harbour reviewer')
  await button(page, 'Session mode: Review').waitFor()
  await send(page, '/permission fix')
  await panel(page).getByText('Session mode updated').waitFor()

  await send(page, 'forgotten')
  await button(page, 'Start a new Agent session').click()
  await page.getByText('Your next message starts a new Agent session.').first().waitFor()
  expect(await button(page, 'Start a new Agent session').count()).toBe(0)
  await button(page, 'Session mode: Fix').waitFor()
  expect(agentSessions()).toMatchObject([
    { runtime_type: 'acp_agent', runtime_metadata: { permission_mode: 'fix' } },
  ])
})

it('keeps the agent of a draft while another tab is in front, and with its text over a reload', async () => {
  const page = await open()
  await choose(page, /^Agent:/, 'Claude Code')
  await composer(page).fill('Not sent yet')
  const draft = page.getByRole('tab', { name: 'New Chat' })
  await draft.dblclick()
  await page.getByText('The lines of the Aurora').first().click()
  await page.locator('[data-role=assistant]').first().waitFor()
  await draft.click()
  await page.reload()
  await button(page, 'Agent: Claude Code').waitFor()
  expect(await composer(page).inputValue()).toBe('Not sent yet')
  await send(page, 'Now it is')
  await says(page, 'Now it is')
  expect(agentSessions()).toMatchObject([{ runtime_type: 'claude-code' }])
})

it("starts new chats with the bot's default agent, and says so when that is disabled", async () => {
  const page = await open()
  const settings = `${server.url}/api/tavro/bots/${botIds.atlas}/settings`
  const data = { chat_runtime: 'codex', default_bot_agent_id: agentIds.codex }
  await page.request.put(settings, { data, headers: { 'X-Team-ID': NORTHWIND } })
  await page.reload()
  await button(page, 'Agent: Codex').waitFor()

  agents(server.state).get(agentIds.codex)!.record.enabled = false
  await page.reload()
  await page.getByText('Default Agent is enabled, but the selected agent is disabled.').waitFor()
  await composer(page).fill('Hello')
  expect(await button(page, 'Send').isDisabled()).toBe(true)
  await choose(page, /^Agent:/, 'Tavro')
  await send(page, 'Hello')
  await says(page, 'Hello')
  expect(agentSessions()).toEqual([])
})

it('sends nothing before it is known who answers', async () => {
  const page = await open()
  const data = { chat_runtime: 'codex', default_bot_agent_id: agentIds.codex }
  const bot = `${server.url}/api/tavro/bots/${botIds.atlas}`
  await page.request.put(`${bot}/settings`, { data, headers: { 'X-Team-ID': NORTHWIND } })
  // With a model of its own, the bot itself could answer at once.
  const pair = JSON.stringify({ model_id: stableId('model swift'), reasoning_effort: 'low' })
  await page.evaluate(
    ([id, value]) => localStorage.setItem(`tavro:composer-pair:${id}`, value!),
    [botIds.atlas, pair],
  )
  await control('fail', { call: 'GET /api/tavro/bots/*/settings', delay: 3000, times: 10 })
  await page.reload()
  await send(page, 'Hello')
  await says(page, 'Hello')
  expect(agentSessions()).toMatchObject([{ runtime_type: 'codex' }])
})

it('says so when a first message is not sent, since its person has gone on to another bot', async () => {
  const page = await open()
  await choose(page, /^Agent:/, 'Codex')
  await control('fail', { call: 'POST /api/tavro/bots/*/sessions', delay: 'release' })
  await send(page, 'Mend the tests')
  await button(page, 'Stop generating response').waitFor()
  await button(page, /^Switch bot: Atlas/).click()
  await page.getByRole('menuitem', { name: 'Mira' }).click()
  await button(page, /^Switch bot: Mira/).click()
  await control('release')
  await page.getByRole('menuitem', { name: 'Atlas' }).click()
  await page.getByRole('alert').getByText('Message failed to send').waitFor()
  expect(await composer(page).inputValue()).toBe('Mend the tests')
})

it('gives a refused first message back, and sends the next one to the same chat', async () => {
  const page = await open()
  await choose(page, /^Agent:/, 'Codex')
  await send(page, 'refuse')
  await page.getByRole('alert').waitFor()
  expect(await composer(page).inputValue()).toBe('refuse')
  await send(page, 'Hello')
  await says(page, 'Hello')
  expect(agentSessions()).toHaveLength(1)
})

it('opens a chat with the agent that the address names, and with the one that "/new" names', async () => {
  const page = await open('?agent=Claude-Code')
  await page.getByRole('img', { name: 'Agent: Claude Code' }).waitFor()
  await expect.poll(() => new URL(page.url()).search).toBe('')
  expect(agentSessions()).toMatchObject([{ bot_agent_id: agentIds.claude }])

  await send(page, '/new codex')
  await button(page, 'Agent: Codex').waitFor()
})
