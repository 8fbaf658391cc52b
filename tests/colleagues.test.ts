/** Two people change the same record: what a colleague has changed since a form was opened stays. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { announceChange, schedulesOf } from '../dev/server/schedules/store'
import { agentIds, agents } from '../dev/server/world/agents'
import { allBooks } from '../dev/server/world/billing'
import { botIds, bots } from '../dev/server/world/bots'
import { accessOf } from '../dev/server/world/channels/access'
import { channelsOf } from '../dev/server/world/channels/configs'
import { mcpServersOf } from '../dev/server/world/mcp'
import { catalogOf } from '../dev/server/world/models'
import { webProvidersOf } from '../dev/server/world/providers/web'
import { NORTHWIND } from '../dev/server/world/teams'
import { setToolApproval, toolApprovalOf } from '../dev/server/world/tool-approval'
import { sizingOf } from '../dev/server/world/workspace-sizes'
import {
  defaultToolApprovalConfig,
  withMode,
} from '@/pages/bots/components/settings/advanced/tool-approval-config'
import { button } from './support/locators'
import { openWorkspace, server } from './support/world'

const GIB = 1024 ** 3
/**
 * These helpers are functions, not constants: each call goes through server.state again, so a case
 * changes and checks the record the server holds at that moment, not one picked up when the module
 * was loaded.
 */
const atlas = () => bots(server.state).get(botIds.atlas)!
const mira = () => bots(server.state).get(botIds.mira)!
/**
 * The first name with this prefix wins, so the catalog's order matters: 'OpenAI T' can only mean
 * the transcription provider, while plain 'OpenAI' fits both and needs the model provider to be
 * listed first.
 */
const provider = (name: string) =>
  catalogOf(server.state, NORTHWIND).providers.find((each) => each.name.startsWith(name))!
const model = (id: string) =>
  catalogOf(server.state, NORTHWIND).models.find(({ model_id }) => model_id === id)!
const brave = () =>
  webProvidersOf(server.state, NORTHWIND).search.find(({ provider }) => provider === 'brave')!
const agent = (id: string) => agents(server.state).get(id)!.record
const berths = () => mcpServersOf(server.state, atlas())[0]!
const slack = () => channelsOf(server.state, atlas()).find(({ channel_type }) => channel_type === 'slack')!
const buyer = () => allBooks(server.state).get(NORTHWIND)!.profile!
const threads = () =>
  accessOf(server.state, atlas()).rules.find(
    ({ source_scope }) => source_scope?.conversation_type === 'thread',
  )!
const schedule = () => schedulesOf(server.state, mira())[0]!
/**
 * Without exact, Playwright matches labels by substring and ignores case, so a short label such as
 * 'Name' could fit several fields, and filling would throw.
 */
const field = (page: Page, name: string) => page.getByLabel(name, { exact: true })
/**
 * Boxes that are disabled drop out of the match, as click() and waitFor() want exactly one
 * element.
 */
const runRight = (page: Page) => page.getByRole('checkbox', { name: 'Run commands', disabled: false })

/**
 * The group is looked up by the name the store holds at the time of the call, so this has to run
 * before a test renames the schedule.
 */
async function openSchedule(page: Page) {
  await button(page, 'Schedule').click()
  await page
    .getByRole('group', { name: schedule().details.name })
    .getByRole('button', { name: 'Actions' })
    .click()
  await page.getByRole('menuitem', { name: 'Edit Task' }).click()
}

/**
 * Writes straight into the server's state, then announces it. The announcement sets this apart
 * from the plain assignments in the table below: here the open form is expected to follow.
 */
function changeCommand() {
  schedule().details.command = 'Theirs'
  announceChange(server.state, schedule())
}

/**
 * One row of the table. The test below it runs open, colleague and edit in this order and then
 * compares stored with expected, so the form still holds the old record when the colleague's
 * change lands.
 */
interface Case {
  form: string
  path: string
  /** Opens the form, and returns once it shows the record. */
  open: (page: Page) => Promise<unknown>
  /** A colleague's change, of which this page hears nothing. */
  colleague: () => unknown
  /**
   * Changes something the colleague left alone and saves it, by a button, a key or the control
   * itself, depending on the form.
   */
  edit: (page: Page) => Promise<unknown>
  /**
   * Polled until it fits, so it must read the live state at each call.
   */
  stored: () => unknown
  /**
   * Compared with toMatchObject: keys left out here go unchecked at every depth, but an array must
   * agree in length and order.
   */
  expected: object
}

