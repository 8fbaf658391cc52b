/**
 * Plays each place with a failed call, a lost answer, an expired session and no network, by mouse and by keyboard, and
 * prints whether the user can go on from there: `npx tsx tests/screens/ways-on.ts [PART OF A NAME ...]` with the built
 * page.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, Locator, Page } from 'playwright-core'
import { launchBrowser, startTestServer, type TestServer } from '../support/browser'
import { control } from './program'

/**
 * A text to type. `field` is the accessible name of the textbox, except for the value 'mcp', which
 * `find` and `play` take as the code editor in the dialog.
 */
type Field = { field: string | RegExp; text: string }
/** The context menu of a row in the file tree. */
type Menu = { menuOf: string }
/**
 * A string or a pattern names a button or a menu item: the string has to be the whole name, while
 * a pattern may match a part of it. A function gives the locator for everything else, such as a
 * switch or a button that has to be looked for in the dialog.
 */
type Step = string | RegExp | ((page: Page) => Locator) | Field | Menu
/**
 * One action of a user. `prepare` plays all steps but the last as mere preparation, and `findCall`
 * and `tryOut` then play the last one themselves, without and with a fault.
 */
interface Place {
  path: string
  /** The last step makes the call that goes wrong. */
  steps: Step[]
  /** The step that the failure itself offers, such as "Retry". */
  again?: Step
  /** The element that shows success, and how many there must be: one more would mean that the action was done twice. */
  done: (page: Page) => Locator
  /**
   * Counts as 1 if left out. With 0, `done` finds what the action has to remove, and `isDone` also
   * waits until no dialog is open.
   */
  count?: number
}

const bot = (tab: string) => `/settings/bots/atlas?tab=${tab}`
const dialog = (page: Page) => page.locator('[role=dialog], [role=alertdialog]')
const field = (name: string | RegExp, text: string) => ({ field: name, text })
const toggle = (name: string) => (page: Page) => page.getByRole('switch', { name, exact: true })
/** A focused control is only `aria-disabled` while it works, so that it keeps the focus. */
const BUSY = ':is([disabled], [aria-disabled=true])'
/**
 * Finds the switch only when it shows the wanted state and has stopped being busy. A state that is
 * shown ahead of the answer doesn't count as long as the control is disabled.
 */
const toggled = (name: string, checked: boolean) => (page: Page) =>
  page.getByRole('switch', { name, exact: true, checked }).and(page.locator(`:not(${BUSY})`))
const option = (name: string) => (page: Page) => page.getByRole('option', { name, exact: true })
/**
 * Toasts are left out, since a message that repeats the name would be counted along with the
 * element itself, and `isDone` compares the exact number.
 */
const shown = (name: string | RegExp) => (page: Page) =>
  page
    .getByText(name, { exact: true })
    .and(page.locator(':not([inert] *, [data-slot=toaster] *)'))
    .filter({ visible: true })
/**
 * Without `exact`, a string matches any part of the name, in either case: 'Delete' also finds
 * "Delete: Ruth Okafor". Where `count` is 0, all such buttons have to be gone.
 */
const named = (name: string | RegExp) => (page: Page) =>
  page.getByRole('button', { name }).and(page.locator(':not([inert] *)')).filter({ visible: true })

const card = (page: Page, last4: string) => page.locator('[data-payment-method]', { hasText: last4 })

