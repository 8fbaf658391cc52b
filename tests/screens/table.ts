/** Every screen of the program. The groups are typed by the program's own lists, so a new screen needs a row to compile. */
import type { Page } from 'playwright-core'
import type { PROVIDER_SCOPES } from '@/lib/provider-scopes'
import type { tabLoaders } from '@/pages/bots/detail/tab-loaders'
import type { settingsPages, standalonePages } from '@/routes/page-loaders'
import type { SidebarView } from '@/store/workspace-tabs/sidebar'
import type { TabKind } from '@/workbench'
import { commands as invitationCommands } from '../../dev/server/routes/invitations'
import { schedules } from '../../dev/server/schedules/store'
import { seededFile } from '../../dev/server/seed/media'
import { botIds } from '../../dev/server/world/bots'
import { namedChat } from '../../dev/server/world/chats'
import { NORTHWIND } from '../../dev/server/world/teams'
import type { TestServer } from '../support/browser'
import { callWorkbench, control, serveSite } from './program'

export type Role = 'owner' | 'member'

export interface Screen {
  path: string | ((server: TestServer) => string)
  /** The steps from the address to the screen. */
  open?: (page: Page, server: TestServer) => Promise<unknown>
  /** A text that appears only once the screen has its data, or an element where it has no text. */
  shows: string | { selector: string }
  /** Replaces `shows` where a member is shown something else or is sent elsewhere. */
  showsMember?: string
  /** Opens the screen in a window of its own, for these people only. `null` is not signed in. */
  people?: Partial<Record<Role, string | null>>
  /** The part of the window that is this screen. */
  within?: string
  /** Answers from 400 up that are no fault here, as "STATUS PATH". */
  refusals?: RegExp
  /** Reads that go on working while the others fail: those of the frame around the screen. */
  frame?: string[]
  /** A call that reads, though not with GET. */
  alsoReads?: string
  /**
   * For a screen where not everything has a "Retry": its text after a failure, and the button that reads again, unless it
   * does so by itself, or at the next visit.
   */
  failure?: { says: string; button?: string; isReadAtVisit?: true }
  /** Set for a screen that has no read whose failure would show. */
  readsNothing?: true
}

const WORKSPACE = ['/api/tavro/bots', '/api/tavro/bots/mira', '/api/tavro/bots/atlas']
const BOT_PAGE = ['/api/tavro/bots/atlas']

const providerLink = Buffer.from(
  JSON.stringify({
    kind: 'tavro-provider-import',
    v: 1,
    name: 'Harbour models',
    base_url: 'https://models.harbour.test/v1',
    api_key: 'key-of-the-harbour',
  }),
).toString('base64url')

const standalone: Record<keyof typeof standalonePages | 'connect' | 'notFound', Screen> = {
  connect: { path: '/connect', shows: 'Connect to Tavro', readsNothing: true },
  notFound: { path: '/not-found?path=/old/place', shows: '/old/place', readsNothing: true },
  oauthMcpCallback: {
    path: '/oauth/mcp/callback?error=access_denied',
    shows: 'Authorization failed',
    readsNothing: true,
  },
  providerConnect: {
    path: `/providers/connect#payload=${providerLink}`,
    shows: 'Harbour models',
    readsNothing: true,
  },
  inviteAccept: {
    path: ({ state }) => invitationCommands.invitations(undefined, state)[0]!.path,
    shows: 'mateo.rossi@harbour.test',
    alsoReads: 'POST /api/v1/invitations/resolve',
  },
  plans: { path: '/plans', shows: 'Current plan' },
  billingInvoice: {
    path: '/settings/billing/invoices/INV-1013',
    shows: 'Northwind Freight B.V.',
    showsMember: 'Only workspace owners or admins',
  },
  billingReturn: {
    path: '/settings/billing/return?flow=subscription&checkout=cancel',
    shows: 'Checkout was cancelled',
    readsNothing: true,
  },
  createTeam: {
    path: '/create-team?intent=new',
    shows: 'Create your team',
    showsMember: 'Quick Actions',
    readsNothing: true,
  },
  login: {
    path: '/login',
    people: { member: null },
    shows: { selector: 'input' },
    refusals: /^401 /,
    readsNothing: true,
  },
  onboarding: {
    path: '/onboarding',
    people: { owner: 'marta' },
    shows: 'Welcome to Tavro',
    readsNothing: true,
  },
  noTeam: {
    path: '/no-team',
    people: { member: 'nora' },
    shows: 'Team not available yet',
    readsNothing: true,
  },
  teamProvisioning: {
    path: '/team-provisioning',
    people: { owner: 'priya', member: 'idris' },
    shows: 'Setting up your team',
    readsNothing: true,
  },
}

