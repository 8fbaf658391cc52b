/** A bot's connections: platforms, MCP servers, who may talk to it, and its backup. */
import { readFileSync, writeFileSync } from 'node:fs'
import { zipSync } from 'fflate'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { type Bot, botIds, bots } from '../dev/server/world/bots'
import { accessOf } from '../dev/server/world/channels/access'
import { channelsOf } from '../dev/server/world/channels/configs'
import { chats } from '../dev/server/world/chats'
import { mcpServersOf } from '../dev/server/world/mcp'
import { NORTHWIND } from '../dev/server/world/teams'
import { workspacePath } from '../dev/server/world/workspace'
import { storedOnDevice } from './support/device'
import { button } from './support/locators'
import { control, openWorkspace, server } from './support/world'

const text = (page: Page, wanted: string) => page.getByText(wanted, { exact: true })
const backToList = (page: Page) => page.locator('[data-settings-detail-back]')
const openTab = (tab: string) => openWorkspace({ path: `/settings/bots/atlas?tab=${tab}` })
/**
 * Looks the bot up in the server's own state on each call, so assertions see what was really
 * stored and not what the page claims. The `!` holds only while the bot exists, so callers must
 * not use it after a deletion.
 */
const atlas = () => bots(server.state).get(botIds.atlas)!

/** Everything that the browser has stored, once the query cache with the named key is in it. */
async function storedWith(page: Page, key: string) {
  // The browser's storage is written some time after a read. Without this wait, a check that
  // something is absent would pass on a store that is still empty.
  await expect.poll(() => storedOnDevice(page)).toContain(key)
  return storedOnDevice(page)
}

it('connects a platform by token and one by QR code, and stores no secret', async () => {
  // Scripts the scan in order: the first status makes the page ask for the number shown on the
  // phone, the second completes the connection.
  await control('scan', { statuses: ['need_verify_code', 'confirmed'] })
  const page = await openTab('channels')
  await button(page, 'Add Platform').first().click()
  await button(page, 'Telegram').click()
  const token = page.getByLabel('Bot Token', { exact: true })
  await token.fill('wrong')
  await token.press('Enter')
  await page.getByText('could not be verified').waitFor()
  await token.fill('made-up-telegram-token')
  await button(page, 'Save Settings').press('Enter')
  await button(page, 'Disable').press('Enter')
  await text(page, 'Inactive').waitFor()
  // The token has been saved by now, and its field must still be masked.
  expect(await token.getAttribute('type')).toBe('password')

  await backToList(page).click()
  await button(page, 'Add Platform').last().press('Enter')
  await button(page, 'WeChat').click()
  await button(page, 'Get QR Code').press('Enter')
  await page.getByPlaceholder('Number shown on your phone').fill('4711')
  await page.keyboard.press('Enter')
  await text(page, 'Danger Zone').waitFor()
  // The bot starts with two channels, so `slice(2)` leaves those added here, in the order of their
  // creation. The stored token is the second one typed, not "wrong".
  expect(channelsOf(server.state, atlas()).slice(2)).toMatchObject([
    { channel_type: 'telegram', disabled: true, credentials: { botToken: 'made-up-telegram-token' } },
    { channel_type: 'weixin', disabled: false },
  ])

  await button(page, /^Delete/).press('Enter')
  await button(page.getByRole('dialog').or(page.getByRole('alertdialog')), 'Delete').press('Enter')
  // The deleted platform's page is gone together with the button that had the focus, so the
  // heading of the list must receive it for the keyboard to have a place to go on from.
  await page.getByRole('heading', { name: 'Platforms' }).and(page.locator(':focus')).waitFor()

  await text(page, 'MCP').click()
  await button(page, /Berth database/).click()
  await button(page, /Advanced Settings/).click()
  expect(await page.getByPlaceholder('Value').getAttribute('type')).toBe('password')
  await page.keyboard.press('Escape')
  await text(page, 'Access').click()
  // Opening the Access tab is what puts `bot-acl-rules` into the cache, and the key serves as the
  // sign that storage is up to date. "made-up" is the beginning of the token saved above.
  expect(await storedWith(page, 'bot-acl-rules')).not.toContain('made-up')
})

