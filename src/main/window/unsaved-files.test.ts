/*
 * Starts the whole shell on a fake platform, with a page that has reported unsaved files, and
 * tries each way of losing them: quit, reload, update and close. Questions to the user stay open
 * until a test picks a button, so the tests can look at what happens before and after the answer.
 */
import { expect, it, vi } from 'vitest'
import { startShell } from '../start-shell'
import type { MessageBox, Platform } from '../platform'
import { fakePlatform } from '../platform/platform.fixtures'

/**
 * `vi.mock` is moved above the imports, so the mock that its factory uses has to be hoisted as
 * well.
 */
const install = vi.hoisted(() => vi.fn())
vi.mock('../updates/update-service', () => ({
  createUpdateService: () => ({
    installDesktopUpdate: install,
    installDesktopUpdateOnQuit: async () => false,
    recoverDesktopUpdate: async () => false,
    getUpdateState: () => ({ status: 'downloaded' }),
  }),
}))

const WITH_TRAY: Partial<Platform> = { createTray: () => ({ setMenu() {}, popUp() {} }) }
/**
 * A timer fires after the promise callbacks already waiting, which lets the shell get as far as
 * its next question or its exit.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

async function startWithEdits(abilities: Partial<Platform>) {
  const questions: ((label: string) => void)[] = []
  // Answers with the index of the button, as the shell expects, but only once a test has named its
  // label.
  const showMessage = ({ buttons }: MessageBox) =>
    new Promise<number>((resolve) => questions.push((label) => resolve(buttons.indexOf(label))))
  const desktop = fakePlatform({ ...abilities, showMessage })
  const environment = { TAVRO_DESKTOP_BASE_URL: 'http://localhost:1' }
  await startShell(desktop.platform, { rendererDir: '/page', buildBaseUrl: '', environment, argv: [] })
  const main = desktop.windows[0]!
  const sender = { window: main.window, frame: { url: 'tavro-app://app/', isMainFrame: true } }
  const request = (channel: string, ...args: unknown[]) => desktop.request(sender, channel, ...args)
  await request('window:set-unsaved-files', true)

  async function choose(label: string) {
    await settled()
    // Exactly one question may be open. It is removed when answered, so the next call counts from
    // zero again.
    expect(questions).toHaveLength(1)
    questions.pop()!(label)
    await settled()
  }
  return { ...desktop, main, request, choose }
}

it('asks once before a quit, and works on as before when that is called off', async () => {
  const { platform, main, exits, choose } = await startWithEdits(WITH_TRAY)
  platform.quit()
  // The second quit comes while the first is still asking, and must not add a question.
  platform.quit()
  await choose('Cancel')
  // Hiding instead of closing shows that the cancelled quit left no quitting state behind.
  main.window.close()
  expect({ exits, calls: main.calls.slice(-2) }).toEqual({ exits: [], calls: ['focus', 'hide'] })

  platform.quit()
  await choose("Don't save")
  expect(exits).toEqual([0])
  // Once the user has given the files up, not even 'Cancel' holds the page back.
  expect(main.refuseUnload('Cancel')).toBe(true)
})

// The first two cases end the unsaved state, by the page's own message or by a finished load. The
// third leaves it set and runs on a platform without a tray.
it.each(['saved', 'reloaded', 'ended by a signal'])('quits unasked when %s', async (how) => {
  const { platform, main, exits, request } = await startWithEdits(
    how === 'ended by a signal' ? {} : WITH_TRAY,
  )
  if (how === 'saved') await request('window:set-unsaved-files', false)
  if (how === 'reloaded') main.finishLoading()
  platform.quit()
  await settled()
  expect(exits).toEqual([0])
})

it('asks before a reload', async () => {
  const { main } = await startWithEdits(WITH_TRAY)
  expect([main.refuseUnload('Cancel'), main.refuseUnload("Don't save")]).toEqual([false, true])
})

it('asks before it restarts into an update', async () => {
  const { request, choose } = await startWithEdits(WITH_TRAY)
  // Not awaited yet: the request is answered only after the question, so waiting here would never
  // end.
  const calledOff = request('desktop:updates:install')
  await choose('Cancel')
  expect(await calledOff).toEqual({ status: 'downloaded' })
  expect(install).not.toHaveBeenCalled()

  void request('desktop:updates:install')
  await choose("Don't save")
  expect(install).toHaveBeenCalledOnce()
})

// Without a tray the window is really closed instead of hidden, so its edits would be lost.
it('asks before the page closes a window that no tray keeps', async () => {
  const { main, request, choose } = await startWithEdits({})
  void request('window:close-self')
  await choose('Cancel')
  expect(main.window.isDestroyed()).toBe(false)

  void request('window:close-self')
  await choose("Don't save")
  expect(main.window.isDestroyed()).toBe(true)
})
