/** The Workspace tab of a bot: files survive where that is promised, and only real successes are reported. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, it } from 'vitest'
import { botIds, bots } from '../dev/server/world/bots'
import { workspacePath } from '../dev/server/world/workspace'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

const CONTAINER = `/api/tavro/bots/${botIds.mira}/container`
/**
 * This is a path on the disk of the test process, worked out again before each test, so the tests
 * can read and write the bot's file with node:fs while the page knows nothing of it.
 */
let keptFile: string

beforeEach(async () => {
  await control('pace', { factor: 0 })
  // The non-null assertion relies on the world always containing this bot, so without it the setup
  // fails before any page is opened.
  keptFile = workspacePath(server.state, bots(server.state).get(botIds.mira)!, '/data/kept.txt')
  writeFileSync(keptFile, 'kept')
})

const open = () => openWorkspace({ path: '/settings/bots/mira?tab=container' })
/**
 * The page and its dialog both have a button of the same name, such as Delete. Intersecting with
 * the descendants of the dialog picks the one that confirms, not the one that opened it.
 */
const dialogButton = (page: Page, name: string) => button(page, name).and(page.locator('[role=dialog] *'))
/**
 * Exact matching matters here: 'Workspace deleted' must not be satisfied by 'Workspace deleted and
 * data preserved'. The wait throws when the text never shows, so each call is an assertion as
 * well.
 */
const told = (page: Page, text: string) => page.getByText(text, { exact: true }).first().waitFor()

/**
 * The first click opens the dialog and the second confirms it. The function returns without
 * waiting for the outcome, so callers must await the message they expect.
 */
async function createWorkspace(page: Page) {
  await button(page, 'Create workspace').click()
  await dialogButton(page, 'Create workspace').click()
}

// In the 'same' case the page that deleted the workspace also creates it again. In the 'next' case
// a freshly opened page does, which can't lean on anything the first one remembers.
it.each(['same', 'next'])('brings back what was kept through a deletion in the %s window', async (window) => {
  let page = await open()
  await button(page, 'Delete').click()
  await dialogButton(page, 'Delete').click()
  await told(page, 'Workspace deleted and data preserved')
  // The file has to be gone at this point, otherwise reading it at the end would prove only that
  // it was never removed.
  expect(existsSync(keptFile)).toBe(false)

  if (window === 'next') page = await open()
  await createWorkspace(page)
  await told(page, 'Workspace created and data restored')
  expect(readFileSync(keptFile, 'utf8')).toBe('kept')
})

it('brings back what another window kept, also where earlier files were thrown away', async () => {
  const page = await open()
  await button(page, 'Delete').click()
  // One click turns the keeping off, which is why the message below lacks 'and data preserved'.
  // The other deletions leave the switch alone and keep the data.
  await page.getByRole('switch', { name: 'Keep data for restore' }).click()
  await dialogButton(page, 'Delete').click()
  await told(page, 'Workspace deleted')

  const other = await open()
  await createWorkspace(other)
  // The message without 'and data restored' shows that the files of the first deletion are really
  // gone.
  await told(other, 'Workspace created')
  // The content differs from the 'kept' of the setup, so the last check can tell which of the two
  // deletions the restored file comes from.
  writeFileSync(keptFile, 'newer')
  await button(other, 'Delete').click()
  await dialogButton(other, 'Delete').click()
  await told(other, 'Workspace deleted and data preserved')

  // This page has not been loaded again since its own deletion, which kept nothing. It must still
  // restore what the other window has kept in the meantime.
  await createWorkspace(page)
  await told(page, 'Workspace created and data restored')
  expect(readFileSync(keptFile, 'utf8')).toBe('newer')
})

it('shows no workspace after a recreation that failed halfway, and still restores its files', async () => {
  await control('workspace', { bot: 'mira', legacy: true })
  // The failure has to be arranged before Recreate is clicked, so that the old workspace is
  // already gone when the build breaks off.
  await control('fail-build')
  const page = await open()
  await button(page, 'Recreate').click()
  await told(page, 'No workspace yet')
  // count() doesn't wait, so it is meaningful only after the line above has seen the final state.
  expect(await page.getByText('Workspace recreated').count()).toBe(0)

  await button(page, 'Bots').first().click()
  await page.getByRole('heading', { name: 'Bots', level: 1 }).waitFor()
  await page.goBack()
  await createWorkspace(page)
  await told(page, 'Workspace created and data restored')
  expect(readFileSync(keptFile, 'utf8')).toBe('kept')
})

