/*
 * Holds one chat view for each session or draft and records which panels show it. Views are stored
 * by key and created on first request; panels point to them, so several panels can share one view
 * with its transcript and composer choices. Binding and unbinding report when a session comes on
 * screen or leaves it, and afterwards prune the hidden sessions that were unused the longest. A
 * draft lives as long as its panels do, or until promotion hands its contents to a session view.
 * Stale marks record that a session's history may have moved on, and a history page clears them if
 * no newer mark was made meanwhile.
 */
import { ref, type Ref, shallowReactive, shallowRef, toRaw } from 'vue'
import { isPendingApproval } from '../../chat-list.normalize'
import { createComposerPairSync } from '../send/composer-pair-sync'
import { createTranscriptController, type TranscriptDeps } from '../transcript/transcript'
import type { ChatMessage, ChatViewTarget } from '../types'
import type { ChatView } from './chat-view'

/**
 * The picked functions are passed on to the transcript of each view. The currentBotId here follows
 * the window, whereas each transcript gets the fixed bot id of its view.
 */
export interface ChatViewRegistryDeps extends Pick<
  TranscriptDeps,
  | 'rememberBackgroundTask'
  | 'applyPendingBackgroundEventsToTool'
  | 'bumpFsChangedAtIfFsMutation'
  | 'fetchMessages'
  | 'locateMessage'
  | 'isTurnRuntimeOwned'
  | 'isSendPending'
  | 'reportApiError'
> {
  /** The bot whose tabs the window shows. */
  currentBotId: Readonly<Ref<string | null>>
  /** How many hidden session views are kept; 12 by default. */
  cacheLimit?: number
  /** The view of a streaming session is kept, as is one with a question that waits for the user. */
  isSessionStreaming?: (botId: string, sessionId: string) => boolean
  /**
   * Runs after the view's own flags were updated, so the callback sees initialized as true.
   */
  onRefreshApplied?: (view: ChatView, newestTurnAt: string | undefined) => void
  /**
   * Runs last in an eviction, when the view has left the registry and has no panels. It may bind
   * panels again. Promotion of a draft does not call it.
   */
  onEvict?: (view: ChatView) => void
}

/**
 * Both sessions are set when a panel moves from one session to another that was not on screen.
 * Drafts are never reported in either field.
 */
export interface PanelBindingChange {
  view: ChatView
  /** The session view that gained its first visible panel. */
  activatedSession: ChatView | null
  /** The session view that lost its last visible panel. */
  deactivatedSession: ChatView | null
}

/**
 * The lookups get, getSession, getDraft and getPanel count as a use and put off eviction. Marking
 * sessions stale or listing entries does not.
 */
export interface ChatViewRegistry {
  get: (target: ChatViewTarget) => ChatView | undefined
  getOrCreate: (target: ChatViewTarget) => ChatView
  getSession: (botId: string, sessionId: string) => ChatView | undefined
  getDraft: (botId: string, viewId: string) => ChatView | undefined
  getPanel: (panelId: string) => ChatView | undefined
  visibleSessionIds: (botId: string) => string[]
  bindPanel: (panelId: string, target: ChatViewTarget, visible: boolean) => PanelBindingChange
  /** The session view that lost its last visible panel through this, if any. */
  unbindPanel: (panelId: string, expectedBotId?: string) => ChatView | undefined
  promoteDraft: (botId: string, viewId: string, sessionId: string) => ChatView
  removeSession: (botId: string, sessionId: string) => void
  markSessionStale: (botId: string, sessionId: string) => void
  markAllSessionsStale: (botId: string) => void
  isActivityStreamCovered: (botId: string) => boolean
  setActivityStreamCoverage: (botId: string, covered: boolean) => void
  prune: () => void
  resetBot: (botId: string) => void
  resetAll: () => void
  entries: () => ChatView[]
}

/**
 * Sessions on screen and drafts come on top of this number, as do hidden sessions that have to be
 * kept.
 */
const CACHE_LIMIT = 12

/**
 * The prefix keeps a session and a draft with the same id apart, such as session:bot:x and
 * draft:bot:x.
 */
export const chatSessionViewKey = (botId: string, sessionId: string) => `session:${botId}:${sessionId}`

export const chatDraftViewKey = (botId: string, viewId: string) => `draft:${botId}:${viewId}`

/**
 * An empty session id means a draft, just as null does. For a session the view id is ignored, so
 * two tabs on one session share a view.
 */