const settings: Record<Exclude<keyof typeof settingsPages, 'shell' | 'providers'>, Screen> = {
  bots: { path: '/settings/bots', shows: 'Pico' },
  botNew: { path: '/settings/bots/new', shows: 'Default chat model' },
  botCreateProgress: {
    path: '/settings/bots/new',
    // The creation has to fail, since a successful one leaves the page by itself.
    async open(page, server) {
      const refusal = { status: 409, body: { code: 'workspace.resource_quota_exceeded' } }
      await control(server, 'fail', { call: 'POST /api/tavro/bots', ...refusal })
      await page.getByPlaceholder('Give your bot a name').fill('Hana')
      await page.getByText('Name is available').waitFor()
      await page.getByRole('button', { name: 'New Bot', exact: true }).click()
    },
    shows: 'Back to form',
    people: { owner: 'elena', member: 'tomas' },
    refusals: /^409 /,
    readsNothing: true,
  },
  botDetail: { path: '/settings/bots/mira', shows: 'Running' },
  runtimes: { path: '/settings/runtimes', shows: 'No computers connected' },
  zindra: { path: '/settings/zindra', shows: 'Meeting prep' },
  zindraCategory: { path: '/settings/zindra/category/work', shows: 'Room finder' },
  zindraAppDetail: { path: '/settings/zindra/tavro/sheets', shows: 'Write formulas' },
  people: {
    path: '/settings/people',
    shows: 'Amara Okafor',
    failure: { says: 'Failed to load people', isReadAtVisit: true },
  },
  usage: {
    path: '/settings/usage',
    shows: '8 / 16 cores',
    failure: { says: 'Failed to load billing data', isReadAtVisit: true },
  },
  billing: {
    path: '/settings/billing',
    shows: '$43.21',
    failure: { says: 'Failed to load billing data', isReadAtVisit: true },
  },
  profile: { path: '/settings/profile', shows: 'Link another account' },
  appearance: { path: '/settings/appearance', shows: 'Color Scheme', readsNothing: true },
  keyboard: { path: '/settings/keyboard', shows: 'Toggle sidebar', readsNothing: true },
  about: { path: '/settings/about', shows: 'A desk for you and your bots', readsNothing: true },
}

const providerTabs: Record<(typeof PROVIDER_SCOPES)[number]['tab'], Screen['shows']> = {
  models: 'api.openai.com/v1',
  voice: 'Deepgram Transcription',
  video: 'Volcengine',
  'web-search': 'Tavro Fetch',
}

const botTabs: Record<keyof typeof tabLoaders, Screen['shows']> = {
  overview: 'Running',
  general: 'Deep · Medium',
  channels: 'Add Platform',
  mcp: 'Berth database',
  agents: 'Harbour reviewer',
  apps: 'Room finder',
  memory: 'Preference',
  container: 'Snapshots & restore',
  'remote-runtime': 'Default location',
  access: '#port-ops',
  advanced: 'Require approval for tool calls',
}

