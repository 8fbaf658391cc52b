/** Other screens with far more in them than is usual, each compared with itself with little in it. */
import { appendFileSync, writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { people, users } from '../../dev/server/world/accounts'
import { botIds, bots } from '../../dev/server/world/bots'
import { NORTHWIND, teams } from '../../dev/server/world/teams'
import { workspacePath } from '../../dev/server/world/workspace'
import { callWorkbench, navigate } from '../../tests/screens/program'
import { composer, control, held, open, type Scene, server, under, untilQuiet, watch, wheel } from './stage'

/**
 * The name must match in full, so that `Install` doesn't also find a button with a longer name.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

async function models(count: number) {
  await control('models', { count })
  const page = await open('/settings/providers')
  // The pointer is already there before the watch begins, so that only the press and what it opens
  // are measured.
  await page.getByRole('button', { name: /Gateway/ }).hover()
  await untilQuiet(page)
  const opening = await watch(page, async () => {
    await page.mouse.down()
    await page.mouse.up()
    await page.waitForTimeout(1000)
  })
  await page.getByPlaceholder('Search models').focus()
  const filtering = await watch(page, async () => {
    // Six characters are typed and six deleted, so the list is filtered down and then back to its
    // full length.
    await page.keyboard.type('way-19', { delay: 150 })
    for (let key = 0; key < 6; key++) await page.keyboard.press('Backspace', { delay: 150 })
  })
  // Both sets come from `watch`; with the same names in one object, the second would overwrite the
  // first.
  return { ...under('opening', opening), ...under('filtering', filtering) }
}

async function memories(count: number) {
  await control('memories', { bot: 'mira', count })
  const page = await open('/settings/bots/mira')
  await untilQuiet(page)
  // Kept outside the callback, because it ends when the canvas appears, while the watch goes on
  // for another second.
  let graphMs = 0
  const opening = await watch(page, async () => {
    const start = performance.now()
    await navigate(page, '/settings/bots/mira?tab=memory')
    await page.waitForSelector('[role=img] canvas')
    graphMs = performance.now() - start
    await page.waitForTimeout(1000)
  })
  // The buttons are collected once, before the first click, so the list stays the same while the
  // clicks change the page.
  const filters = await page
    .locator('[data-desktop-preview-overlay] button[aria-pressed]:visible')
    .elementHandles()
  const filtering = await watch(page, async () => {
    for (const filter of filters.toReversed()) await filter.click({ delay: 300 })
  })
  const scrolling = await watch(page, () => wheel(page, 150, 300))
  return {
    graphMs,
    ...under('opening', opening),
    ...under('filtering', filtering),
    ...under('scrolling', scrolling),
  }
}

async function dragTab(count: number) {
  const page = await open('/bot/mira')
  const tabs = page.locator('[data-workbench-header-group-id] [role=tab]')
  // The chats are made through the server's API, one after the other; the reload then brings them
  // into the sidebar.
  for (let number = 1; number <= count; number++) {
    await page.request.post(`${server.url}/api/tavro/bots/${botIds.mira}/sessions`, {
      headers: { 'X-Team-ID': NORTHWIND },
      data: { title: `Chat ${number}` },
    })
  }
  await page.reload()
  const rows = page.locator('[data-slot=sidebar-session-row]')
  // Clicks down the rows until enough tabs are open. Since it counts tabs and not clicks, one that
  // was open from the start counts too.
  for (let row = 0; (await tabs.count()) < count; row++) await rows.nth(row).click({ button: 'middle' })
  await untilQuiet(page)
  await tabs.first().hover({ position: { x: 12, y: 12 } })
  // The drag is prepared outside the watch, with the button already down. The moves then lead
  // along the tabs at the same height, out to the right, and back across the page: 240 steps in
  // all.
  await page.mouse.down()
  return watch(page, async () => {
    const { y } = (await tabs.first().boundingBox())!
    await page.mouse.move(1100, y + 12, { steps: 120 })
    await page.mouse.move(1250, 400, { steps: 40 })
    await page.mouse.move(400, 700, { steps: 80 })
    await page.mouse.up()
    await page.waitForTimeout(300)
  })
}

async function members(count: number) {
  const known = users(server.state)
  const team = teams(server.state).get(NORTHWIND)!
  // The members are written straight into the server's state, before a page is opened. Each gets a
  // copy of a known user with its own id and name, but all share one membership object. With a
  // count of 0 the team stays as it was seeded.
  for (let number = 1; number <= count; number++) {
    const id = `member-${number}`
    known.set(id, { ...known.get(people.tomas)!, id, username: id })
    team.members.set(id, team.members.get(people.tomas)!)
  }
  const page = await open('/settings/about')
  await untilQuiet(page)
  return watch(page, async () => {
    await navigate(page, '/settings/people')
    await page.waitForTimeout(3000)
  })
}

async function growingLog(lines: number) {
  const file = workspacePath(server.state, bots(server.state).get(botIds.atlas)!, '/data/tides.log')
  const line = '2026-03-14T08:15:00Z INFO The gauge at the northern pier reads 4.21 m\n'
  // A line has 70 bytes, so the baseline's 100 lines make 7,000 bytes.
  writeFileSync(file, line.repeat(lines))
  const page = await open('/bot/atlas')
  await callWorkbench(page, 'openFile', '/data/tides.log')
  // The split gives the log a place of its own, so it can stay in view while the draft chat takes
  // the typing.
  await page.getByRole('tab', { name: 'tides.log' }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Split right' }).click()
  await callWorkbench(page, 'openDraftChat')
  await composer(page).focus()
  await page.waitForTimeout(3000)
  // The file grows by a line each second, about a dozen times while the text is typed.
  const growing = setInterval(() => appendFileSync(file, line), 1000)
  const figures = await watch(page, () => page.keyboard.type('and the next thing '.repeat(4), { delay: 170 }))
  clearInterval(growing)
  return figures
}

async function log(lines: number) {
  const page = await open('/settings/bots/mira?tab=apps')
  await button(page, 'Clip cutter').click()
  // The script is set up before `Retry` and held, so its lines come only after `release-script`,
  // inside the watch.
  await control('next-script', { lines, hold: true })
  await button(page, 'Retry').click()
  await untilQuiet(page)
  await button(page, 'Install').click()
  await page.waitForTimeout(500)
  const before = await held(page)
  const figures = await watch(page, async () => {
    await control('release-script')
    await page.waitForSelector('[role=dialog] dt', { timeout: 90_000 })
  })
  // The heap is read again after the watch, so the growth is what the page still holds once the
  // log has arrived.
  return { ...figures, heapGrowthMb: (await held(page)).heapMb - before.heapMb }
}

/**
 * Each baseline plays the same function with a smaller count, so both give the same figure names
 * and can be compared one by one.
 */
export const largeScenes: Record<string, Scene> = {
  models: {
    title: 'a provider with 1,000 models',
    play: () => models(1000),
    baseline: { is: '20 models', play: () => models(20) },
  },
  memories: {
    title: '5,000 memories and their graph of 500',
    play: () => memories(5000),
    baseline: { is: '20 memories', play: () => memories(20) },
  },
  tabs: {
    title: 'dragging one of 30 tabs',
    play: () => dragTab(30),
    baseline: { is: '3 tabs', play: () => dragTab(3) },
  },
  members: {
    title: 'opening a team of 300',
    play: () => members(300),
    baseline: { is: 'of 8', play: () => members(0) },
  },
  'growing-log': {
    title: 'typing beside a log of 15 MB that grows',
    play: () => growingLog(200_000),
    baseline: { is: 'one of 7 kB', play: () => growingLog(100) },
  },
  log: {
    title: 'a log of 100,000 lines',
    play: () => log(100_000),
    baseline: { is: '100 lines', play: () => log(100) },
  },
}