const cases: Case[] = [
  {
    form: 'switch of a voice provider',
    path: '/settings/providers?tab=voice',
    open: (page) => button(page, /^OpenAI Transcription/).click(),
    // The whole config is replaced while the page still holds the former key. A switch that sent
    // the full provider back would restore that key.
    colleague: () =>
      (provider('OpenAI T').config = { api_key: 'their-new-key', base_url: 'https://new.test' }),
    edit: (page) => page.getByRole('switch', { name: 'Enable', exact: true }).click(),
    stored: () => provider('OpenAI T'),
    expected: { enable: false, config: { api_key: 'their-new-key', base_url: 'https://new.test' } },
  },
  {
    form: 'voice provider',
    path: '/settings/providers?tab=voice',
    open: (page) => button(page, /^OpenAI Transcription/).click(),
    // The reverse of the case above: now the switch changes behind the form's back, and saving the
    // key must not turn the provider on again.
    colleague: () => (provider('OpenAI T').enable = false),
    async edit(page) {
      await field(page, 'API Key').fill('my-new-key')
      await button(page, 'Save Changes').click()
    },
    stored: () => provider('OpenAI T'),
    expected: { enable: false, config: { api_key: 'my-new-key', base_url: 'https://api.openai.com/v1' } },
  },
  {
    form: 'voice model',
    path: '/settings/providers?tab=voice',
    async open(page) {
      await button(page, /^Microsoft Edge/).click()
      await button(page, /^Read Aloud/).click()
    },
    // Object.assign swaps the config as a whole, so the stored one is just { speed: 2 } until the
    // form adds its voice. The result needs both keys, which a form that writes its own full
    // config would not give.
    colleague: () => Object.assign(model('edge-read-aloud'), { config: { speed: 2 } }),
    async edit(page) {
      await field(page, 'Voice').click()
      await page.getByRole('option', { name: 'high' }).click()
      // A provider's page can have a 'Save Changes' of its own, as in the case above, so only the
      // dialog is searched.
      await button(page.getByRole('dialog'), 'Save Changes').click()
    },
    stored: () => model('edge-read-aloud').config,
    expected: { voice: 'high', speed: 2 },
  },
  {
    form: 'search provider',
    path: '/settings/providers?tab=web-search',
    open: (page) => button(page, /^Brave/).click(),
    colleague: () => (brave().config = { api_key: 'their-new-key' }),
    async edit(page) {
      await field(page, 'Name').fill('Brave Search')
      await button(page, 'Save Changes').click()
    },
    stored: brave,
    expected: { name: 'Brave Search', config: { api_key: 'their-new-key' } },
  },
  {
    form: 'model provider',
    path: '/settings/providers',
    // 'OpenAI' begins more than one provider's name, so the pattern asks for the address on the
    // button as well.
    open: (page) => button(page, /^OpenAI.*api\.openai/).click(),
    // Both changes fall into the same config object, so keeping the provider's other fields is not
    // enough: the key has to be merged into the config.
    colleague: () => (provider('OpenAI').config!.base_url = 'https://proxy.test'),
    async edit(page) {
      await field(page, 'API Key').fill('my-new-key')
      await button(page, 'Save Changes').click()
    },
    stored: () => provider('OpenAI').config,
    expected: { api_key: 'my-new-key', base_url: 'https://proxy.test' },
  },
  {
    form: 'model',
    path: '/settings/providers',
    async open(page) {
      await button(page, /^OpenAI.*api\.openai/).click()
      await button(page.getByRole('group', { name: 'GPT-4.1' }), 'Edit').click()
    },
    // The colleague's change sits one level deeper than the edited name, so a save that carries
    // the form's old config along would undo it.
    colleague: () => (model('gpt-4.1').config!.context_window = 5000),
    async edit(page) {
      await page.getByLabel(/^Display Name/).fill('Ours')
      await button(page, 'Confirm').click()
    },
    stored: () => model('gpt-4.1'),
    expected: { name: 'Ours', config: { context_window: 5000 } },
  },
  {
    form: 'direct agent',
    path: '/settings/bots/atlas?tab=agents',
    open: (page) => button(page, 'Edit: Codex').click(),
    colleague: () =>
      Object.assign(agent(agentIds.codex).metadata, { permission_mode: 'ask', base_url: 'https://a.test' }),
    async edit(page) {
      await field(page, 'Default model').fill('o4')
      await page.keyboard.press('Enter')
    },
    stored: () => agent(agentIds.codex).metadata,
    expected: { model: 'o4', permission_mode: 'ask', base_url: 'https://a.test' },
  },
  {
    form: 'ACP agent',
    path: '/settings/bots/atlas?tab=agents',
    open: (page) => button(page, 'Edit: Harbour reviewer').click(),
    // Command and arguments are neighbours inside metadata.managed, so the merge has to reach that
    // nested object.
    colleague: () => (agent(agentIds.reviewer).metadata.managed!.arguments = '--theirs'),
    async edit(page) {
      await field(page, 'Command').fill('mine')
      // No button follows: leaving the field is what saves here.
      await page.keyboard.press('Tab')
    },
    stored: () => agent(agentIds.reviewer).metadata.managed,
    expected: { command: 'mine', arguments: '--theirs' },
  },
  {
    form: 'MCP server',
    path: '/settings/bots/atlas?tab=mcp',
    open: (page) => button(page, /^Berth database/).click(),
    colleague: () => Object.assign(berths().input, { is_active: false, env: { BERTH_PASSWORD: 'theirs' } }),
    async edit(page) {
      await page.getByPlaceholder(/working directory/).fill('/mine')
      await page.keyboard.press('Enter')
    },
    stored: () => berths().input,
    expected: { is_active: false, cwd: '/mine', env: { BERTH_PASSWORD: 'theirs' } },
  },
  {
    form: 'switch of an MCP server',
    path: '/settings/bots/atlas?tab=mcp',
    open: (page) => button(page, /^Berth database/).click(),
    // The form was opened with the former command. Flipping the switch must leave the new command
    // in place, and the password, which neither side touched, must survive too.
    colleague: () => Object.assign(berths().input, { command: 'theirs', args: [] }),
    edit: (page) => page.getByRole('switch', { name: 'Enabled' }).click(),
    stored: () => berths().input,
    expected: { is_active: false, command: 'theirs', env: { BERTH_PASSWORD: 'made-up-password' } },
  },
  {
    form: 'platform',
    path: '/settings/bots/atlas?tab=channels',
    open: (page) => button(page, /^Slack/).click(),
    // The colleague replaces both tokens. Only the bot token is typed into the form, so 'old'
    // gives way to 'mine' while the app token stays 'theirs'.
    colleague: () =>
      Object.assign(slack(), { disabled: true, credentials: { botToken: 'old', appToken: 'theirs' } }),
    async edit(page) {
      await field(page, 'Bot Token').fill('mine')
      await button(page, 'Save Settings').click()
    },
    stored: slack,
    expected: { disabled: true, credentials: { botToken: 'mine', appToken: 'theirs' } },
  },
  {
    form: 'resource limits',
    path: '/settings/bots/mira?tab=container',
    open: (page) =>
      button(page.locator('[data-settings-row]', { hasText: 'Resource Limits' }), 'Edit').click(),
    colleague: () => (sizingOf(server.state, mira()).desired.memory_bytes = 8 * GIB),
    async edit(page) {
      // The form counts in cores and the record in thousandths: 3 is stored as 3000.
      await field(page, 'CPU cores').fill('3')
      await page.keyboard.press('Enter')
    },
    stored: () => sizingOf(server.state, mira()).desired,
    expected: { cpu_millicores: 3000, memory_bytes: 8 * GIB },
  },
  {
    form: 'tool approval',
    path: '/settings/bots/mira?tab=tool-approval',
    open: (page) => page.getByRole('switch', { name: 'Tool approval' }).waitFor(),
    // Starts from the default config and denies only exec. One click on the switch must then yield
    // enabled: true without resetting exec.
    colleague: () =>
      setToolApproval(server.state, mira(), 'native', withMode(defaultToolApprovalConfig(), 'exec', 'deny')),
    edit: (page) => page.getByRole('switch', { name: 'Tool approval' }).click(),
    // There may be no stored config yet; the poll then sees undefined and tries again.
    stored: () => toolApprovalOf(server.state, mira(), 'native')?.tool_approval_config,
    expected: { enabled: true, exec: { mode: 'deny' } },
  },
  {
    form: 'rights of the members',
    path: '/settings/bots/mira?tab=access',
    async open(page) {
      await page.getByRole('tab', { name: 'Team Members' }).click()
      await runRight(page).waitFor()
    },
    // The grant shrinks to ['chat'] while the page still shows the former rights. Ticking one box
    // must add that right to the current list; sending the page's own list would give back what
    // the colleague took away.
    colleague: () => (mira().grants[0]!.permissions = ['chat']),
    edit: (page) => runRight(page).click(),
    stored: () => mira().grants[0],
    expected: { permissions: ['chat', 'workspace_exec'] },
  },
  {
    form: 'access rule',
    path: '/settings/bots/atlas?tab=access',
    async open(page) {
      await button(page, /^Advanced rules/).click()
      await button(page.getByRole('dialog'), 'Edit').click()
    },
    // Only the id changes, not the type, so threads() still finds this rule afterwards.
    colleague: () => (threads().source_scope!.conversation_id = 'theirs'),
    async edit(page) {
      await field(page, 'Description').fill('Mine')
      await button(page, 'Save and Enable').click()
    },
    stored: threads,
    expected: {
      description: 'Mine',
      source_scope: { conversation_type: 'thread', conversation_id: 'theirs' },
    },
  },
  {
    form: 'billing information',
    path: '/settings/billing',
    open: (page) => button(page, 'Edit').click(),
    colleague: () => Object.assign(buyer(), { tax_id: 'theirs' }),
    async edit(page) {
      await field(page, 'Billing email').fill('mine@northwind.test')
      await page.keyboard.press('Enter')
    },
    stored: buyer,
    expected: { billing_email: 'mine@northwind.test', tax_id: 'theirs' },
  },
  {
    form: 'schedule',
    path: '/bot/mira',
    open: openSchedule,
    colleague: changeCommand,
    async edit(page) {
      // Waits until the announced command is in the form, so the save that follows starts from a
      // form that has already taken it in.
      await expect.poll(() => field(page, 'Command').inputValue()).toBe('Theirs')
      await page.getByLabel('Task Name').fill('Mine')
      await button(page, 'Confirm').click()
    },
    stored: () => schedule().details,
    expected: { name: 'Mine', command: 'Theirs' },
  },
  {
    form: 'schedule, after a gap in the line',
    path: '/bot/mira',
    open: openSchedule,
    // The same form as above, but the change is not announced: the form cannot know of it, and its
    // save must still leave the schedule disabled.
    colleague: () => (schedule().details.enabled = false),
    async edit(page) {
      await page.getByLabel('Task Name').fill('Mine, too')
      await button(page, 'Confirm').click()
    },
    stored: () => schedule().details,
    expected: { name: 'Mine, too', enabled: false },
  },
]