const columnViews: Record<SidebarView, { button: string } & Omit<Screen, 'path'>> = {
  files: { button: 'Files', shows: 'brand', failure: { says: 'Something went wrong' } },
  schedule: { button: 'Schedule', shows: 'Morning briefing' },
  zindra: { button: 'Zindra', shows: 'Meeting prep' },
  sessions: {
    button: 'Chat',
    shows: 'Night shift Wismar',
    failure: { says: 'Failed to load conversations' },
  },
}

const panes: Record<TabKind, Omit<Screen, 'path'>> = {
  chat: {
    open: (page, { state }) =>
      callWorkbench(page, 'openSessionChat', {
        sessionId: namedChat(state, 'The lines of the Aurora').record.id,
      }),
    shows: "She's at North 3 now.",
  },
  file: { open: (page) => callWorkbench(page, 'openFile', '/data/harbour/package.json'), shows: '4.2.0' },
  preview: {
    open: (page) => callWorkbench(page, 'openPreview', '/data/harbour/README.md'),
    shows: 'Plans berths',
  },
  asset: {
    open(page) {
      const name = 'occupancy.csv'
      const contentHash = seededFile({ type: 'file', name }).content_hash
      return callWorkbench(page, 'openAsset', { key: name, name, botId: botIds.atlas, contentHash })
    },
    shows: 'week,occupied,berths',
  },
  schedule: {
    open(page, { state }) {
      const nightly = [...schedules(state).values()].find(({ details }) => details.name === 'Nightly tests')
      return callWorkbench(page, 'openSchedule', nightly!.id)
    },
    shows: 'Monday to Friday',
  },
  terminal: {
    open: (page) => callWorkbench(page, 'openTerminal'),
    shows: 'atlas ~',
    alsoReads: 'SOCKET */terminal/ws',
    failure: { says: 'Reconnect', button: 'Reconnect' },
  },
  browser: {
    open: async (page) => callWorkbench(page, 'openBrowserAt', await serveSite(page)),
    shows: { selector: 'iframe' },
    alsoReads: 'POST */browser/sessions',
    failure: { says: 'Something went wrong', button: 'Refresh' },
  },
  display: {
    // The desktop is switched off, since a live one starts a browser of its own. `remote.test.ts` works in one.
    async open(page, { url }) {
      await page.request.put(`${url}/api/tavro/bots/${botIds.atlas}/settings`, {
        headers: { 'X-Team-ID': NORTHWIND },
        data: { display_enabled: false },
        failOnStatusCode: true,
      })
      await callWorkbench(page, 'openDisplay')
    },
    shows: 'Workspace desktop is not enabled',
    failure: { says: 'Reconnect', button: 'Reconnect' },
  },
}

const group = <Row>(title: string, rows: Record<string, Row>, toScreen: (row: Row, key: string) => Screen) =>
  Object.entries(rows).map(([key, row]) => ({ name: `${title} ${key}`, ...toScreen(row, key) }))

export const settingsScreens = [
  ...group('settings', settings, (screen) => screen),
  ...group('providers', providerTabs, (shows, tab) => ({ path: `/settings/providers?tab=${tab}`, shows })),
  ...group('bot tab', botTabs, (shows, tab) => ({
    path: `/settings/bots/atlas?tab=${tab}`,
    shows,
    frame: BOT_PAGE,
  })),
]

export const otherScreens: (Screen & { name: string })[] = [
  ...group('page', standalone, (screen) => screen),
  { name: 'page home', path: '/', shows: { selector: 'textarea' } },
  ...group('column', columnViews, ({ button: name, ...view }) => ({
    path: '/bot/mira',
    open: (page) =>
      page.getByRole('complementary').getByRole('button', { name, exact: true }).first().click(),
    within: 'aside',
    frame: WORKSPACE,
    ...view,
  })),
  ...group('pane', panes, (pane) => ({
    path: '/bot/atlas',
    within: '[data-workbench-active-panel]',
    frame: [...WORKSPACE, '/api/tavro/bots/*/sessions'],
    ...pane,
  })),
]
