/** Chat views over a small server: the stored history of each session, and its live run. */
import { createPinia, setActivePinia } from 'pinia'
import { ref } from 'vue'
import { createSelectionWriter } from '../selection-writer'
import { createBackgroundTaskTracker } from '../runtime/background-tasks'
import { transcriptForRun } from '../runtime/run-transcript'
import { createEmptyRuntimeProjection } from '../runtime/runtime-projection'
import type { RuntimeProjection, RunView, UITurn } from '../types'
import { type ChatViewsHooks, createChatViews } from './views'

export const BOT = 'bot'

/** What every transcript needs from outside. */
export function transcriptSurroundings(history = new Map<string, UITurn[]>()) {
  setActivePinia(createPinia())
  return {
    ...createBackgroundTaskTracker(),
    bumpFsChangedAtIfFsMutation: () => {},
    // Copy every answer, as if it had come over the network.
    fetchMessages: async (_botId: string, sessionId: string) => structuredClone(history.get(sessionId) ?? []),
    locateMessage: async () => ({ items: [] }),
    reportApiError: () => {},
  }
}

export function openViews(deps: Partial<Parameters<typeof createChatViews>[0]> = {}) {
  const history = new Map<string, UITurn[]>()
  const projections = new Map<string, RuntimeProjection>()
  const selection = {
    currentBotId: ref<string | null>(BOT),
    sessionId: ref<string | null>(null),
  }
  const front = createSelectionWriter(selection)
  /** The calls that the views made, one line each. */
  const calls: string[] = []
  const views = createChatViews({ ...front, ...transcriptSurroundings(history), ...deps })

  const note =
    (name: string) =>
    (...details: unknown[]) =>
      void calls.push([name, ...details].join(' '))
  const hooks: ChatViewsHooks = {
    runtimeProjection: (session) => projections.get(session),
    startSessionRuntime: note('start'),
    stopSessionRuntime: note('stop'),
    refreshAppliedHook: note('refreshed'),
    ensureVisibleSummary: note('summary'),
  }
  views.configure(hooks)

  return {
    views,
    ...selection,
    front,
    history,
    calls,
    /** Returns the calls since the last time. */
    takeCalls: () => calls.splice(0),
    /** Makes this run the live run of a session. */
    follow(session: string, currentRunView: RunView | null) {
      const transcript = transcriptForRun(currentRunView, projections.get(session)?.transcript)
      projections.set(session, { ...createEmptyRuntimeProjection(session), currentRunView, transcript })
      views.bumpProjectionVersion()
      return transcript
    },
  }
}
