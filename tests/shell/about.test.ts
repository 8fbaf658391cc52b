/** An update as the user sees it: on the About page, and as the chip in the sidebar. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createUpdateClient } from '../../src/main/platform/electron/update-client'
import { PAGE_FOLDER, startTestServer } from '../support/browser'
import { startTestShell } from './support'
import { startFeed, TestUpdater } from './update-feed'

it('checks from the About page, follows the download and restarts from the chip', async () => {
  const installed: string[] = []
  // Neither of these needs the other, so they start together; the shell comes after them because
  // it takes both addresses.
  const [feed, server] = await Promise.all([startFeed(), startTestServer()])
  const shell = await startTestShell({
    serverUrl: server.url,
    page: PAGE_FOLDER,
    updateFeedUrl: feed.url,
    abilities({ userDataFolder, quit }) {
      // The preference is on disk before the update client is created. With automatic updates off,
      // the finished download waits for the user, which is the message expected further down.
      writeFileSync(join(userDataFolder, 'desktop-updates.json'), '{"autoUpdate":false}')
      const updater = new TestUpdater({
        folder: userDataFolder,
        quit,
        // Records the file instead of running an installer, so the length of the list tells how
        // often an installation was asked for.
        install: (file) => installed.push(file),
      })
      return { updateClient: createUpdateClient(updater, true) }
    },
  })
  // The shell closes first, while the server and the feed it talks to still answer.
  onTestFinished(async () => {
    await shell.close()
    await server.close()
    feed.close()
  })
  // Holds the feed's response open. The promise resolves, once the download is requested, with a
  // function that sends the build, so the test decides how long the update stays in progress.
  const download = new Promise<() => void>((resolve) => {
    feed.download = (response) => resolve(() => response.end(feed.build))
  })

  const { page } = shell
  const button = (name: string | RegExp) => page.getByRole('button', { name })
  async function closeDialog(name: string) {
    const dialog = page.getByRole('dialog', { name })
    await dialog.getByRole('button', { name: 'Close' }).click()
    await dialog.waitFor({ state: 'hidden' })
  }
  // Expects the Updates dialog to be open. Both uses depend on that: the first follows the check,
  // the second follows the click on the chip.
  async function backToChat() {
    await closeDialog('Updates')
    await page.getByRole('button', { name: 'Settings', exact: true }).click()
  }

  await page.getByRole('textbox').first().waitFor()
  // Signing in from inside the page leaves any cookie of the reply with the window, and the reload
  // then starts the page with it. The body is passed as an argument because an evaluated function
  // cannot see the test's variables.
  await page.evaluate(
    async (body) => {
      await fetch('/api/v1/auth/login', {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body,
      })
    },
    JSON.stringify({ email: 'elena@northwind.test', password: server.state.options.password }),
  )
  await page.reload()
  await button(/Elena Krüger/).click()
  await page.getByRole('menuitem', { name: 'Support' }).click()
  await page.getByRole('menuitem', { name: 'About' }).click({ steps: 10 })
  await page.getByText('v1.2.3').waitFor()
  await button('Updates').click()
  await button('Check for updates').click()
  await page.getByRole('status').getByText('Updating to v2.0.0').waitFor()

  await backToChat()
  // Either label will do, as the chip may not have reached the download yet; the build is still
  // held back, so it cannot be finished.
  await button(/^Preparing update|^Downloading/).click()
  const finishDownload = await download
  finishDownload()
  await page.getByText('Ready. Restart to install; automatic installation is off.').waitFor()
  await button('Release Notes').click()
  await page.getByText('Faster.').waitFor()
  await closeDialog('Release Notes')

  await backToChat()
  // The window may be gone before the click has reported back.
  await Promise.allSettled([button('Restart to Update').click()])
  // The list lives in the test's own process and can be polled after the window has gone.
  await expect.poll(() => installed, { timeout: 20_000 }).toHaveLength(1)
})