it('creates an MCP server, and calls it authorized only after a sign-in', async () => {
  await control('pace', { factor: 0 })
  const page = await openTab('mcp')
  await button(page, 'New Server').first().click()
  await button(page, 'Create Server').click()
  await text(page, 'Enter a command before saving.').waitFor()
  // The bot starts with three servers, so this count shows that the empty form has created
  // nothing.
  expect(mcpServersOf(server.state, atlas())).toHaveLength(3)

  await page.getByPlaceholder('e.g. Weather API').fill('Customs')
  await page.getByRole('radio', { name: 'Remote' }).press('Space')
  await page.getByPlaceholder('https://...').fill('https://secure.manual.customs.test')
  await page.keyboard.press('Enter')
  await text(page, 'Sign in required to use this server.').waitFor()

  async function signIn(answer: string) {
    // The wait for the popup must start before the click, or a window that opens quickly would be
    // missed.
    const [popup] = await Promise.all([page.waitForEvent('popup'), button(page, 'Authorize').click()])
    // After a sign-in the popup closes itself, maybe before the click has been reported.
    await button(popup, answer)
      .click()
      .catch((error: unknown) => {
        // An error is dropped only if the window has closed, which is the expected end of a
        // sign-in. If it is still open, the click itself has failed and the test must too.
        if (!popup.isClosed()) throw error
      })
  }
  // Two clicks are needed here: this one brings up the field for the client ID, and the one inside
  // `signIn` opens the popup.
  await button(page, 'Authorize').click()
  await page.getByPlaceholder('OAuth App Client ID').fill('northwind')
  await signIn('Allow')
  await text(page, 'Authorized').waitFor()
  await text(page, 'read_record').waitFor()

  await control('expire-mcp-tokens')
  // The tokens expire on the server alone, so the page is loaded anew to learn of it.
  await page.reload()
  await text(page, 'Token expired').waitFor()
  await button(page, 'Authorize').click()
  await page.getByPlaceholder('OAuth App Client ID').fill('northwind')
  await signIn('Deny')
  await text(page, 'access_denied').waitFor()
  // `count()` doesn't wait; the error awaited just before marks the moment at which a false
  // success would be visible.
  expect(await page.getByText(/Authorized|successful/).count()).toBe(0)

  // A refused sign-in leaves its window open, and the next one would reuse it.
  for (const other of page.context().pages()) if (other !== page) await other.close()
  // The client ID typed before the refusal is still in place, so `signIn` can open the popup at
  // once.
  await signIn('Allow')
  await button(page, 'Revoke').press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Revoke' }).press('Enter')
  // The row has the focus, and not the button that took the other's place.
  await page.locator('[data-settings-row]:focus', { has: button(page, 'Authorize') }).waitFor()

  // Typed but not saved. The switch below saves itself, and must send the new state without this
  // draft: the server keeps the old URL while `is_active` becomes false.
  await page.getByPlaceholder('https://...').fill('https://unsaved.test')
  await page.getByRole('switch', { name: 'Enabled' }).press('Space')
  await expect
    .poll(() => mcpServersOf(server.state, atlas())[3]?.input)
    .toMatchObject({ is_active: false, url: 'https://secure.manual.customs.test' })
  await backToList(page).click()
  // The unsaved URL makes the page ask before it leaves the server's form.
  await button(page, 'Discard & Switch').click()
  await button(page, /Customs/).waitFor()
})

it('keeps what is typed while a slow server creates an MCP server, and where', async () => {
  const page = await openTab('mcp')
  await button(page, 'New Server').first().click()
  await page.getByPlaceholder(/^npx/).fill('customs-mcp')
  // Holds the server's answer until `release`, so that the typing below happens while the server
  // is being created.
  await control('fail', { call: 'POST /api/tavro/bots/*/mcp', delay: 'release' })
  await page.keyboard.press('Enter')
  await page.getByPlaceholder(/working directory/).click()
  await page.keyboard.type('/data')
  await control('release')
  await button(page, 'Save').waitFor()
  // There is no click between the two halves of the path. "/data" is typed before the answer and
  // "/customs" after it, so "/data/customs" results only if text, focus and caret all survive the
  // form's change from creating to editing.
  await page.keyboard.type('/customs')
  await text(page, 'read_record').waitFor()
  await page.keyboard.press('Enter')
  await expect
    .poll(() => mcpServersOf(server.state, atlas())[3]?.input)
    .toMatchObject({ name: 'Unnamed Server', command: 'customs-mcp', cwd: '/data/customs' })
  // Three servers at the start and one created make four; the second Enter must update that one
  // and not create a fifth.
  expect(mcpServersOf(server.state, atlas())).toHaveLength(4)
})