const places: Record<string, Place> = {
  // Screens
  "member's role": {
    path: '/settings/people',
    steps: [(page) => page.getByRole('combobox', { name: 'Role: Tomás Silva' }), option('Admin')],
    done: (page) => page.getByRole('combobox', { name: 'Role: Tomás Silva' }).filter({ hasText: 'Admin' }),
  },
  'end of an invitation': {
    path: '/settings/people',
    steps: [
      'Cancel invitation: mateo.rossi@harbour.test',
      (page) => dialog(page).getByRole('button', { name: 'Cancel invitation' }),
    ],
    done: shown('mateo.rossi@harbour.test'),
    count: 0,
  },
  'end of a membership': {
    path: '/settings/people',
    steps: ['Remove Tomás Silva', 'Remove member'],
    done: named('Remove Tomás Silva'),
    count: 0,
  },
  "team's name": {
    path: '/settings/people',
    steps: ['Edit', field('Display Name', 'Southwind'), 'Confirm'],
    done: (page) => page.getByRole('main').last().getByText('Southwind', { exact: true }),
  },
  "profile's name": {
    path: '/settings/profile',
    steps: ['Edit', field('Display Name', 'Elena K.'), 'Confirm'],
    done: (page) => page.getByRole('main').last().getByText('Elena K.', { exact: true }),
  },
  'link code': {
    path: '/settings/profile',
    steps: ['Get Link Code'],
    done: (page) => page.getByRole('main').last().locator('code').filter({ visible: true }),
  },
  'connected account': {
    path: '/settings/profile',
    steps: ['Disconnect: Elena', 'Disconnect'],
    done: named('Disconnect: Elena'),
    count: 0,
  },
  'voice provider': {
    path: '/settings/providers?tab=voice',
    steps: ['Deepgram Speech', toggle('Enable')],
    done: toggled('Enable', true),
  },
  'search provider': {
    path: '/settings/providers?tab=web-search',
    steps: ['Brave', field('Name', 'Brave two'), 'Save Changes'],
    done: (page) => page.getByRole('heading', { name: 'Brave two', level: 1 }),
  },
  'search provider deletion': {
    path: '/settings/providers?tab=web-search',
    steps: ['Brave', 'Delete', 'Confirm'],
    done: named('Delete'),
    count: 0,
  },
  'channel settings': {
    path: bot('channels'),
    steps: [/^Discord/, field('Bot Token', 'another-token'), 'Save Settings'],
    // Saving adds no element to look for, so the button itself has to tell: it is done when it is
    // disabled without being `aria-busy`. While the save runs, `aria-busy` keeps it from matching.
    done: (page) => named('Save Settings')(page).and(page.locator(`${BUSY}:not([aria-busy=true])`)),
  },
  'channel member': {
    path: bot('access'),
    steps: ['Delete: Ruth Okafor', 'Delete'],
    done: named('Delete: Ruth Okafor'),
    count: 0,
  },
  "member's chat access": {
    path: bot('access'),
    steps: [(page) => page.getByRole('group', { name: 'Ruth Okafor' }).getByRole('checkbox').first()],
    done: (page) =>
      page
        .getByRole('group', { name: 'Ruth Okafor' })
        .getByRole('checkbox', { name: 'Chat', checked: false })
        .and(page.locator(`:not(${BUSY})`)),
  },
  'tool approval': {
    path: bot('advanced'),
    steps: [toggle('Tool approval')],
    done: toggled('Tool approval', true),
  },
  'model switch': {
    path: '/settings/providers?tab=models',
    steps: [
      /^OpenAI ?api/,
      (page) => page.getByRole('group', { name: 'o4-mini' }).getByRole('switch', { name: 'Enable model' }),
    ],
    done: (page) =>
      page
        .getByRole('group', { name: 'o4-mini' })
        .getByRole('switch', { name: 'Enable model', checked: false })
        .and(page.locator(`:not(${BUSY})`)),
  },
  "bot's name": {
    path: bot('general'),
    steps: [
      'Edit: Name',
      field('Name', 'Atlas two'),
      (page) => page.getByRole('textbox', { name: 'Name', exact: true }),
    ],
    // Looks at the heading, since the text field holds "Atlas two" from the typing alone, whether
    // it was saved or not. The last step is that field: `aim` submits it by Enter or by a press
    // beside it.
    done: (page) => page.getByRole('heading', { name: 'Atlas two', level: 2 }),
  },

  renewal: {
    path: '/settings/billing',
    steps: ['Cancel renewal', (page) => dialog(page).getByRole('button', { name: 'Cancel renewal' })],
    done: named('Resume renewal'),
  },
  'default card': {
    path: '/settings/billing',
    steps: [(page) => card(page, '4444').getByRole('button', { name: /^Set default/ })],
    done: (page) => card(page, '4444').getByText('Default', { exact: true }),
  },
  'end of a card': {
    path: '/settings/billing',
    steps: [
      (page) => card(page, '4444').getByRole('button', { name: /^Delete/ }),
      (page) => dialog(page).getByRole('button', { name: 'Delete' }),
    ],
    done: (page) => card(page, '4444'),
    count: 0,
  },
  overage: {
    path: '/settings/billing',
    steps: [(page) => page.getByRole('switch', { name: /overage/ })],
    done: (page) =>
      page.getByRole('switch', { name: /overage/, checked: true }).and(page.locator(`:not(${BUSY})`)),
  },
  'desktop switch': {
    path: bot('advanced'),
    steps: [toggle('Desktop')],
    done: toggled('Desktop', false),
  },

  'sign-in of a provider': {
    path: '/settings/providers?provider=source:github-copilot',
    steps: ['Connect'],
    done: shown(/^\w{4}-\w{4}$/),
  },

  // Dialogs
  'new provider': {
    path: '/settings/providers?tab=models',
    steps: [
      'Add',
      field('Name', 'Harbour'),
      field('API Key', 'key'),
      field('Base URL', 'https://models.harbour.test/v1'),
      'Add Provider',
    ],
    done: named(/Harbour/),
  },
  'bot deletion': {
    path: bot('general'),
    steps: [
      'Delete',
      field(/To confirm/, 'atlas'),
      (page) => dialog(page).getByRole('button', { name: 'Delete' }),
    ],
    done: (page) => page.getByRole('heading', { name: 'Atlas', level: 2 }),
    count: 0,
  },
  'new folder': {
    path: '/bot/mira',
    steps: [
      'New folder',
      field('Name', 'harbour-plans'),
      (page) => dialog(page).getByRole('button', { name: 'New folder' }),
    ],
    done: (page) => page.getByRole('group', { name: 'harbour-plans' }),
  },
  'access rule': {
    path: bot('access'),
    steps: [/Advanced rules/, 'Add to Whitelist', (page) => dialog(page).getByText('DMs'), 'Save and Enable'],
    done: (page) => page.getByRole('group', { name: 'Everyone' }),
  },
  invitation: {
    path: '/settings/people',
    steps: ['Invite member', field('Email', 'ines@harbour.test'), 'Send invite'],
    done: shown('ines@harbour.test'),
  },
  'new memory': {
    path: bot('memory'),
    steps: ['New Memory', field('Content', 'Berth nine is closed.'), 'Confirm'],
    done: shown('6 Memories'),
  },
  'import of MCP servers': {
    path: bot('mcp'),
    steps: [
      'Import',
      field('mcp', '{"mcpServers":{"customs":{"command":"customs-mcp"}}}'),
      (page) => dialog(page).getByRole('button', { name: 'Import' }),
    ],
    done: named(/^customs/),
  },
  'feedback ticket': {
    path: '/bot/mira',
    steps: [
      /Open account and team menu/,
      'Support',
      'Feedback',
      field('Subject', 'The crane stands still'),
      field('Details', 'Since noon.'),
      'Send feedback',
    ],
    done: (page) => dialog(page).getByText('The crane stands still'),
  },
  snapshot: {
    path: bot('container'),
    steps: ['Manage', field('New snapshot', 'Before the storm'), 'Create'],
    // `getByText` doesn't see what was typed into a field, so the name counts only once the dialog
    // lists it.
    done: (page) => dialog(page).getByText('Before the storm'),
  },
  rollback: {
    path: bot('container'),
    steps: [
      'Manage',
      'Create',
      (page) => dialog(page).getByRole('button', { name: 'Rollback' }).first(),
      (page) => dialog(page).getByRole('button', { name: 'Confirm' }),
    ],
    // The separator in the pattern keeps the "Rollback" buttons of the same dialog from matching.
    done: (page) => dialog(page).getByText(/^Rollback · /),
  },
  'reply to a ticket': {
    path: '/bot/mira',
    steps: [
      /Open account and team menu/,
      'Support',
      'Feedback',
      (page) => page.getByRole('tab', { name: /^History/ }),
      (page) => dialog(page).locator('[data-ticket-id]').first(),
      field('Reply', 'Since noon.'),
      /^Send/,
    ],
    done: (page) => page.getByRole('article', { name: 'You' }).filter({ hasText: 'Since noon.' }),
  },
  connector: {
    path: bot('apps'),
    steps: ['Room finder', toggle('Connector enabled')],
    done: toggled('Connector enabled', false),
  },
  'end of a connector': {
    path: bot('apps'),
    steps: ['Room finder', 'Disconnect', (page) => dialog(page).getByRole('button', { name: 'Disconnect' })],
    done: named('Disconnect'),
    count: 0,
  },
  'connect a computer': {
    path: '/settings/runtimes',
    steps: ['Connect computer'],
    done: (page) => dialog(page).getByText(/tavro-cloud-runtime enroll/),
  },
  'new model': {
    path: '/settings/providers?tab=models',
    steps: [
      /^OpenAI ?api/,
      'Add Model',
      field('Model ID', 'harbour-1'),
      (page) => dialog(page).getByRole('button', { name: 'Add Model' }),
    ],
    done: (page) => page.getByRole('group', { name: 'harbour-1' }),
  },
  'install of an app': {
    path: '/settings/zindra/tavro/sheets',
    steps: [
      'Install to Bot',
      (page) => page.getByRole('combobox', { name: 'Select a bot' }),
      option('Atlas'),
      'Install',
    ],
    again: 'Retry',
    // `first()` holds the count at 1 even if several lines say so. Without it, two matches would
    // fail the comparison with `count`.
    done: (page) =>
      dialog(page)
        .getByText(/^(Done|Installed)/)
        .first(),
  },
  backup: {
    path: bot('general'),
    steps: ['Export Bot', 'Export'],
    done: dialog,
    count: 0,
  },
  'stop of a workspace': {
    path: bot('container'),
    steps: ['Stop', (page) => dialog(page).getByRole('button', { name: 'Stop' })],
    done: named('Start'),
  },

  // What a bot has
  'new agent': {
    path: bot('agents'),
    steps: [
      'Add External Agent',
      field('Name', 'Harbour pilot'),
      (page) => dialog(page).getByRole('button', { name: 'Add External Agent' }),
    ],
    done: named('Edit: Harbour pilot'),
  },
  'end of an agent': {
    path: bot('agents'),
    steps: [
      'Actions: Harbour reviewer',
      'Delete',
      (page) => dialog(page).getByRole('button', { name: /Delete|Confirm/ }),
    ],
    done: named('Edit: Harbour reviewer'),
    count: 0,
  },
  'agent switch': {
    path: bot('agents'),
    steps: [toggle('Harbour reviewer')],
    done: toggled('Harbour reviewer', false),
  },
  'new MCP server': {
    path: bot('mcp'),
    steps: ['New Server', field('Name', 'Customs'), field('Command', 'customs-mcp'), 'Create Server'],
    done: named('Save'),
  },
  'MCP server': {
    path: bot('mcp'),
    steps: [/^Berth database/, field('Command', 'berth-two'), 'Save'],
    done: (page) => named('Save')(page).and(page.locator(`${BUSY}:not([aria-busy=true])`)),
  },
  'end of an MCP server': {
    path: bot('mcp'),
    steps: [/^Berth database/, 'Delete', 'Confirm'],
    done: named(/^(Berth database|Delete)/),
    count: 0,
  },
  'new schedule': {
    path: '/bot/atlas',
    steps: ['Schedule', 'New Task', field('Task Name', 'Tides'), field('Command', 'Read them'), 'Create'],
    done: named(/^Tides/),
  },
  'schedule switch': {
    path: '/bot/atlas',
    steps: ['Schedule', toggle('Enable Task: Nightly tests')],
    done: toggled('Enable Task: Nightly tests', false),
  },
  'end of a schedule': {
    path: '/bot/atlas',
    steps: [
      'Schedule',
      'Actions: Nightly tests',
      'Delete',
      (page) => dialog(page).getByRole('button', { name: 'Delete' }),
    ],
    done: named('Actions: Nightly tests'),
    count: 0,
  },
  'removal of an app': {
    path: bot('apps'),
    steps: [
      'Actions: Issue keeper',
      'Uninstall',
      (page) => dialog(page).getByRole('button', { name: 'Uninstall' }),
    ],
    again: 'Retry',
    done: (page) => dialog(page).getByText('Done').first(),
  },
  'update of an app': {
    path: '/settings/bots/mira?tab=apps&app=tavro/sheets',
    steps: [(page) => page.getByRole('button', { name: /^Update: / }).first(), 'Update 2 items'],
    again: 'Retry',
    done: (page) => dialog(page).getByText('Done').first(),
  },
  'workspace limits': {
    path: bot('container'),
    steps: ['Edit', field('CPU cores', '3'), 'Save limits'],
    done: shown('Resource limits need a rebuild'),
  },
  'end of a workspace': {
    path: bot('container'),
    steps: ['Delete', (page) => dialog(page).getByRole('button', { name: 'Delete' })],
    done: shown(/No workspace/),
  },

  // Files
  'new file': {
    path: '/bot/atlas',
    steps: ['Files', 'New File', field(/name/i, 'tides.txt'), 'Confirm'],
    done: (page) => page.getByRole('treeitem', { name: 'tides.txt' }),
  },
  'renamed file': {
    path: '/bot/atlas',
    steps: ['Files', { menuOf: 'harbour' }, 'Rename', field(/name/i, 'port'), 'Confirm'],
    done: (page) => page.getByRole('treeitem', { name: 'port' }),
  },
  'end of a file': {
    path: '/bot/atlas',
    steps: [
      'Files',
      { menuOf: 'harbour' },
      'Delete',
      (page) => dialog(page).getByRole('button', { name: 'Delete' }),
    ],
    done: (page) => page.getByRole('treeitem', { name: 'harbour' }),
    count: 0,
  },
}

