/** Creating a team, losing the last one, and the sign-in after a session has ended. */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { people } from '../dev/server/world/accounts'
import { NORTHWIND } from '../dev/server/world/teams'
import { button, composer } from './support/locators'
import { control, openWorkspace, server } from './support/world'

/**
 * Compares the whole address, so a page that ends up at the right path with a query string behind
 * it does not match, and the wait runs into its timeout.
 */
const pathIs = (page: Page, path: string) => page.waitForURL(server.url + path)

/**
 * Names no path: the window of this user gets to the form by itself. The wait for the field is
 * what tells that it did, and callers can fill it in at once.
 */
async function openCreation() {
  const page = await openWorkspace({ email: 'kenji@northwind.test' })
  await page.getByLabel('Team Name').waitFor()
  return page
}

/**
 * The fill leaves the focus in the field, so Enter goes to the form. Returns before the server has
 * answered; callers wait for the next path or for a message.
 */
async function nameTeam(page: Page, name: string) {
  await page.getByLabel('Team Name').fill(name)
  await page.keyboard.press('Enter')
}

it('leads from the last team to a page that tells what the person can do', async () => {
  await control('team', { freePlan: true })
  // The member has to go first: once the owner has deleted the team, there is nothing left to
  // leave.
  const member = await openWorkspace({ email: 'tomas@northwind.test', path: '/settings/people' })
  await button(member, 'Leave team').click()
  // The button in the dialog has the same words as the one on the page, so the search is narrowed
  // to the dialog.
  await button(member.getByRole('dialog'), 'Leave team').click()
  await pathIs(member, '/no-team')

  const owner = await openWorkspace({ path: '/settings/people' })
  await button(owner, 'Delete team').click()
  await owner.getByRole('dialog').getByRole('textbox').fill('Northwind')
  await owner.keyboard.press('Enter')
  await pathIs(owner, '/create-team')
})

it('lets go of a team whose deletion was never answered, in every window', async () => {
  await control('team', { freePlan: true })
  const page = await openWorkspace({ path: '/settings/people' })
  // A page of the same context shares its cookies and storage, so this is a second window of the
  // same person and not a second sign-in.
  const other = await page.context().newPage()
  await other.goto(`${server.url}/settings/people`)
  // Makes sure that this window shows the team before the deletion starts. Otherwise it could come
  // to the right path just by loading late.
  await other.getByText('Members · 3/10').waitFor()

  await button(page, 'Delete team').click()
  await page.getByRole('dialog').getByRole('textbox').fill('Northwind')
  // The browser itself repeats a call whose connection was cut.
  await control('fail', { call: 'DELETE /api/v1/teams/*', drop: 'after' })
  await page.keyboard.press('Enter')
  // Nothing is clicked in the other window, so it has to learn of the deletion by itself.
  await Promise.all([pathIs(page, '/create-team'), pathIs(other, '/create-team')])
})

/**
 * Removes him through the API, with the cookies of a window of Elena's, which is opened for
 * nothing else. His own window takes no part and has to find out from a later answer.
 */
async function removeTomas() {
  const elena = await openWorkspace({ path: '/login' })
  await elena.request.delete(`${server.url}/api/v1/teams/${NORTHWIND}/members/${people.tomas}`)
}

it('goes on in another team after a removal from this one, but not after a mere refusal', async () => {
  // Gives him a second team, so that there is somewhere to go after the removal from Northwind.
  await control('team', { team: 'tern-studio', role: { user: 'tomas', role: 'TEAM_ROLE_MEMBER' } })
  const page = await openWorkspace({ email: 'tomas@northwind.test' })
  const answers = () => page.waitForResponse('**/messages?*')
  await control('fail', {
    call: 'GET /api/tavro/bots/*/messages',
    status: 403,
    body: { code: 'http.forbidden' },
  })
  // The wait is set up before the click. In the other order a fast answer could pass before anyone
  // listens for it.
  await Promise.all([answers(), page.getByText('Night shift Wismar').first().click()])

  // The name of this button holds the person and the current team, so it tells that the 403 alone
  // has not moved him.
  await page.getByRole('button', { name: /Tomás Silva.*Northwind/ }).waitFor()
  await removeTomas()
  await Promise.all([answers(), page.getByText('Our stand at the port days').first().click()])
  await page.getByRole('button', { name: /Tomás Silva.*Tern Studio/ }).waitFor()
  // The chats of the former team have to leave the list, not just the name of the team.
  await page.getByText('Our stand at the port days').first().waitFor({ state: 'hidden' })
})