it.each(cases)('keeps what a colleague has changed: $form', async (each) => {
  const page = await openWorkspace({ path: each.path })
  await each.open(page)
  // Reads that are under way would bring the colleague's change into the form.
  await page.waitForTimeout(500)
  each.colleague()
  await each.edit(page)
  // The edit returns once the click or key press is done, not once the server has stored it, hence
  // the poll.
  await expect.poll(each.stored).toMatchObject(each.expected)
})

// Forces the awkward order: the form's read is answered with the old record, but that answer
// arrives after the announced change. The late answer must not win.
it('shows what a colleague changes in a schedule while its form is still being read', async () => {
  const page = await openWorkspace({ path: '/bot/mira' })
  let answer = () => {}
  // A promise's executor runs at once, so answer is already the real resolver when the route below
  // starts to wait for isHeard.
  const isHeard = new Promise<void>((resolve) => (answer = resolve))
  const isRead = new Promise<void>((resolve) =>
    page.route(
      '**/schedule/*',
      async (route) => {
        // The server is asked before the test goes on, so the response held back here carries the
        // command from before the change. Only the first read is held; later ones pass untouched.
        const response = await route.fetch()
        resolve()
        await isHeard
        await route.fulfill({ response })
      },
      { times: 1 },
    ),
  )
  await openSchedule(page)
  await isRead
  // Listening starts before the change, or the list's response could slip by unseen. The pattern
  // has no last segment, so it fits the list and not the single schedule held above.
  const isListed = page.waitForResponse('**/schedule')
  changeCommand()
  await isListed
  answer()
  await expect.poll(() => field(page, 'Command').inputValue()).toBe('Theirs')
})
