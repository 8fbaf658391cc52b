import { expect, it, onTestFinished } from 'vitest'
import { RuntimeSession } from '../src/main/remote-runtime/runtime-session'
import { computerAccess, computers } from '../dev/server/world/computers'
import { botIds } from '../dev/server/world/bots'
import { teams } from '../dev/server/world/teams'
import { control, openWorkspace, server } from './support/world'

/** Connects a computer with the shown command, as the computer's own program would. */
function enrol(command: string) {
  const [, serverUrl = '', key = ''] = /--server (\S+)\/tavro --key (\S+)/.exec(command) ?? []
  const session = new RuntimeSession(
    { serverUrl, key, workspaceBase: '/', insecureLocalhost: true },
    { onStatus() {}, warn() {} },
  )
  session.start().catch(() => {}) // The server ends the session when the computer is removed.
  onTestFinished(() => session.stop())
  return session
}

it('connects a computer, allows one bot on it, reconnects it and removes it', async () => {
  const page = await openWorkspace({ path: '/settings/runtimes?connect=1' })
  const dialog = page.getByRole('dialog')
  const shownCommand = () => dialog.getByText('npm install -g').innerText()
  const session = enrol(await shownCommand())
  expect(new URL(page.url()).search).toBe('')
  expect(computers(server.state).size).toBe(1)

  await dialog.getByRole('switch', { name: 'Mira', checked: false }).click()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByText(/^\s*1\/\d bots\s*$/).waitFor()
  expect([...computerAccess(server.state).values()]).toMatchObject([{ botId: botIds.mira }])

  await session.stop()
  await page.getByRole('button', { name: 'Reconnect' }).click()
  enrol(await shownCommand())
  await dialog.waitFor({ state: 'hidden' })
  await page.getByText('Online', { exact: true }).waitFor()

  await page.getByRole('button', { name: 'Disconnect' }).click()
  await dialog.getByText('This also removes access for 1 bot.').waitFor()
  await dialog.getByRole('button', { name: 'Disconnect' }).click()
  await page.getByText('No computers connected').waitFor()
  expect(computerAccess(server.state).size).toBe(0)
})

it('closes the list of bots for a computer when another window switches to a team with other bots', async () => {
  await control('team', { team: 'tern-studio', role: { user: 'elena', role: 'TEAM_ROLE_MEMBER' } })
  const ternStudio = [...teams(server.state).values()].find(({ slug }) => slug === 'tern-studio')!
  const page = await openWorkspace({ path: '/settings/runtimes?connect=1' })
  const dialog = page.getByRole('dialog')
  enrol(await dialog.getByText('npm install -g').innerText())
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Manage bot access' }).click()
  await dialog.getByRole('switch', { name: 'Mira' }).waitFor()

  const other = await page.context().newPage()
  await other.goto(`${server.url}/api/ping`)
  await other.evaluate((team) => localStorage.setItem('tavro.current_team_id', team), ternStudio.id)
  await dialog.waitFor({ state: 'hidden' })
})
