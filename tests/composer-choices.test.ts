/** The choices around the composer, and that messages are sent with exactly these. */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { stableId } from '../dev/server/seed/sections'
import { agentIds } from '../dev/server/world/agents'
import { botIds } from '../dev/server/world/bots'
import { computers } from '../dev/server/world/computers'
import { NORTHWIND } from '../dev/server/world/teams'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

const entry = (page: Page, name: string | RegExp) => page.getByRole('menuitem', { name })
const choice = (page: Page, name: string | RegExp) => page.getByRole('menuitemradio', { name })
const hasFocus = (page: Page, name: string | RegExp) =>
  button(page, name).and(page.locator(':focus')).waitFor()

/** Opens a window on Atlas, and collects the requests for runs that it sends. */
async function openAtlas() {
  await control('pace', { factor: 0 })
  const page = await openWorkspace({ path: '/api/ping' })
  const requests: Record<string, unknown>[] = []
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => {
      const frame = JSON.parse(String(payload))
      if (frame.type.endsWith('message')) requests.push(frame)
    }),
  )
  await page.goto(`${server.url}/bot/atlas`)
  await button(page, 'New Chat').first().click()
  await page.locator('[data-welcome-heading]').waitFor()

  async function send(text: string) {
    await page.getByRole('textbox', { name: 'Ask anything' }).fill(text)
    await page.keyboard.press('Enter')
    const reply = page.locator('[data-role=assistant]', { hasText: text })
    await reply.locator('[data-slot=message-actions]:not([inert])').waitFor()
    return requests.at(-1)
  }
  return { page, requests, send }
}

async function openAgentSession(page: Page, data: object) {
  const answer = await page.request.post(`${server.url}/api/tavro/bots/${botIds.atlas}/sessions`, {
    data,
    headers: { 'x-team-id': NORTHWIND },
  })
  await page.goto(`${server.url}/bot/atlas?session=${(await answer.json()).id}`)
}

async function pickModel(page: Page, shown: string, wanted: string) {
  await button(page, shown).click()
  await entry(page, /^Model/).click()
  // A submenu stays open for a pointer that travels towards it, not for one that jumps.
  await page.getByRole('option', { name: wanted, exact: true }).click({ steps: 10 })
  await page.keyboard.press('Escape')
}

it('sends with the model that the keyboard chose, keeps it, and retries with another', async () => {
  await control('models', { count: 300 })
  const { page, requests, send } = await openAtlas()
  await button(page, 'Deep · Medium').press('Enter')
  await entry(page, /^Model/).press('ArrowRight')
  await page.getByRole('combobox', { name: 'Search models' }).and(page.locator(':focus')).waitFor()
  await page.keyboard.type('O4-')
  for (const key of ['ArrowLeft', 'ArrowDown', 'Enter', 'Escape']) await page.keyboard.press(key)
  await hasFocus(page, 'o4-mini · Low')
  expect(await send('one')).toMatchObject({ model_id: stableId('model o4-mini'), reasoning_effort: 'low' })

  await page.reload()
  await pickModel(page, 'o4-mini · Low', 'Swift')
  await button(page, 'Try again').click()
  await expect
    .poll(() => requests.at(-1))
    .toMatchObject({ type: 'retry_message', model_id: stableId('model swift') })

  await button(page, /^Session info, context 16% used/).press('Enter')
  await button(page, 'Context Inspector').press('Enter')
  await page.getByRole('dialog', { name: 'Context Inspector' }).getByText('1 turn').waitFor()
  await page.keyboard.press('Escape')
  await hasFocus(page, /^Session info/)
})

it('shows the models after "/model", also as the first thing on a page', async () => {
  const { page } = await openAtlas()
  await page.getByRole('textbox', { name: 'Ask anything' }).fill('/model')
  await page.locator('.send-button:enabled').waitFor()
  await page.keyboard.press('Enter')
  await entry(page, /^Model/)
    .and(page.locator(':focus'))
    .waitFor()
})