it('reads the bots once after a change of team, and shows them in the list, too', async () => {
  await control('team', { team: 'tern-studio', role: { user: 'tomas', role: 'TEAM_ROLE_MEMBER' } })
  const page = await openWorkspace({ email: 'tomas@northwind.test' })
  async function changeTeam(from: string, to: string) {
    await button(page, new RegExp(`Tomás Silva.*${from}`)).click()
    // The entry with the current team's name opens the choice of teams, in which the next click
    // finds the other one.
    await page.getByRole('menuitem', { name: from }).click()
    await page.getByRole('menuitem', { name: to }).click()
  }
  await changeTeam('Northwind', 'Tern Studio')
  await page.getByText('Choose a bot from the sidebar').waitFor()
  const reads: string[] = []
  // Listens from here on, so the reads of the first load and of the first change do not count. The
  // end of the address has to match, which leaves out calls for a single bot, such as its
  // messages.
  page.on('request', (request) => request.url().endsWith('/api/tavro/bots') && reads.push(request.url()))
  await changeTeam('Tern Studio', 'Northwind')
  await composer(page).waitFor()
  await button(page, /^Switch bot/).click()
  await page.getByRole('menuitem', { name: 'Atlas' }).waitFor()
  // Stands after the list has shown Atlas, so one read must have served both the open chat and the
  // list. No read at all would fail here as well.
  expect(reads).toHaveLength(1)
})

it('asks for no bots once the last team is gone, though one was open before', async () => {
  const page = await openWorkspace({ email: 'tomas@northwind.test' })
  await page.getByText('Night shift Wismar').first().waitFor()
  // Leaves the app, so that the removal happens while no page of his is there to notice it. The
  // next visit has to find out from the start.
  await page.goto('about:blank')
  await removeTomas()
  await page.goto(server.url)
  await pathIs(page, '/no-team')
  const asked = () => page.waitForRequest('**/api/tavro/bots', { timeout: 2500 })
  // One request may still have been on its way.
  await expect(asked().then(asked)).rejects.toThrow('Timeout')
})

it('opens no dialog of the team on top of another page, nor after the one before it was closed', async () => {
  const page = await openWorkspace({ path: '/settings/people' })
  await page.getByText('Members · 3/10').waitFor()
  // Holds back the list of members, so that there is time to go to another page between the click
  // and the answer.
  await control('fail', { call: 'GET /api/v1/teams/*/members', delay: 'release' })
  const members = page.waitForResponse('**/members')
  await button(page, 'Leave team').click()
  await button(page, 'Appearance').click()
  await page.getByRole('heading', { name: 'Appearance', level: 1 }).waitFor()
  await control('release')
  // The count below does not wait for anything. Without this line it could be taken before the
  // answer that might open the dialog.
  await members
  await button(page, 'General').click()
  expect(await page.getByRole('dialog').count()).toBe(0)

  await button(page, 'Leave team').click()
  await control('fail', { call: 'PUT /api/v1/teams/*/owner', delay: 'release' })
  await button(page, 'Transfer and continue').click()
  await page.keyboard.press('Escape')
  await control('release')
  // The message shows that the late answer has been dealt with, so a dialog it brought back would
  // be there to count.
  await page.getByText('Ownership transferred').waitFor()
  expect(await page.getByRole('dialog').count()).toBe(0)
})

it('goes on with a new team when only the answer to its creation was lost', async () => {
  const page = await openCreation()
  await control('fail', { call: 'POST /api/v1/teams', drop: 'after' })
  // Keeps the page from finding the new team in the list of teams. It has to report a failure
  // although the team exists.
  await control('fail', { call: 'GET /api/v1/teams', drop: 'before', times: 99 })
  await nameTeam(page, 'Harbour')
  await page.getByText("Couldn't create your team. Please try again.").waitFor()
  await control('heal')
  await page.getByLabel('Team ID').fill('another-id')
  await page.keyboard.press('Enter')
  await pathIs(page, '/team-provisioning')
  const { teams } = await (await page.request.get(`${server.url}/api/v1/teams`)).json()
  // The first try made "harbour" and the second one asks for "another-id". One slug in the list
  // means that the page went on with the first team and made no second.
  expect(teams.map(({ team }: { team: { slug: string } }) => team.slug)).toEqual(['harbour'])
})

