import { nextTick } from 'vue'
import { beforeEach, describe, expect, it } from 'vitest'
import { i18nReady } from '@/i18n'
import { findGroupOfTab } from '@/workbench'
import { draw } from '@/workbench/workbench.fixtures'
import { saveInputDraft } from '../chat/input-drafts'
import {
  createTestChat,
  createTestWorkbench,
  freshWorkbench,
  type TestChat,
  type TestMedia,
  type TestWorkbench,
} from './workspace-tabs.fixtures'

let world: TestChat
let workbench: TestWorkbench
let media: TestMedia

beforeEach(async () => {
  await i18nReady
  ;({ media, world, workbench } = freshWorkbench())
})

/** The layout with each chat as its session, "new" for one that was not sent yet. */
const chats = () =>
  draw(workbench.workbench).replace(/chat:\d+/g, (id) => {
    const target = workbench.workbench.tabs[id]?.target
    return (target?.kind === 'chat' && target.sessionId) || 'new'
  })
const groupOf = (tabId: string) => findGroupOfTab(workbench.workbench.root, tabId)!
const open = (sessionId: string, title?: string) => workbench.openSessionChat({ sessionId, title })
const pin = (sessionId: string) => workbench.openSessionChatPinned({ sessionId })

describe('opening a session', () => {
  it('uses one provisional tab until the person writes in it', async () => {
    open('a', 'First')
    open('b')
    expect(chats()).toBe('b*')
    expect(workbench.resolveTabTitle('chat:1')).toBe('Untitled Session')
    await world.signal('userSentInSession', { id: 'b', botId: 'mira', viewId: 'chat:1', wasDraft: false })
    open('c')
    expect(chats()).toBe('b c*')
  })

  it('goes to the tab that shows it, wherever that is', () => {
    pin('a')
    workbench.splitGroup(workbench.activeGroupId!, 'right')
    open('b')
    open('a')
    expect(chats()).toBe('[new a* | b*]')
    expect(world.chat).toMatchObject({ sessionId: 'a', focusedViewId: 'chat:2' })
  })

  it('stays in the group of the chat that led to it', () => {
    pin('a')
    workbench.splitGroup(workbench.activeGroupId!, 'right')
    pin('b')
    const ask = (expectedSessionId: string) =>
      workbench.openSessionChatFromView({ viewId: 'chat:4', sessionId: 'a', expectedSessionId })
    ask('another')
    expect(chats()).toBe('[new a* | a b*]')
    workbench.closeTab('chat:3')
    workbench.moveTab('chat:4', workbench.activeGroupId!, 'right')
    expect(chats()).toBe('[new a* | b*]')
    ask('b')
    expect(chats()).toBe('[new a* | b a*]')
  })

  it('in the background leaves alone what is on screen', async () => {
    open('a')
    const options = { viewId: 'chat:1', sessionId: 'b', activate: false }
    workbench.openSessionChatFromView(options)
    expect(chats()).toBe('a* b')
    expect(world.chat.sessionId).toBe('a')
  })

  it('of a subagent happens beside the main chat', async () => {
    pin('a')
    workbench.openSubagentSession({ sessionId: 'helper' })
    expect(chats()).toBe('[new a* | helper*]')
    workbench.activateTab('chat:2')
    workbench.openSubagentSession({ sessionId: 'second' })
    expect(chats()).toBe('[new a* | helper second*]')
    await media.setCompact(true)
    workbench.openSubagentSession({ sessionId: 'third' })
    expect(chats()).toBe('[new a* | helper second third*]')
  })
})