const FAULTS = ['fails', 'answer lost', 'session ends', 'offline'] as const
const HANDS = ['mouse', 'keyboard'] as const
type Hand = (typeof HANDS)[number]

/**
 * `typeof` can't tell a field from a pattern, since a RegExp is an object as well. The key
 * decides.
 */
const isField = (step: Step): step is Field => typeof step === 'object' && 'field' in step

const isMenu = (step: Step): step is Menu => typeof step === 'object' && 'menuOf' in step

/**
 * Turns a step into a locator without waiting for it, so that `furthestStep` can ask what is
 * visible right now. Where several buttons or fields match, the last in the document is taken,
 * which favours what the page adds at its end. A row of the file tree has no such choice and must
 * match once.
 */
function find(page: Page, step: Step): Locator {
  if (isMenu(step)) return page.getByRole('treeitem', { name: step.menuOf })
  if (typeof step === 'function') return step(page).last()
  if (isField(step)) {
    // 'mcp' is a marker and no label. It stands for the first editor in the dialog, in whichever
    // of these forms it comes.
    if (step.field === 'mcp') return dialog(page).locator('.cm-content, textarea, [role=textbox]').first()
    return page
      .getByRole('textbox', { name: step.field, exact: typeof step.field === 'string' })
      .filter({ visible: true })
      .last()
  }
  const wanted = { name: step, exact: typeof step === 'string' }
  return page
    .getByRole('button', wanted)
    .or(page.getByRole('menuitem', wanted))
    .and(page.locator(':not([inert] *)'))
    .filter({ visible: true })
    .last()
}