it('switches all rules of a person together, keeps their notes, and tells who else is admitted', async () => {
  const { rules } = accessOf(server.state, atlas())
  // `rules` is the server's own array. The push gives Ruth a second rule, which is switched off,
  // and `ruth()` sees later changes without being set up again.
  rules.push({ id: 'second', enabled: false, effect: 'allow', channel_identity_id: 'slack-ruth' })
  const ruth = () => rules.filter(({ channel_identity_id }) => channel_identity_id === 'slack-ruth')
  const page = await openTab('access')
  // With `checked` given, the locator finds the box only in that state, so a click waits for it.
  // Left out, it finds the box in either state.
  const chatOf = (name: string, checked?: boolean) =>
    page.getByRole('group', { name }).getByRole('checkbox', { name: 'Chat', checked })

  // Each tick shows at once, also while the first one is being saved.
  await control('fail', { call: 'PUT /api/tavro/bots/*/acl/rules/*', delay: 'release' })
  // The values are the states before each click: ticked, unticked, ticked. The box must therefore
  // end up unticked, and each click can happen only after the one before it has shown, although
  // the first save is still held.
  for (const isTicked of [true, false, true]) await chatOf('Ruth Okafor', isTicked).click()
  // Any earlier one is the page's first reading.
  const isDone = page.waitForResponse('**/channel-managers')
  await control('release')
  await isDone
  await chatOf('Ruth Okafor', false).waitFor()
  expect(ruth()).toMatchObject([
    { enabled: false, description: 'Customs broker, until the audit ends' },
    { enabled: false },
  ])

  // The rule is saved but can't be read back: the empty checkbox from before must not return.
  await control('fail', { call: 'GET /api/tavro/bots/*/acl/rules', status: 503, times: 50 })
  await chatOf('Tomás', false).click()
  await button(page, 'Retry').waitFor()
  // Looks for the box in either state: while the rules can't be read, there must be none at all,
  // not just no unticked one.
  expect(await chatOf('Tomás').count()).toBe(0)
  await control('heal')
  await button(page, 'Retry').click()
  await chatOf('Tomás', true).waitFor()

  await button(page, /Advanced rules/).click()
  await button(page, 'Add to Whitelist').click()
  await page.getByRole('combobox', { name: 'Platform' }).click()
  await page.getByRole('option', { name: 'Telegram' }).click()
  await button(page, 'All Platforms').click()
  await page.getByRole('dialog').getByText('DMs').click()
  await button(page, 'Save and Enable').click()
  await page.getByRole('group', { name: 'Everyone' }).waitFor()
  await button(page.getByRole('dialog'), 'Close').click()
  await page.getByText('DMs: everyone').waitFor()
  // A rule that admits everyone to direct messages must not tick Ruth's own box.
  expect(await chatOf('Ruth Okafor', false).count()).toBe(1)

  await button(page, 'Delete: Ruth Okafor').click()
  await button(page, 'Delete').click()
  await text(page, 'Member removed').waitFor()
  // Removing the member deletes both of her rules, the one pushed at the start included.
  expect(ruth()).toEqual([])

  await control('fail', { call: 'PUT /api/tavro/bots/*/acl/default-effect', status: 503 })
  await page.getByRole('radio', { name: 'Blacklist Mode' }).press('Space')
  await page.getByText('Request ID').waitFor()
  // The change to the blacklist was refused, so the page must go by the mode that is still in
  // force.
  await page.getByText('Block everyone except').waitFor()
})