describe('a new chat', () => {
  it('is opened once, in a group if one is named', () => {
    pin('a')
    workbench.openDraftChat()
    expect(chats()).toBe('new* a')
    expect(world.chat.sessionId).toBeNull()
    workbench.openSubagentSession({ sessionId: 'b' })
    workbench.openDraftChat({ groupId: workbench.activeGroupId })
    expect(chats()).toBe('[new* a | b new*]')
  })

  it('is another one while the first message of the open one is on its way', () => {
    world.chat.sendingViewId = 'chat:1'
    workbench.openDraftChat()
    workbench.openDraftChat()
    expect(chats()).toBe('new new*')
  })

  it('becomes the session that its first message makes', async () => {
    const { signal } = world
    await signal('draftPromoted', { botId: 'mira', viewId: 'chat:1', sessionId: 'a' })
    expect(chats()).toBe('a*')
    await signal('userSentInSession', { id: 'a', botId: 'mira', viewId: 'chat:1', wasDraft: true })
    expect(groupOf('chat:1').previewTabId).toBeNull()
    await signal('draftPromoted', { botId: 'mira', viewId: 'chat:1', sessionId: 'late' })
    await signal('userSentInSession', { id: 'b', botId: 'juno', viewId: 'chat:1', wasDraft: true })
    expect(chats()).toBe('a*')
  })

  it('becomes its session also while the person is with another bot', async () => {
    pin('a')
    workbench.openDraftChat()
    const viewId = workbench.activeId!
    await world.selectBot('juno')
    await world.signal('draftPromoted', { botId: 'mira', viewId, sessionId: 'b' })
    await world.selectBot('mira')
    expect(chats()).toBe('b* a')
  })

  it('keeps its name after a look at another bot, before the chats are listed again', async () => {
    const other = createTestChat()
    let title = 'Berths'
    other.chat.knownSessionSummary = (id) => (title ? { id, bot_id: 'mira', type: 'chat', title } : null)
    const tabs = createTestWorkbench(other)
    const id = tabs.activeId!
    await other.signal('draftPromoted', { botId: 'mira', viewId: id, sessionId: 'a' })
    await other.signal('userSentInSession', { id: 'a', botId: 'mira', viewId: id, wasDraft: true })
    title = ''
    await other.selectBot('juno')
    await other.selectBot('mira')
    expect(tabs.resolveTabTitle(id)).toBe('Berths')
  })

  it.each([
    ['in the same tab, when that is provisional', open, 'new*'],
    ['beside a tab that stays', pin, 'new* a'],
  ])('asked for in a composer opens %s', async (_name, openAs, expected) => {
    openAs('a')
    await world.signal('draftViewRequested', {
      botId: 'mira',
      viewId: workbench.activeId!,
      expectedSessionId: 'a',
      input: null,
      activate: true,
    })
    expect(chats()).toBe(expected)
    expect(world.chat).toMatchObject({ sessionId: null, focusedViewId: workbench.activeId })
  })
})

describe('a deleted session', () => {
  const remove = (id: string, composerScope?: string) =>
    world.signal('deletedSession', { id, botId: 'mira', composerScope })

  it('loses its tabs and never comes back', async () => {
    open('a')
    pin('b')
    await remove('a')
    expect(chats()).toBe('b*')
    await remove('b')
    expect(chats()).toBe('new*')
    expect(world.chat.sessionId).toBeNull()
    open('a')
    pin('b')
    expect(chats()).toBe('new*')
  })

  it('returns the composer that made it to a new chat', async () => {
    pin('a')
    workbench.splitGroup(workbench.activeGroupId!, 'right')
    await remove('a', 'mira:chat:2')
    expect(chats()).toBe('new new*')
  })

  it('that somebody else deleted loses its tabs too, but for one that holds a message for it', async () => {
    for (const id of ['a', 'b', 'c', 'd']) pin(id)
    const goneElsewhere = (id: string) =>
      world.signal('deletedSession', { id, botId: 'mira', isGoneElsewhere: true })
    await goneElsewhere('a')
    expect(chats()).toBe('new b c d*')
    saveInputDraft({ key: 'mira:chat:3', botId: 'mira', sessionId: 'b' }, { text: 'Half a thought' })
    await goneElsewhere('b')
    world.chat.sendingViewId = 'chat:4'
    await goneElsewhere('c')
    expect(chats()).toBe('new new new d*')
  })
})

describe('what the window had selected', () => {
  const loadChats = async (sessionId: string) => {
    world.chat.loadingChats = true
    world.chat.sessionId = sessionId
    await nextTick()
    world.chat.loadingChats = false
    await nextTick()
  }

  it('shows in the new chat', async () => {
    await loadChats('a')
    expect(chats()).toBe('a*')
  })

  it('does not take the front from a tab that was opened while the chats loaded', async () => {
    world.chat.loadingChats = true
    await nextTick()
    workbench.openFilePinned('/data/notes.md')
    await loadChats('a')
    expect(workbench.activeId).toBe('file:/data/notes.md')
    expect(world.chat.sessionId).toBeNull()
  })
})

it.each([
  ['in the place of its chat', () => open('a'), 'fork* terminal:1'],
  ['in a tab of its own', () => pin('a'), 'fork* a terminal:1'],
])('shows the fork that opened %s behind a terminal', async (_, openSource, expected) => {
  openSource()
  const fork = {
    botId: 'mira',
    viewId: workbench.activeId!,
    expectedSessionId: 'a',
    sessionId: 'fork',
    title: '',
  }
  workbench.openTerminal()
  await world.signal('forkedSessionRequested', { ...fork, activate: true })
  expect(workbench.activeId).toBe('terminal:1')
  expect(world.chat.sessionId).toBe('fork')
  workbench.requestChatInputFocus()
  expect(chats()).toBe(expected)
})

it('selects no session once its last tab is closed and a file is shown', () => {
  open('a')
  workbench.openDraftChat({ groupId: workbench.activeGroupId })
  workbench.openFilePinned('/data/a.md')
  workbench.openSessionChatPinned({ sessionId: 'b' })
  workbench.activateTab('file:/data/a.md')
  workbench.closeTab('chat:3')
  expect(world.chat.sessionId).toBeNull()
})