/**
 * Describes the focused element for the notes, such as "button Delete": the tag, then its
 * `aria-label` or else the first 30 characters of its text. When a focused element is removed, the
 * focus falls back to the body, which is reported as 'nothing' and which `wayByKeyboard` notes as
 * lost.
 */
const focused = (page: Page) =>
  page.evaluate(() => {
    const element = document.activeElement
    if (!element || element === document.body) return 'nothing'
    return `${element.tagName.toLowerCase()} ${element.getAttribute('aria-label') ?? element.textContent?.trim().slice(0, 30) ?? ''}`
  })

/** Presses Tab until the target has the focus. Answers how many times that took. */
async function reach(page: Page, target: Locator) {
  // A target that can't be evaluated, for instance because it has gone, counts as not focused
  // instead of ending the run.
  const isThere = () => target.evaluate((element) => element === document.activeElement).catch(() => false)
  // Answers 0 if the focus is there already. The limit ends the search where Tab goes round in a
  // circle without meeting the target, and -1 stands for that.
  for (let tabs = 0; tabs < 60; tabs++) {
    if (await isThere()) return tabs
    await page.keyboard.press('Tab')
  }
  return -1
}

/**
 * Moves the pointer or the focus to the control, and answers a function that presses it at once: the page may have
 * changed by then.
 */