it('shows on the overview what was done to a stopped workspace in its tab', async () => {
  await control('workspace', { bot: 'mira', running: false })
  const page = await openWorkspace({ path: '/settings/bots/mira' })
  // Seeing the overview first gives it a chance to remember the old state and limits. The checks
  // at the end fail if it still shows those after the changes in the other tab.
  await told(page, 'Stopped')
  await button(page, 'Workspace').click()
  await button(page, 'Edit').click()
  await page.getByLabel('CPU').fill('5')
  await button(page, 'Save limits').click()
  await button(page, 'Start').click()
  await told(page, 'Running')

  await button(page, 'Overview').click()
  await page.getByText('Adjust resources').click()
  expect(await page.getByRole('dialog').getByLabel('CPU').inputValue()).toBe('5')
  await told(page, 'Running')
})

it('offers no change of limits that could not be read', async () => {
  await control('fail', { call: `GET ${CONTAINER}/metrics`, status: 503, times: 9 })
  const page = await open()
  await told(page, 'No metrics available.')
  // Other buttons of the tab must be usable first. Otherwise a disabled Edit could merely mean
  // that the page is still loading.
  await expect.poll(() => button(page, 'Delete').isEnabled()).toBe(true)
  expect(await button(page, 'Edit').isEnabled()).toBe(false)
})

it('shows a new cloud computer whose answer was lost, before another one is chosen', async () => {
  await control('capabilities', { cloud_runtime: true })
  const page = await open()
  await page.route('**/container/rebuild', async (route) => {
    if (route.request().method() !== 'POST') return route.continue()
    // The request is carried out by the server before the page is told of a network error, so the
    // work has begun although its answer never arrives. Other methods pass through above, which
    // lets the page find out the real state.
    await route.fetch()
    await route.abort()
  })
  await button(page, 'Prepare new computer').click()
  await button(page, 'Confirm').click()
  // Either text will do, since the preparation may already be over when the page looks.
  await page.getByText(/Preparing new computer|Ready for activation/).waitFor()
  expect(await button(page, 'Prepare new computer').count()).toBe(0)
})

describe('the hooks file', () => {
  const path = '/data/.tavro/hooks.json'
  // Reads the file through the test server instead of the editor, so it shows what was really
  // written. It throws when there is no content or no valid JSON.
  const stored = async () => JSON.parse((await control('file', { bot: 'mira', path })).content!)

  /** Opens the editor, and types a first entry into the file. */
  async function openEdited() {
    await control('file', { bot: 'mira', path, content: '{"version": 1}' })
    const page = await openWorkspace({ path: '/settings/bots/mira?tab=advanced&section=hooks' })
    await told(page, 'Present')
    const field = page.getByRole('textbox', { name: 'hooks.json' })
    // The caret goes to the start and then one step to the right, behind the opening brace. Typing
    // there turns {"version": 1} into {"mine": 1, "version": 1}, which is still valid JSON.
    await field.press('Control+Home')
    await field.press('ArrowRight')
    await page.keyboard.type('"mine": 1, ')
    return { page, field }
  }

  it('is not closed with unsaved text, nor saved over a newer version, unless one says so', async () => {
    const { page, field } = await openEdited()
    await field.press('Escape')
    await button(page, 'Keep Editing').click()

    // The file changes after the editor has loaded it, so the text being saved is based on an
    // outdated version.
    await control('file', { bot: 'mira', path, content: '{"theirs": 1}' })
    await button(page, 'Save').click()
    await button(page, 'Save anyway').waitFor()
    // At this point the first Save has been answered but 'Save anyway' is not yet pressed, so the
    // other version must be untouched and the typed text still in the field.
    expect(await stored()).toEqual({ theirs: 1 })
    expect(await field.inputValue()).toBe('{"mine": 1, "version": 1}')
    await button(page, 'Save anyway').click()
    await told(page, 'Hooks saved')
    expect(await stored()).toEqual({ mine: 1, version: 1 })
  })

  // The browser then repeats the call by itself, and the server refuses what it has written already.
  it('is saved though the answer was lost', async () => {
    const { page } = await openEdited()
    await control('fail', { call: `POST ${CONTAINER}/fs/write`, drop: 'after' })
    await button(page, 'Save').click()
    await told(page, 'Hooks saved')
    // The page must recognise its own text in the file, and not offer to overwrite it as if
    // somebody else had written it.
    expect(await button(page, 'Save anyway').count()).toBe(0)
  })
})
