import { beforeEach, describe, expect, it } from 'vitest'
import { i18nReady } from '@/i18n'
import { findGroupOfTab } from '@/workbench'
import { draw } from '@/workbench/workbench.fixtures'
import { freshWorkbench, type TestChat, type TestMedia, type TestWorkbench } from './workspace-tabs.fixtures'

let world: TestChat
let workbench: TestWorkbench
let media: TestMedia

beforeEach(async () => {
  await i18nReady
  ;({ media, world, workbench } = freshWorkbench())
})

/** The layout without the long paths. */
const shown = () => draw(workbench.workbench).replaceAll('/data/', '')
const activeGroup = () => workbench.activeGroupId!

describe('files', () => {
  it('share one provisional tab until one is edited or kept', () => {
    expect(workbench.openFile(' /data/a.md ')).toBe(true)
    workbench.openFile('/data/b.md')
    expect(shown()).toBe('file:b.md*')
    workbench.setFileDirty('file:/data/b.md', true, 'mira')
    workbench.openFile('/data/c.md')
    workbench.openFilePinned('/data/c.md')
    workbench.openFile('/data/d.md')
    expect(shown()).toBe('file:b.md file:c.md file:d.md*')
  })

  it('open to the side, once', () => {
    workbench.openFileToSide('/data/a.md')
    workbench.openFileToSide('/data/a.md')
    expect(shown()).toBe('[chat:1* | file:a.md*]')
    workbench.openFile('/data/b.md')
    workbench.openFileToSide('/data/a.md')
    expect(shown()).toBe('[chat:1* | [file:b.md* | file:a.md*]]')
  })

  it('have one place for their previews', () => {
    workbench.openPreview('/data/a.md')
    workbench.activateTab('chat:1')
    workbench.openPreview('/data/b.md')
    expect(shown()).toBe('[chat:1* | preview:b.md*]')
  })
})

describe('tools', () => {
  it("open the bot's own addresses only, each once", () => {
    expect(workbench.openBrowserAt('3000')).toBe(true)
    expect(workbench.openBrowserAt('https://127.0.0.1:3000')).toBe(true)
    expect(workbench.openBrowserAt('example.com:3000')).toBe(false)
    expect(shown()).toBe('chat:1 browser:1*')
    expect(workbench.resolveTabTitle('browser:1')).toBe('localhost:3000/')
  })

  it("show the bot's desktop in one tab", () => {
    workbench.openDisplay()
    workbench.splitGroup(activeGroup(), 'right')
    workbench.openDisplay()
    expect(shown()).toBe('chat:1 display:1*')
  })

  it('keep the titles that terminals and schedules report', () => {
    workbench.openTerminal()
    workbench.updateTerminalTitle('terminal:1', ' vim ')
    workbench.updateTerminalTitle('terminal:1', '  ')
    workbench.openSchedule('s1', 'Weekly')
    workbench.openSchedule('s1')
    const titles = () => Object.keys(workbench.workbench.tabs).map(workbench.resolveTabTitle)
    expect(titles()).toEqual(['New Chat', 'vim', 'Weekly'])
    workbench.updateScheduleTitle('schedule:s1', '')
    expect(titles()).toEqual(['New Chat', 'vim', 'Schedule'])
  })
})

it('splits a group with a copy of what it shows', () => {
  workbench.openFilePinned('/data/a.md')
  const group = activeGroup()
  workbench.splitGroup(group, 'right')
  workbench.splitGroup(group, 'below')
  expect(shown()).toBe('[[chat:1 file:a.md* / file:a.md~3*] | file:a.md~2*]')
  workbench.openTerminal(group)
  workbench.splitGroup(group, 'below')
  expect(workbench.activeId).toBe('terminal:2')
})

it('leads every copy of a tab to the new name of its file', () => {
  workbench.openFilePinned('/data/a.md')
  workbench.splitGroup(activeGroup(), 'right')
  workbench.followRename('mira', '/data/a.md', '/data/b.md')
  expect(shown()).toBe('[chat:1 file:b.md* | file:b.md~2*]')
  expect(Object.keys(workbench.workbench.tabs).map(workbench.resolveTabTitle)).toEqual([
    'New Chat',
    'b.md',
    'b.md',
  ])
})

it('steps through the tabs of the group, and in the compact shell through all', async () => {
  workbench.openTerminal()
  workbench.splitGroup(activeGroup(), 'right')
  expect(workbench.focusAdjacentTab(1)).toBe(false)
  await media.setCompact(true)
  expect(workbench.focusAdjacentTab(1)).toBe(true)
  expect(workbench.activeId).toBe('chat:1')
  workbench.focusAdjacentTab(-1)
  expect(workbench.activeId).toBe('terminal:2')
  workbench.openTerminal()
  workbench.moveTab('terminal:2', findGroupOfTab(workbench.workbench.root, 'chat:1')!.id, 'left')
  expect(shown()).toBe('chat:1 terminal:1 terminal:2*')
})

it('shows a folder beside the tabs, and in the compact shell over them', async () => {
  workbench.openFilesAt('/data/docs')
  expect(workbench).toMatchObject({ sidebarView: 'files', workbenchOpen: true, mobileNavOpen: false })
  await media.setCompact(true)
  workbench.openFilesAt('/data/docs')
  expect(workbench.mobileNavOpen).toBe(true)
})

describe('nothing opens', () => {
  const openAll = () => {
    const answers = [workbench.openFile('/data/a.md'), workbench.openBrowserAt('3000')]
    workbench.openTerminal()
    workbench.openDisplay()
    workbench.openSchedule('s')
    workbench.splitGroup('group:1', 'right')
    workbench.openSessionChat({ sessionId: 'a' })
    return answers
  }

  it('before the workbench is on the page', () => {
    workbench.unmountWorkspace()
    expect(openAll()).toEqual([false, false])
    expect(workbench.activeId).toBeNull()
  })

  it("into the former bot's layout while the next one is still to come", () => {
    const before = workbench.workbench
    world.chat.currentBotId = 'juno'
    expect(openAll()).toEqual([false, false])
    expect(workbench.workbench).toBe(before)
  })

  it('without the permission for it, except chats', () => {
    world.chat.bots = [{ id: 'mira', current_user_permissions: ['chat'] }]
    expect(openAll()).toEqual([false, false])
    expect(Object.keys(workbench.workbench.tabs)).toEqual(['chat:1', 'chat:2'])
    workbench.selectSidebarView('files')
    expect(workbench.sidebarView).toBe('sessions')
  })
})