async function aim(page: Page, step: Step, hand: Hand) {
  const target = find(page, step)
  await target.waitFor({ timeout: 60_000 })
  // Takes an `input` by its tag and the rest by the `role` attribute as written. An element
  // without the attribute counts as a button. The result decides below how the mouse aims and
  // which key presses.
  const role = await target.evaluate((element) =>
    element.matches('input') ? 'input' : (element.getAttribute('role') ?? 'button'),
  )
  if (hand === 'mouse') {
    if (role === 'input') {
      // A press beside the field submits it.
      await target.click({ timeout: 15_000 })
      // The click has put the focus into the field. The pointer now goes to the middle of the
      // window, 10 px above the lower edge of its 800, so that the press to come takes the focus
      // away again.
      await page.mouse.move(640, 790)
    } else await target.hover({ timeout: 15_000 })
    // Unlike `click`, these two don't look for the control again or wait until it is enabled. The
    // press falls on whatever is under the pointer by then.
    return async () => {
      await page.mouse.down()
      await page.mouse.up()
    }
  }
  await target.focus()
  // Space toggles a switch or a checkbox, which Enter need not do. An `input` gets Enter, which
  // submits it.
  return () => page.keyboard.press(/switch|checkbox|radio/.test(role) ? 'Space' : 'Enter')
}

/**
 * Plays a whole step with nothing in between. The two hands differ only in how they press: texts
 * are filled in and context menus opened in the same way for both.
 */
