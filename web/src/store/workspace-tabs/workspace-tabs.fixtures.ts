/** A workbench with a chat that only remembers what is selected. */
import { createPinia, defineStore } from 'pinia'
import { nextTick, reactive, toRef } from 'vue'
import { vi } from 'vitest'
import { COMPACT_SHELL_MEDIA } from '@/utils/environment'
import { useWorkspaceTabsStore, type WorkbenchChat } from './index'

type Writable<Record> = { -readonly [Key in keyof Record]: Record[Key] }
interface TestChatStore extends Writable<WorkbenchChat> {
  focusedViewId: string
  /** The tab whose message is on its way. */
  sendingViewId: string
  bindChatView: () => void
  unbindChatView: () => void
}

type SignalName =
  'draftPromoted' | 'userSentInSession' | 'draftViewRequested' | 'forkedSessionRequested' | 'deletedSession'
type SignalFields<Name extends SignalName> = Omit<NonNullable<WorkbenchChat[Name]>, 'seq'>

const EVERYTHING = ['manage']

export function createTestChat(bots: Record<string, string[]> = { mira: EVERYTHING, juno: EVERYTHING }) {
  let seq = 0
  const deletedIds = new Set<string>()
  const select = (sessionId: string | null) => {
    chat.sessionId = sessionId
  }
  const chat = reactive<TestChatStore>({
    currentBotId: Object.keys(bots)[0] ?? null,
    bots: Object.entries(bots).map(([id, current_user_permissions]) => ({ id, current_user_permissions })),
    loadingChats: false,
    sessionId: null,
    focusedViewId: '',
    sendingViewId: '',
    draftPromoted: null,
    userSentInSession: null,
    draftViewRequested: null,
    forkedSessionRequested: null,
    deletedSession: null,
    isDeletedSession: (_botId, id) => deletedIds.has(id),
    firstSendFor: ({ viewId }): boolean => viewId === chat.sendingViewId,
    hasUnsentInput: (composerScope): boolean => composerScope.endsWith(`:${chat.sendingViewId}`),
    focusChatView(viewId) {
      chat.focusedViewId = viewId
    },
    selectSession: select,
    selectDraft: () => select(null),
    applyDraftViewRequest() {},
    bindChatView() {},
    unbindChatView() {},
    isSessionTentative: () => false,
    knownSessionSummary: () => null,
  })

  async function signal<Name extends SignalName>(name: Name, fields: SignalFields<Name>) {
    Object.assign(chat, { [name]: { ...fields, seq: ++seq } })
    if (chat.deletedSession) deletedIds.add(chat.deletedSession.id)
    await nextTick()
  }

  /** Selects a bot as the chat store does: nothing is selected while its chats load. */
  async function selectBot(botId: string | null) {
    if (botId === chat.currentBotId) return
    chat.currentBotId = botId
    select(null)
    await nextTick()
  }

  return { chat, signal, selectBot }
}

export type TestChat = ReturnType<typeof createTestChat>

/** A page's stores, with that chat in the place of the real one. */
export function createTestPinia({ chat }: TestChat) {
  const pinia = createPinia()
  const members = Object.entries(chat).map(([name, value]) => [
    name,
    typeof value === 'function' ? value : toRef(chat, name as keyof typeof chat),
  ])
  defineStore('chat', () => Object.fromEntries(members))(pinia)
  return { pinia, store: useWorkspaceTabsStore(pinia) }
}

/** The workbench as it is on the chat page. */
export function createTestWorkbench(world: TestChat) {
  const { store } = createTestPinia(world)
  store.mountWorkspace()
  return store
}

export type TestWorkbench = ReturnType<typeof createTestWorkbench>

/** A window with nothing stored, in which no media query matches. */
export function freshWindow() {
  window.localStorage.clear()
  window.sessionStorage.clear()
  return stubMedia()
}

export function freshWorkbench() {
  const media = freshWindow()
  const world = createTestChat()
  return { media, world, workbench: createTestWorkbench(world) }
}

export type TestMedia = ReturnType<typeof stubMedia>

/** Lets a test decide which media queries match; at first none does. */
export function stubMedia() {
  const lists = new Map<string, EventTarget & { matches: boolean }>()
  const listOf = (query: string) => {
    const list =
      lists.get(query) ??
      Object.assign(new EventTarget(), { matches: false, addListener() {}, removeListener() {} })
    lists.set(query, list)
    return list
  }
  vi.spyOn(window, 'matchMedia').mockImplementation((query) => listOf(query) as unknown as MediaQueryList)

  async function set(query: string, matches: boolean) {
    const list = listOf(query)
    list.matches = matches
    list.dispatchEvent(Object.assign(new Event('change'), { matches }))
    await nextTick()
  }
  return { set, setCompact: (isCompact: boolean) => set(COMPACT_SHELL_MEDIA, isCompact) }
}