it('takes back a key that was not used, and works on a computer once it is allowed', async () => {
  const { page, send } = await openAtlas()
  const addComputer = async () => {
    await button(page, /^Computers/).click()
    await entry(page, 'Add your computer').click()
    return /--key (\S+)/.exec(await page.getByText('enroll').innerText())?.[1]
  }
  await addComputer()
  await button(page, 'Cancel').click()
  await hasFocus(page, /^Computers/)
  await expect.poll(() => computers(server.state).size).toBe(0)

  const headers = { authorization: `Bearer ${await addComputer()}` }
  const line = new WebSocket(`${server.url.replace('http', 'ws')}/api/tavro/runtimes/connect`, { headers })
  onTestFinished(() => line.terminate())
  line.once('open', () => line.send(JSON.stringify({ hostname: 'studio' })))
  await page
    .getByRole('dialog', { name: 'studio' })
    .getByRole('switch', { name: 'Atlas', checked: false })
    .click()
  await button(page, 'Done').click()
  await button(page, /^Computers/).click()
  await choice(page, 'studio').click()
  expect((await send('one'))?.workspace_target_id).toMatch(/^[\da-f-]{36}$/)

  await page.reload()
  await button(page, /^Computers/)
    .getByText('studio')
    .waitFor()

  await button(page, 'New Chat').first().click()
  await button(page, /^Folder:/).click()
  await choice(page, /^Harbour/).click()
  expect(await button(page, /^Computers/).isDisabled()).toBe(true)
  const inFolder = await send('two')
  expect([inFolder?.workdir_id, inFolder?.workspace_target_id]).toEqual([
    stableId('atlas /data/harbour'),
    undefined,
  ])
})

it('lets files and an agent be chosen before the settings of the bot are there', async () => {
  await control('fail', { call: 'GET /api/tavro/bots/*/settings', delay: 'release', times: 10 })
  const page = await openWorkspace({ path: '/bot/atlas' })
  await button(page, 'Add files or switch Agent').click()
  await entry(page, 'Upload Files or Images').waitFor()
  await page.keyboard.press('Escape')
  expect(await button(page, 'Agent: Tavro').isEnabled()).toBe(true)
})

it('says that the chosen computer is gone, also while the list of computers is read again', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  let targets: object[] | undefined = [{ target_id: 'x', kind: 'remote', name: 'studio', status: 'online' }]
  await page.route('**/workspace-targets*', (route) => targets && route.fulfill({ json: { targets } }))
  await button(page, /^Computers/).click()
  await choice(page, 'studio').click()
  // The last time the server doesn't answer.
  for (targets of [[], undefined]) {
    await button(page, /^Computers/).click()
    await choice(page, /Unavailable computer/).waitFor()
    await page.keyboard.press('Escape')
  }
})

it("offers an external agent's own models, and the branches of its folder", async () => {
  const { page } = await openAtlas()
  await openAgentSession(page, {
    runtime_type: 'codex',
    bot_agent_id: agentIds.codex,
    workdir_id: stableId('atlas /data/harbour'),
  })
  const saved = page.waitForResponse((answer) => answer.request().method() === 'PATCH')
  await pickModel(page, 'Coder · Medium', 'Coder mini')
  await saved
  await page.reload()
  await button(page, 'Coder mini').waitFor()

  await button(page, 'Folder: Harbour').click()
  await choice(page, 'release-4.2').click()
  await button(page, 'Folder: Harbour').click()
  await page.getByRole('menuitemradio', { name: 'release-4.2', checked: true }).waitFor()

  await openAgentSession(page, { runtime_type: 'acp_agent', bot_agent_id: agentIds.reviewer })
  await button(page, 'Pilot 2 · Low').waitFor()
  await pickModel(page, 'Pilot 2 · Low', 'Pilot 2 Deep')
  await hasFocus(page, 'Pilot 2 Deep · High')
})

it.each([
  ['Claude Code', 'Balanced · High', 'Quick', 'Quick'],
  ['Harbour reviewer', 'Pilot 2 · Low', 'Pilot 2 Deep', 'Pilot 2 Deep · High'],
])(
  'keeps the model of a new chat with %s over a change of folder and a reload',
  async (agent, first, model, shown) => {
    const { page, send } = await openAtlas()
    await button(page, 'Agent: Tavro').click()
    await choice(page, agent).click()
    await pickModel(page, first, model)
    await button(page, 'Folder: No project').click()
    await choice(page, /^Harbour/).click()
    await button(page, shown).waitFor()
    await page.getByRole('textbox', { name: 'Ask anything' }).fill('Half a text')
    await page.reload()
    await button(page, shown).waitFor()
    expect(await send('Hello')).toMatchObject({ model_id: model.toLowerCase().replaceAll(' ', '-') })
  },
)