async function play(page: Page, step: Step, hand: Hand) {
  if (isMenu(step)) return find(page, step).click({ button: 'right' })
  if (!isField(step)) {
    const press = await aim(page, step, hand)
    return press()
  }
  const target = find(page, step)
  await target.waitFor({ timeout: 60_000 })
  // `fill` replaces the old content, so a step that is repeated gives the same text and not a
  // doubled one.
  if (step.field !== 'mcp') return target.fill(step.text)
  // The editor is written by keys. Selecting everything first makes the text replace what is
  // there, as `fill` does.
  await target.focus()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(step.text)
  // The editor adds closing brackets that the text has already.
  await page.keyboard.press('Control+Shift+End')
  // The selection reaches from the cursor, which stands behind the inserted text, to the end. So
  // this removes just the surplus and leaves the text as it was given.
  await page.keyboard.press('Delete')
}

/** Counts the presses of Tab from where the failure has left the focus. */
async function wayByKeyboard(page: Page, step: Step) {
  const target = find(page, step)
  await target.waitFor({ timeout: 60_000 })
  // Has to be read before `reach`, which moves the focus with its first Tab.
  const from = await focused(page)
  const tabs = await reach(page, target)
  const notes = from === 'nothing' ? ['focus lost'] : []
  // Up to 3 presses pass without a note. With 5 presses from a Delete button, the note reads "5
  // tabs from button Delete".
  if (tabs < 0) notes.push(`unreachable from ${from}`)
  else if (tabs > 3) notes.push(`${tabs} tabs from ${from}`)
  return notes
}

/** A removed toast stays visible for this long. */
const LEAVING_MS = 300

/**
 * Collects what the page tells the user: the visible toasts, alerts and field errors. Line breaks
 * and runs of spaces become one space, so that a toast and an alert inside it with the same words
 * give one text. Empty ones are dropped.
 */
const said = (page: Page) =>
  page.evaluate(() =>
    [...document.querySelectorAll('.tavro-toast, [data-slot=toast], [role=alert], [data-slot=field-error]')]
      .filter((element) => element.checkVisibility({ visibilityProperty: true }))
      .map((element) => (element as HTMLElement).innerText.replace(/\s+/g, ' ').trim())
      .filter((text, index, all) => text && all.indexOf(text) === index),
  )

/**
 * Looks every 100 ms and answers true at the first match, so a state that shows only for a moment
 * is enough. Callers that must not be taken in by one have to look at the messages as well.
 */
async function isDone(page: Page, { done, count = 1 }: Place, timeout: number) {
  const end = Date.now() + timeout
  while (Date.now() < end) {
    // An open dialog hides what lies below it.
    const isHidden = count === 0 && (await dialog(page).count()) > 0
    // The sign-in page shows nothing of the place, so without the check of the address, each place
    // with a `count` of 0 would look done there.
    if (!isHidden && !page.url().includes('/login') && (await done(page).count()) === count) return true
    await page.waitForTimeout(100)
  }
  return false
}

/**
 * The name and the password are asked for one after the other, each sent by Enter. `fill` waits
 * for the password field to appear. At the end, the address has to leave `/login` within 15
 * seconds.
 */
async function signInAgain(page: Page, server: TestServer) {
  await page.locator('#login-identifier').fill('elena@northwind.test')
  await page.keyboard.press('Enter')
  await page.locator('#password').fill(server.state.options.password)
  await page.keyboard.press('Enter')
  await page.waitForURL((url) => !url.pathname.startsWith('/login'), { timeout: 15_000 })
}

/** Prepares the one window for the next place: it forgets everything. A new window would take seconds to start. */
async function prepare(page: Page, server: TestServer, place: Place, hand: Hand) {
  // Drops the listener that `findCall` has added for the previous place, which would otherwise go
  // on collecting calls.
  page.removeAllListeners('request')
  // The old page has to be gone before the storage is cleared, since it could write to it again.
  await page.goto('about:blank')
  const devTools = await page.context().newCDPSession(page)
  const storageTypes = 'cookies,local_storage,indexeddb'
  await devTools.send('Storage.clearDataForOrigin', { origin: server.url, storageTypes })
  await devTools.detach()
  // The plays change the server's data. Without this, what one of them has deleted would be
  // missing in the next, and what it has added would be counted twice.
  await control(server, 'reseed')
  const data = { email: 'elena@northwind.test', password: server.state.options.password }
  // Requests of the context share their cookies with its pages, so this signs the window in
  // without the form. It has to come after the clearing, which takes the cookies away.
  await page.context().request.post(`${server.url}/api/v1/auth/login`, { data, failOnStatusCode: true })
  await page.goto(server.url + place.path)
  // Stops short of the last step, so that the caller can listen or set a fault just before it.
  for (const step of place.steps.slice(0, -1)) await play(page, step, hand)
}

/**
 * Calls that are not taken for the action's own. `work` sets the faults on the first call in the
 * list, so one of these ahead of it would draw them away from the action.
 */