it('works in a new team though another window is open, and goes back to the former one meanwhile', async () => {
  const other = await openWorkspace()
  await composer(other).waitFor()
  const page = await other.context().newPage()
  await page.goto(`${server.url}/create-team?intent=new`)
  await nameTeam(page, 'Umbra')
  await pathIs(page, '/team-provisioning')
  await button(other, 'Get Started')
    .or(button(other, /Elena Krüger.*Umbra/))
    .waitFor()
  // The way back to the former team has to outlast a reload.
  await page.reload()
  await button(page, 'Back').click()
  // Back was clicked in one window, but both have to show Northwind again.
  for (const window of [page, other]) await button(window, /Elena Krüger.*Northwind/).waitFor()
})

it('offers the plan of a link to the new team alone, though another window switches back', async () => {
  const other = await openWorkspace()
  await composer(other).waitFor()
  const page = await other.context().newPage()
  // The inner question mark is allowed in a query and the value holds no "&", so return_to gets
  // all of "/plans?plan=pro-monthly".
  await page.goto(`${server.url}/create-team?intent=new&return_to=/plans?plan=pro-monthly`)
  await nameTeam(page, 'Umbra')
  // Northwind, which has a plan, would pay the difference.
  const sheet = page.getByRole('dialog')
  await button(sheet, /\$100\.00/).waitFor()
  await other.goto(server.url)
  await button(other, 'Northwind').click()
  await sheet.waitFor({ state: 'hidden' })
  // The plans have to be there first, and then the sheet gets half a second in which it could
  // open, because count() reads the state of that moment.
  const isUnasked = async () => {
    await button(page, 'Current plan').waitFor()
    await page.waitForTimeout(500)
    expect(await sheet.count()).toBe(0)
  }
  await isUnasked()
  // A reload, and later a step back in the history, give the page two more chances to take up the
  // plan of the link again.
  await page.reload()
  await isUnasked()
  await button(page, 'Back').click()
  await page.getByRole('heading', { name: 'Billing', level: 1 }).waitFor()
  await page.goBack()
  await isUnasked()
})

it('tells of a failed set-up wherever one comes from, and lets the team be deleted', async () => {
  const page = await openCreation()
  await nameTeam(page, 'Umbra')
  await pathIs(page, '/team-provisioning')
  await control('team', { team: 'umbra', runtime: 'FAILED' })
  // Goes to the address of a bot instead of the set-up page, since the failure has to show there,
  // too.
  await page.goto(`${server.url}/bot/mira`)
  await page.getByText("Setup didn't finish").waitFor()
  await button(page, 'Billing').click()
  await button(page, 'General').click()
  await button(page, 'Delete team').click()
  await page.getByRole('dialog').getByRole('textbox').fill('Umbra')
  await page.keyboard.press('Enter')
  await pathIs(page, '/create-team')
})

it('leads into the team by an invitation that was accepted before', async () => {
  const owner = await openWorkspace({ path: '/login' })
  const invitations = `${server.url}/api/v1/teams/${NORTHWIND}/invitations`
  await owner.request.post(invitations, { data: { email: 'nora@northwind.test' } })
  // The declared type of control() fits no list, hence the detour over unknown. The last entry is
  // taken as the invitation made just above.
  const links = (await control('invitations')) as unknown as { path: string }[]
  const page = await openWorkspace({ email: 'nora@northwind.test', path: links.at(-1)!.path })
  await button(page, 'Accept invitation').click()
  await pathIs(page, '/')
  // Opens the same link a second time. It now has to offer the way in instead of another
  // acceptance.
  await page.goto(server.url + links.at(-1)!.path)
  await button(page, 'Open Tavro').click()
  await button(page, /Nora Lind.*Northwind/).waitFor()
})

it('leads through the sign-in and back when the session has ended', async () => {
  const page = await openCreation()
  // Ends the session while the form is open, so that sending the name is what runs into it.
  await control('expire')
  await nameTeam(page, 'Harbour')
  await page.locator('#login-identifier').fill('kenji')
  await page.keyboard.press('Enter')
  await page.locator('#password').fill(server.state.options.password)
  await page.keyboard.press('Enter')
  await pathIs(page, '/create-team')
})