it('exports a bot and brings it back once, past a broken, a foreign and a locked archive and a lost answer', async () => {
  const { state } = server
  // Collects what a restored bot must share with the exported one. Rule ids are taken out, and
  // chats are picked by the bot's own id but listed by title, so the two compare equal although
  // the copy has new ids.
  const holdings = (bot: Bot) => ({
    name: bot.displayName,
    note: readFileSync(workspacePath(state, bot, 'note.txt'), 'utf8'),
    credentials: channelsOf(state, bot).map(({ credentials }) => credentials),
    servers: mcpServersOf(state, bot).map(({ input }) => input),
    rules: accessOf(state, bot).rules.map(({ id: _id, ...rule }) => rule),
    chats: [...chats(state).values()]
      .filter(({ record }) => record.bot_id === bot.id)
      .map(({ record }) => record.title),
  })
  // Written straight to the workspace, so that the comparison covers files as well as records.
  writeFileSync(workspacePath(state, atlas(), 'note.txt'), 'Berth 7 is closed')
  const before = holdings(atlas())

  const page = await openTab('general')
  // Opens the form anew on each call, so the same export can be sent by Enter and by the button.
  // The passphrase has a space at either end on purpose.
  const exportBy = async (send: () => Promise<void>) => {
    await button(page, 'Export Bot').click()
    await page.getByLabel('Passphrase (optional)').fill(' high tide ')
    const [download] = await Promise.all([page.waitForEvent('download'), send()])
    return download
  }
  await exportBy(() => page.keyboard.press('Enter'))
  const download = await exportBy(() => button(page, 'Export').click())
  // `path()` waits until the download is complete. The bytes are read before the bot is deleted,
  // and are all that is left to restore it from.
  const archive = readFileSync(await download.path())
  await button(page, 'Delete').click()
  await page.locator('#delete-bot-confirm').fill('atlas')
  await page.keyboard.press('Enter')
  await page.waitForURL(/settings\/bots$/)

  async function choose(buffer: Buffer) {
    const [chooser] = await Promise.all([
      page.waitForEvent('filechooser'),
      button(page, /Click to select/).click(),
    ])
    await chooser.setFiles({ name: 'atlas.tavro.zip', mimeType: 'application/zip', buffer })
  }
  await button(page, 'Import Bot').first().press('Enter')
  // The first file is the real backup cut off after 2000 bytes; the second is an intact zip with
  // nothing of a bot in it. They must be told apart by their messages.
  for (const [buffer, refusal] of [
    [archive.subarray(0, 2000), 'The backup file is damaged'],
    [Buffer.from(zipSync({ 'photo.jpg': new Uint8Array(9) })), 'not a backup of a Tavro bot'],
  ] as const) {
    await choose(buffer)
    await page.getByText(refusal).waitFor()
    expect(await button(page, 'Import').isDisabled()).toBe(true)
    await button(page, 'Remove file').press('Enter')
  }
  await choose(archive)
  const passphrase = page.getByPlaceholder('Enter the backup passphrase')
  // Lacks the outer spaces and must be refused: a form that trimmed the passphrase on one side
  // would lock people out of their own backups.
  await passphrase.fill('high tide')
  await button(page, 'Unlock').click()
  await text(page, 'This passphrase does not unlock the backup.').waitFor()
  // With the bot deleted, three are left; neither the refused files nor the wrong passphrase has
  // added one.
  expect(bots(state).size).toBe(3)
  await passphrase.fill(' high tide ')
  await button(page, 'Unlock').click()

  // The browser itself repeats a request whose connection breaks, so every try is cut.
  await control('fail', { call: 'POST /api/tavro/bots/backup/import', drop: 'after', times: 50 })
  await button(page, 'Import').click()
  await text(page, 'Failed to import bot backup').waitFor()
  // One more than three, although every answer was lost and the request may have arrived several
  // times: the repeats must not create further copies.
  expect(bots(state).size).toBe(4)
  await control('heal')
  await button(page, 'Import').click()
  await text(page, 'Platforms').first().waitFor()
  // Skips the three other bots. Comparing with a list of one also shows that the second click on
  // Import led to the copy already made.
  expect([...bots(state).values()].slice(3).map(holdings)).toEqual([before])
})

it('shows the restored chats after an import has replaced them', async () => {
  const page = await openWorkspace({ path: '/bot/atlas' })
  const { record } = [...chats(server.state).values()].find(
    (chat) => chat.record.bot_id === botIds.atlas && !chat.record.workdir_id,
  )!
  await text(page, record.title).first().click()
  await page.getByRole('tab', { name: record.title }).waitFor()
  // Takes the archive from another bot through the API, so its chats differ from those that the
  // import will replace.
  const exported = await page.request.post(
    `${server.url}/api/tavro/bots/mira/backup/export?team_id=${NORTHWIND}`,
    {
      data: { sections: ['history'] },
    },
  )
  const restored = [...chats(server.state).values()].find((chat) => chat.record.bot_id === botIds.mira)!
  // Without the bot's events, the page has to read the chats anew because of the import itself.
  await control('fail', { call: 'GET /api/tavro/bots/*/sessions/events', status: 503, times: 500 })
  await control('drop')

  // `pushState` alone fires no event, so one is sent by hand for the app to follow the address. A
  // real navigation would reload the page and read the chats anew, which would hide a stale list.
  await page.evaluate(() => {
    history.pushState(null, '', '/settings/bots/atlas?tab=general')
    dispatchEvent(new PopStateEvent('popstate'))
  })
  await button(page, 'Import Bot').click()
  const [chooser] = await Promise.all([
    page.waitForEvent('filechooser'),
    button(page, /Click to select/).click(),
  ])
  await chooser.setFiles({ name: 'mira.zip', mimeType: 'application/zip', buffer: await exported.body() })
  await page.getByRole('tab', { name: /Overwrite/ }).click()
  await page.getByRole('radio', { name: 'Replace' }).click()
  await button(page, 'Import').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.goBack()
  await text(page, restored.record.title).first().waitFor()
  // The old chat must go as well as the new one appear. `count()` doesn't wait, hence the poll.
  await expect.poll(() => text(page, record.title).count()).toBe(0)
})