const SIDE_CALL = /ws-ticket|attention|telemetry|read-state|\/ping|visit/

/** Plays the place without a fault, and answers which call the last step makes. */
async function findCall(page: Page, server: TestServer, place: Place) {
  // Has to come before the listener is added: it removes all listeners for requests, and the calls
  // of the earlier steps are not to be counted.
  await prepare(page, server, place, 'mouse')
  const calls: string[] = []
  page.on('request', (request) => {
    const { pathname } = new URL(request.url())
    if (request.method() !== 'GET' && pathname.startsWith('/api/') && !SIDE_CALL.test(pathname))
      calls.push(`${request.method()} ${pathname.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, '*')}`)
  })
  await play(page, place.steps.at(-1)!, 'mouse')
  const isFine = await isDone(page, place, 20_000)
  const texts = await said(page)
  return { isFine, calls, texts }
}

/** The last step that can be played from what the page shows. */
async function furthestStep(page: Page, steps: Step[]) {
  // Looks for about 15 seconds, since the page may still be loading after a sign-in.
  for (let tries = 0; tries < 150; tries++) {
    // Goes backwards, so that as little as possible is repeated. An `again` step stands at the end
    // of the list and therefore comes first.
    for (let index = steps.length - 1; index >= 0; index--)
      if (await find(page, steps[index]!).isVisible()) return index
    await page.waitForTimeout(100)
  }
  // Nothing was found, so everything is played from the beginning.
  return 0
}

/** The first step to repeat: after a new sign-in, the page has forgotten what was typed. */
async function firstToRepeat(page: Page, steps: Step[]) {
  let first = await furthestStep(page, steps)
  // Goes back over the fields right before the step found, as long as they have lost their text.
  // With "Invite member", the field Email and "Send invite", the start is 2. If Email is empty, it
  // becomes 1, and the loop ends at "Invite member", which is no field. If Email still holds its
  // text, it stays 2. The editor has no input value to compare and is taken as filled.
  for (let step = steps[first - 1]; step && isField(step); step = steps[--first - 1])
    if (step.field === 'mcp' || (await find(page, step).inputValue()) === step.text) break
  return first
}

/**
 * Plays the place with one fault and then tries to go on as a user would. The result is 'at once'
 * if a lost answer turned out well without another press, 'second try' if repeating led to
 * success, and 'NOT' otherwise. The notes hold what the page said and what made the way longer.
 */
async function tryOut(page: Page, server: TestServer, place: Place, call: string, fault: string, hand: Hand) {
  await prepare(page, server, place, hand)
  const last = place.steps.at(-1)!
  // Aims before the fault is set. The preparation needs a working server, and the control has to
  // be under the pointer or in focus when things go wrong.
  const press = await aim(page, last, hand)
  if (fault === 'fails') await control(server, 'fail', { call, status: 500 })
  // The order matters, since the first fault that matches applies. The second one stands behind it
  // for further attempts at the same call, so that a repeat by the page itself meets a fault as
  // well, until 'heal'.
  if (fault === 'answer lost') {
    await control(server, 'fail', { call, drop: 'after' })
    await control(server, 'fail', { call, drop: 'before', times: 99 })
  }
  if (fault === 'session ends') await control(server, 'expire')
  // Cuts off just the browser's context. `control` calls the server from this process and goes on
  // working.
  if (fault === 'offline') await page.context().setOffline(true)
  const notes: string[] = []
  await press()
  if (fault === 'session ends') {
    await page.waitForURL(/\/login/, { timeout: 8000 }).catch(() => notes.push('no sign-in page'))
    notes.push(...(await said(page)))
    // Without the sign-in page there is nowhere to sign in again, so the attempt ends here.
    if (!page.url().includes('/login')) return { result: 'NOT', notes }
    await signInAgain(page, server)
    await page.waitForTimeout(1000)
    const left = await said(page)
    if (left.length) notes.push(`after sign-in: ${left}`)
  } else {
    // A change that fails may look successful for a moment.
    const isFine = async (timeout: number) => fault === 'answer lost' && (await isDone(page, place, timeout))
    // Waits up to 10 seconds for the first message or, after a lost answer, for the result. For
    // the other faults `isFine` is false at once, so a message is all that ends the wait early.
    const end = Date.now() + 10_000
    while (Date.now() < end && !(await said(page)).length && !(await isFine(200)))
      await page.waitForTimeout(50)
    // The result of a lost answer may show only once the page has read it anew.
    const isThere = await isFine(1200)
    notes.push(...(await said(page)))
    if (isThere) return { result: 'at once', notes }
  }
  // From here on everything works again, so what fails now is due to the state in which the fault
  // has left the page.
  await control(server, 'heal')
  await page.context().setOffline(false)
  const steps = [...place.steps, ...(place.again ? [place.again] : [])]
  const from = await firstToRepeat(page, steps)
  // Repeating just the last step, or pressing what the failure offers, is the short way and gets
  // no note. With 3 steps and a start at index 1, the note reads "again from step 2/3".
  if (from < place.steps.length - 1) notes.push(`again from step ${from + 1}/${place.steps.length}`)
  // Has to come before the steps are played, since they put the focus on their targets directly
  // and would hide where it was.
  if (hand === 'keyboard') notes.push(...(await wayByKeyboard(page, steps[from]!)))
  // `from` equals the number of steps only when the `again` step was the one found, and then it is
  // played alone.
  for (const step of from < place.steps.length ? place.steps.slice(from) : [place.again!])
    await play(page, step, hand)
  const isFine = await isDone(page, place, 20_000)
  await page.waitForTimeout(LEAVING_MS)
  const left = await said(page)
  if (left.length) notes.push(`then: ${left.join(' / ')}`)
  return { result: isFine ? 'second try' : 'NOT', notes }
}