export const chatViewKey = ({ botId, sessionId, viewId }: ChatViewTarget) =>
  sessionId ? chatSessionViewKey(botId, sessionId) : chatDraftViewKey(botId, viewId)

/** Whether an approval or a question in these turns waits for the user. */
export const hasPendingInteraction = (turns: readonly ChatMessage[]): boolean =>
  turns.some(
    (turn) =>
      turn.role === 'assistant' &&
      turn.messages.some((block) => {
        if (block.type !== 'tool') return false
        const { approval, userInput } = block
        // A missing can_approve or can_respond counts as permission. Just an explicit false means
        // that somebody else has to answer.
        return (
          (isPendingApproval(approval) && approval?.can_approve !== false) ||
          (userInput?.status === 'pending' && userInput.can_respond !== false)
        )
      }),
  )

export function createChatViewRegistry(deps: ChatViewRegistryDeps): ChatViewRegistry {
  // Shallow, so adding and removing views is tracked while the views themselves stay plain
  // objects. A change to view.lastAccess or view.initialized therefore wakes nobody.
  const views = shallowReactive(new Map<string, ChatView>())
  // Mirrors the attachedPanelIds of the views, and the two have to change together. It isn't
  // reactive, so a computed value does not notice a new binding through getPanel.
  const viewByPanel = new Map<string, ChatView>()
  const coveredBots = new Set<string>()
  const cacheLimit = Math.max(0, deps.cacheLimit ?? CACHE_LIMIT)
  // A counter instead of a clock: no two accesses get the same number, so the order of use is
  // unambiguous.
  let accesses = 0

  function access(view: ChatView): ChatView {
    view.lastAccess = ++accesses
    return view
  }

  // Reads through the reactive map, so a computed value that found nothing runs again once the key
  // is added.
  function lookUp(key: string): ChatView | undefined {
    const view = views.get(key)
    return view && access(view)
  }

  function createView(target: ChatViewTarget): ChatView {
    const { botId, sessionId, viewId } = target
    if (!botId) throw new Error('Chat view requires a bot id')
    if (!sessionId && !viewId) throw new Error('Draft chat view requires a stable view id')

    // The bot id has to come after the spread, or the window's ref would take its place.
    const transcript = createTranscriptController({
      ...deps,
      currentBotId: botId,
      sessionId,
      // This reads the view that is declared below, so it must not be called before createView has
      // got that far.
      historyRefreshToken: () => view.staleMarkVersion,
    })
    const view: ChatView = {
      key: chatViewKey(target),
      kind: sessionId ? 'session' : 'draft',
      botId,
      sessionId,
      viewId,
      transcript,
      attachedPanelIds: new Set(),
      visiblePanelIds: new Set(),
      initialized: false,
      initialLoadFailed: ref(false),
      chosenAgent: shallowRef(),
      agentOffer: shallowRef(),
      workspaceTargetId: ref(''),
      workspaceTargetSnapshot: shallowRef(null),
      workspaceTargetSelectionSource: ref('unset'),
      pairSync: createComposerPairSync(),
      pairModelId: ref(''),
      pairEffort: ref(''),
      pairSource: ref('unset'),
      lastAccess: 0,
      staleWhileHidden: false,
      staleMarkVersion: 0,
      clientBorn: false,
    }
    // Runs for each page that was applied. Even a page that is too old to clear the stale mark
    // makes the view initialized.
    transcript.setRefreshAppliedHook((newestTurnAt, token) => {
      view.initialized = true
      view.initialLoadFailed.value = false
      // A mark that was made after the page was asked for stays.
      if (token === undefined || token === view.staleMarkVersion) view.staleWhileHidden = false
      deps.onRefreshApplied?.(view, newestTurnAt)
    })
    return view
  }

  function getOrCreate(target: ChatViewTarget): ChatView {
    const key = chatViewKey(target)
    // Look into the raw map: a computed value that creates the view must not depend on the key that it adds.
    if (!toRaw(views).has(key)) views.set(key, createView(target))
    // This tracked read comes after the key was added. Whoever computes with the view is woken
    // when it is removed or replaced, but not by its creation.
    return access(views.get(key)!)
  }

  // The callback comes last because it may bind the same panels anew. If the bookkeeping followed
  // it, the fresh entries in viewByPanel would be deleted again.
  function evict(view: ChatView) {
    views.delete(view.key)
    for (const panelId of view.attachedPanelIds) viewByPanel.delete(panelId)
    view.attachedPanelIds.clear()
    view.visiblePanelIds.clear()
    view.transcript.resetUserScope()
    deps.onEvict?.(view)
  }

  // Also changes the visibility of a panel that is attached already. It does not detach the panel
  // from a former view, which is up to the caller.
  function attachPanel(view: ChatView, panelId: string, visible: boolean) {
    view.attachedPanelIds.add(panelId)
    viewByPanel.set(panelId, view)
    if (visible) view.visiblePanelIds.add(panelId)
    else view.visiblePanelIds.delete(panelId)
  }

  /** Returns the view when it is a session that loses its last visible panel. */
  function detachPanel(view: ChatView, panelId: string): ChatView | undefined {
    const wasVisible = view.visiblePanelIds.delete(panelId)
    view.attachedPanelIds.delete(panelId)
    viewByPanel.delete(panelId)
    // Leaving a view counts as a use, so the session just left is the last candidate among the
    // hidden ones.
    access(view)
    // Keep what was chosen for a new chat while its bot is out of sight. It goes with its tab.
    const isTabGone = view.attachedPanelIds.size === 0 && view.botId === deps.currentBotId.value
    if (view.kind === 'draft' && isTabGone) evict(view)
    return view.kind === 'session' && wasVisible && view.visiblePanelIds.size === 0 ? view : undefined
  }

  // Evicts hidden sessions from the longest unused on. With 14 hidden and a limit of 12 the excess
  // is 2. A session that must be kept is skipped without lowering the excess, so a more recent one
  // goes in its place; if too many must be kept, the limit is exceeded.
  function prune() {
    const hidden = [...views.values()]
      .filter(({ kind, visiblePanelIds }) => kind === 'session' && visiblePanelIds.size === 0)
      .sort((a, b) => a.lastAccess - b.lastAccess)
    let excess = hidden.length - cacheLimit
    for (const view of hidden) {
      if (excess <= 0) return
      if (mustRetain(view)) continue
      evict(view)
      excess--
    }
  }

  const mustRetain = ({ botId, sessionId, transcript }: ChatView) =>
    deps.isSessionStreaming?.(botId, sessionId ?? '') || hasPendingInteraction(transcript.messages)

  // The flag says that a refresh is due. The version lets a page that is still under way be told
  // from one asked for after the mark.
  function markStale(view: ChatView) {
    view.staleWhileHidden = true
    view.staleMarkVersion++
  }

  // Sessions on screen are marked as well, in spite of the flag's name. Drafts are left out.
  function markAllSessionsStale(botId: string) {
    for (const view of views.values()) if (view.kind === 'session' && view.botId === botId) markStale(view)
  }

  function promoteDraft(botId: string, viewId: string, sessionId: string): ChatView {
    const target = { botId, viewId, sessionId }
    if (!botId || !viewId || !sessionId) {
      throw new Error('Draft promotion requires bot, view, and session ids')
    }
    // Has to be asked before getOrCreate, which would make the answer false in every case.
    const isNew = !views.has(chatViewKey(target))
    const draft = lookUp(chatDraftViewKey(botId, viewId))
    const session = getOrCreate(target)
    if (!draft) return session
    handOverTurns(draft, session)
    handOverChoices(draft, session, isNew)
    for (const panelId of draft.attachedPanelIds) {
      // Points the panel straight from the draft to the session, with the visibility it had, so it
      // is never without a view.
      attachPanel(session, panelId, draft.visiblePanelIds.has(panelId))
    }
    // Not done with evict, which would reset the draft's transcript, report an eviction and delete
    // the panel entries that belong to the session by now.
    views.delete(draft.key)
    draft.attachedPanelIds.clear()
    draft.visiblePanelIds.clear()
    prune()
    return session
  }

  return {
    get: (target) => lookUp(chatViewKey(target)),
    getOrCreate,
    getSession: (botId, sessionId) => lookUp(chatSessionViewKey(botId, sessionId)),
    getDraft: (botId, viewId) => lookUp(chatDraftViewKey(botId, viewId)),
    getPanel(panelId) {
      const view = viewByPanel.get(panelId)
      return view && access(view)
    },
    visibleSessionIds(botId) {
      return [...views.values()]
        .filter((view) => view.botId === botId && view.visiblePanelIds.size > 0)
        .flatMap((view) => view.sessionId ?? [])
    },

    bindPanel(panel, target, visible) {
      if (!panel) throw new Error('Chat view binding requires a panel id')
      // Comes before the old view is let go of: a target that is refused throws while the panel
      // still has its former chat.
      const view = getOrCreate(target)
      const previous = viewByPanel.get(panel)
      // Binding a panel to the view it already has must not detach it, as that would evict a draft
      // with no other panel.
      const deactivatedSession = (previous && previous !== view && detachPanel(previous, panel)) || null
      // Read before attaching, since afterwards a visible panel would always count as shown.
      const wasShown = view.visiblePanelIds.size > 0
      attachPanel(view, panel, visible)
      access(view)
      // Comes after attaching, so that a view bound visibly is no longer among the hidden ones.
      prune()
      const isActivated = view.kind === 'session' && visible && !wasShown
      return { view, activatedSession: isActivated ? view : null, deactivatedSession }
    },

    unbindPanel(panel, expectedBotId) {
      const view = viewByPanel.get(panel)
      // The panel was bound to a chat of another bot meanwhile.
      if (!view || (expectedBotId && view.botId !== expectedBotId)) return undefined
      const deactivatedSession = detachPanel(view, panel)
      // The session just hidden may be one too many, in which case an older one has to go.
      prune()
      return deactivatedSession
    },

    promoteDraft,
    // Evicts without asking whether the session is on screen or streaming; just prune makes such
    // exceptions.
    removeSession(botId, sessionId) {
      const view = views.get(chatSessionViewKey(botId, sessionId))
      if (view) evict(view)
    },
    markSessionStale(botId, sessionId) {
      // Reads the map directly, so that a mark doesn't make a session look recently used.
      const view = views.get(chatSessionViewKey(botId, sessionId))
      if (view) markStale(view)
    },
    markAllSessionsStale,
    isActivityStreamCovered: (botId) => coveredBots.has(botId),
    setActivityStreamCoverage(botId, covered) {
      // Reports that change nothing stop here, or each repeated one would make the histories stale
      // again.
      if (!botId || coveredBots.has(botId) === covered) return
      if (covered) coveredBots.add(botId)
      else coveredBots.delete(botId)
      // Events may have been missed, whether coverage has just begun or ended.
      markAllSessionsStale(botId)
    },
    prune,
    resetBot(botId) {
      coveredBots.delete(botId)
      // Go through a copy: panels on screen may attach again while their view is evicted.
      for (const view of Array.from(views.values())) if (view.botId === botId) evict(view)
    },
    resetAll() {
      for (const view of Array.from(views.values())) evict(view)
      viewByPanel.clear()
      coveredBots.clear()
    },
    // Returns a copy, so callers can evict views while they go through it.
    entries: () => [...views.values()],
  }
}

