/** Every screen and the main dialogs, as stops on a tour through one page that is never loaded again. */
import type { Page } from 'playwright-core'
import { callWorkbench, closeAllTabs, navigate } from '../../tests/screens/program'
import { otherScreens, type Screen, settingsScreens } from '../../tests/screens/table'
import { server } from './stage'

export interface Stop {
  name: string
  visit: (page: Page) => Promise<unknown>
}

export const HOME = '/bot/atlas'

/** The part of the page in front: the workspace stays in the page below the settings. */
const front = (page: Page) => (page.url().includes('/settings/') ? '#app > * > :not([inert])' : 'body')

const shown = (page: Page, shows: Screen['shows'], within: string) =>
  page
    .locator(within)
    .locator(typeof shows === 'string' ? page.getByText(shows) : shows.selector)
    .filter({ visible: true })
    .first()

/** Closes the settings and every tab. */
export async function goHome(page: Page) {
  await navigate(page, HOME)
  await callWorkbench(page, 'openDraftChat')
  await closeAllTabs(page)
}

const screenStop = ({ name, path, open, shows, within }: Screen & { name: string }): Stop => ({
  name,
  async visit(page) {
    await navigate(page, typeof path === 'string' ? path : path(server))
    await open?.(page, server)
    await shown(page, shows, within ?? front(page)).waitFor()
  },
})

/** Each row: an address, and the button there that opens a dialog or a menu. */
const OVERLAYS: [path: string, button: string | RegExp][] = [
  [HOME, /^Switch bot/],
  [HOME, 'Search conversations'],
  [HOME, 'New folder'],
  [HOME, /^Open account/],
  [HOME, 'New panel'],
  [HOME, 'Add files or switch Agent'],
  [HOME, 'Deep · Medium'],
  [HOME, /^Computers:/],
  [HOME, 'See what Tavro can do'],
  ['/settings/people', 'Invite member'],
  ['/settings/people', 'Delete team'],
  ['/settings/billing', 'View grants'],
  ['/settings/billing', 'Top up'],
  ['/settings/providers?tab=models', 'Add'],
  ['/settings/profile', 'Log Out'],
  ['/settings/zindra/tavro/sheets', 'Install to Bot'],
  ['/settings/bots/atlas?tab=overview', 'Edit Avatar'],
  ['/settings/bots/atlas?tab=overview', 'Adjust resources'],
  ['/settings/bots/atlas?tab=mcp', 'Import'],
  ['/settings/bots/atlas?tab=agents', 'Add External Agent'],
  ['/settings/bots/atlas?tab=memory', 'New Memory'],
  ['/settings/bots/atlas?tab=channels', 'Add Platform'],
]

const overlayStop = ([path, name]: (typeof OVERLAYS)[number]): Stop => ({
  name: `dialog ${name}`,
  async visit(page) {
    const overlay = page.locator('[role=dialog], [role=alertdialog], [role=menu], [role=listbox]')
    await navigate(page, path)
    await page.locator(front(page)).getByRole('button', { name, exact: true }).first().click()
    await overlay.first().waitFor()
    await page.keyboard.press('Escape')
    await overlay.first().waitFor({ state: 'hidden' })
  },
})

const CHATS = [
  ['/bot/mira', 'Night shift Wismar'],
  ['/bot/atlas', 'Move the harbour API, address by address'],
  ['/bot/pico', 'Import the customer list'],
] as const

const switchingChats: Stop = {
  name: 'switching bots and chats',
  async visit(page) {
    for (const [path, title] of CHATS) {
      await navigate(page, path)
      await page.locator('[data-slot=sidebar-session-row]', { hasText: title }).first().click()
      await shown(page, { selector: '[data-chat-turn]' }, 'main').waitFor()
    }
  },
}

/** Leaves out the screens that open only without a team or without a sign-in. */
const isOnTour = ({ people }: Screen) => !people || people.owner === 'elena'

export const stops: Stop[] = [
  ...[...settingsScreens, ...otherScreens].filter(isOnTour).map(screenStop),
  { name: 'closing all tabs', visit: goHome },
  ...OVERLAYS.map(overlayStop),
  switchingChats,
]

export const stayingHome: Stop[] = stops.map(({ name }) => ({ name, visit: goHome }))