const wanted = process.argv.slice(2)
/**
 * The queue that all workers share. Each takes its next place with `shift`, which can't be
 * interrupted, so no place is played by two of them. The places listed last come first.
 */
const rows = Object.entries(places)
  .reverse()
  .filter(([name]) => !wanted.length || wanted.some((part) => name.includes(part)))
const shots = mkdtempSync(join(tmpdir(), 'ways-on-'))
console.log(`Screenshots of what did not go on: ${shots}`)
/**
 * Builds the file's name from the parts: "new folder", "mouse" and "fails" give
 * `new_folder-mouse-fails.png`.
 */
const shoot = (page: Page, ...names: string[]) =>
  page.screenshot({ path: join(shots, `${names.join('-').replaceAll(' ', '_')}.png`) })
/**
 * Playwright's errors bring a long call log, so the first 4 lines, cut to 300 characters, have to
 * do for a line of output.
 */
const brief = (failure: unknown) => String(failure).split('\n').slice(0, 4).join(' ').slice(0, 300)

/**
 * Works through the queue with a server and a window of its own, until no place is left. Faults
 * and reseeding act on a whole server, so two workers on one would disturb each other.
 */
async function work(browser: Browser) {
  const server = await startTestServer()
  // A new window for each server keeps the sessions of one from the others.
  const context = await browser.newContext({
    viewport: { width: 1280, height: 800 },
    reducedMotion: 'reduce',
  })
  const page = await context.newPage()
  for (let row = rows.shift(); row; row = rows.shift()) {
    const [name, place] = row
    try {
      const { isFine, calls, texts } = await findCall(page, server, place)
      console.log(`${name}: ${isFine ? 'done' : 'NOT DONE'} by ${calls.join(', ')} ${texts.join(' / ')}`)
      // A place that doesn't work even without a fault, or makes no call that could fail, gives
      // nothing to try out. It is reported with a picture and left.
      if (!isFine || !calls[0]) {
        await shoot(page, name)
        continue
      }
      // 2 hands and 4 faults make 8 attempts for each place. Every one begins with `prepare`, so
      // after one that breaks off, the next can still be played.
      for (const hand of HANDS)
        for (const fault of FAULTS)
          try {
            const { result, notes } = await tryOut(page, server, place, calls[0], fault, hand)
            console.log(`${name}, ${hand}, ${fault}: ${result} | ${notes.join(' | ')}`)
            if (result === 'NOT') await shoot(page, name, hand, fault)
          } catch (failure) {
            console.log(`${name}, ${hand}, ${fault}: BROKE | ${brief(failure)}`)
            await shoot(page, name, hand, fault)
          }
    } catch (failure) {
      // An error in `findCall` ends up here: without a known call, the faults of this place are
      // skipped, and the worker takes the next one.
      console.log(`${name}: BROKE ${brief(failure)}`)
      await shoot(page, name)
    }
  }
  await server.close()
}
const browsers = await Promise.all([launchBrowser(), launchBrowser()])
// Lists each of the 2 browsers three times, which makes 6 workers at once.
await Promise.all([...browsers, ...browsers, ...browsers].map(work))
await Promise.all(browsers.map((browser) => browser.close()))
// Ends the process even if something still holds it open. The code is 0 whatever the results are,
// so they have to be read from the output.
process.exit(0)