function handOverTurns(draft: ChatView, session: ChatView) {
  const { transcript } = session
  const carried = draft.transcript.messages.filter((turn) => !transcript.hasTurn(turn))
  // Has to precede the next line, which may take over initialized from the draft. The flag says
  // that the view shows turns from here before any page of its history was applied.
  if (carried.length > 0 && !session.initialized) session.clientBorn = true
  session.initialized ||= draft.initialized
  transcript.appendToView(...carried)
  // The server may have accepted the run already: bind the turns, so that the run's turns aren't shown twice.
  for (const { invocationId, turnId, runtimeRunId } of carried) {
    if (invocationId && turnId && runtimeRunId) transcript.bindRuntimeTurn(invocationId, turnId, runtimeRunId)
  }
}

/** Copies the draft's choices to its session. An older session view keeps its own where the draft has none. */
function handOverChoices(draft: ChatView, session: ChatView, isNew: boolean) {
  // A new session view takes the draft's values even when nobody chose them, as it has none of its
  // own yet.
  if (isNew || draft.workspaceTargetSelectionSource.value !== 'unset') {
    const snapshot = draft.workspaceTargetSnapshot.value
    session.workspaceTargetId.value = draft.workspaceTargetId.value
    // A copy, so that the two views don't share one snapshot object. Null stays null.
    session.workspaceTargetSnapshot.value = snapshot && { ...snapshot }
    session.workspaceTargetSelectionSource.value = draft.workspaceTargetSelectionSource.value
  }
  if (isNew || draft.pairSource.value !== 'unset') {
    // The sync object itself goes over, not a copy, so work begun on it for the draft continues in
    // the session.
    session.pairSync = draft.pairSync
    session.pairModelId.value = draft.pairModelId.value
    session.pairEffort.value = draft.pairEffort.value
    session.pairSource.value = draft.pairSource.value
  }
}
