import { nextTick } from 'vue'
import { beforeEach, expect, it } from 'vitest'
import { isTabOf } from '@/workbench'
import { brokenInvariants, draw, type SeededRandom, seededRandom } from '@/workbench/workbench.fixtures'
import { chatTabForSession, chatTabsOf, tabSessionId } from './chat-sessions'
import { WORKBENCH_STORAGE_KEY } from './records'
import {
  createTestChat,
  createTestWorkbench,
  stubMedia,
  type TestChat,
  type TestWorkbench,
} from './workspace-tabs.fixtures'

beforeEach(() => {
  window.localStorage.clear()
  window.sessionStorage.clear()
})

const sessions = ['s1', 's2', 's3', 's4', 's5']
const plain = (value: unknown) => JSON.parse(JSON.stringify(value ?? null))

/** Does something that a user does, or that the chat store reports. */
function act(workbench: TestWorkbench, { chat, signal, selectBot }: TestChat, random: SeededRandom) {
  const { tabs } = workbench.workbench
  const tabId = random.pick([...Object.keys(tabs), 'gone'])
  const groupId = random.pick([workbench.activeGroupId!, workbench.spatialFirstGroupId!, 'gone'])
  const zone = random.pick(['center', 'left', 'right', 'top', 'bottom'] as const)
  const activate = random.chance()
  const sessionId = random.pick(sessions)
  const view = random.pick(chatTabsOf(workbench.workbench))
  const botId = chat.currentBotId!
  const shown = tabSessionId(view)
  const created = `new-${random.below(1e9)}`
  const ofView = { botId, viewId: view?.id ?? '', expectedSessionId: shown ?? '', activate }

  const actions: Record<string, () => unknown> = {
    openSession: () => workbench.openSessionChat({ sessionId, activate, groupId }),
    openPinned: () => workbench.openSessionChatPinned({ sessionId, groupId }),
    openSubagent: () => workbench.openSubagentSession({ sessionId }),
    openDraft: () => workbench.openDraftChat(random.pick([undefined, { groupId }])),
    openDraftBehind: () => workbench.openDraftBehind(),
    openFile: () => workbench.openFile(`/data/${random.below(4)}.md`),
    openToSide: () => workbench.openFileToSide(`/data/${random.below(4)}.md`, groupId),
    openPreview: () => workbench.openPreview(`/data/${random.below(4)}.md`),
    rename: () => workbench.followRename(botId, `/data/${random.below(4)}.md`, `/data/${random.below(4)}.md`),
    openTool: () =>
      random.pick([workbench.openTerminal, workbench.openBrowser, workbench.openDisplay])(groupId),
    split: () => workbench.splitGroup(groupId, random.pick(['right', 'below'])),
    move: () => workbench.moveTab(tabId, groupId, zone),
    activate: () => workbench.activateTab(tabId),
    step: () => workbench.focusAdjacentTab(random.pick([1, -1])),
    pin: () => workbench.pinTab(tabId),
    edit: () => workbench.setFileDirty(tabId, tabs[tabId]?.target.kind === 'file' && activate),
    close: () => workbench.closeTab(tabId),
    closeOthers: () => workbench.closeOtherTabs(groupId, tabId),
    decide: () => workbench.resolvePendingClose(random.pick(['cancel', 'discard'])),
    showChat: () => workbench.activateChatPanel(),
    selectBot: () => selectBot(random.pick(['mira', 'juno'])),
    send: async () => {
      if (!view) return
      if (!shown) await signal('draftPromoted', { botId, viewId: view.id, sessionId: created })
      if (!shown && workbench.activeId === view.id) chat.selectSession(created)
      await signal('userSentInSession', { id: shown ?? created, botId, viewId: view.id, wasDraft: !shown })
    },
    newCommand: () =>
      signal('draftViewRequested', {
        ...ofView,
        activate: chat.focusedViewId === view?.id,
        expectedSessionId: shown,
        input: null,
      }),
    fork: () => shown && signal('forkedSessionRequested', { ...ofView, sessionId: created, title: '' }),
    // Sessions that are opened again and again stay: a deleted session never comes back.
    deleteSession: () =>
      shown?.startsWith('new-') && signal('deletedSession', { id: shown, botId, composerScope: undefined }),
    reloadList: async () => {
      chat.loadingChats = true
      await nextTick()
      chat.loadingChats = false
    },
  }
  const [name, run] = random.pick(Object.entries(actions))
  return { name, run }
}

// `WORKBENCH_SEED` plays a fresh order.
it.each([1, 2, 3, Number(process.env.WORKBENCH_SEED ?? 4)])(
  'layout, chat and storage agree whatever happens (seed %i)',
  async (seed) => {
    stubMedia()
    const random = seededRandom(seed)
    const world = createTestChat()
    const workbench = createTestWorkbench(world)
    const { chat } = world
    for (let step = 0; step < 300; step++) {
      const { name, run } = act(workbench, world, random)
      await run()
      await nextTick()
      const layout = workbench.workbench
      const where = `${name} at step ${step} of seed ${seed}: ${draw(layout)}`
      const active = layout.tabs[workbench.activeId ?? '']

      expect(brokenInvariants(layout), where).toEqual([])
      expect(active, `${where}: something is shown`).toBeDefined()
      if (isTabOf(active, 'chat')) {
        expect(chat.sessionId, `${where}: the shown chat is selected`).toBe(tabSessionId(active))
        expect(chat.focusedViewId, `${where}: the shown chat has the focus`).toBe(active.id)
      }
      const isHomeless = chat.sessionId && !chatTabForSession(layout, chat.sessionId)
      expect(isHomeless, `${where}: a selected session is shown by some tab`).toBeFalsy()
      const stored = plain(JSON.parse(window.sessionStorage.getItem(WORKBENCH_STORAGE_KEY)!))
      expect(stored[chat.currentBotId!].workbench, `${where}: the layout is stored`).toEqual(plain(layout))
      const unsaved = Object.keys(workbench.fileDirty)
      expect(
        unsaved.filter((id) => !layout.tabs[id]),
        `${where}: unsaved edits have a tab`,
      ).toEqual([])
    }
  },
)
