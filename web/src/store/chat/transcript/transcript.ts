/*
 * Puts together the controller of one chat view from parts that work on the same turn list,
 * directly or through the edits. The history comes first, as the live and the paging part take its
 * functions, and the edits come before the sends, which remove turns through them. The methods of
 * all parts end up side by side in one object, where a later part wins if two share a name.
 * Runtime slices pass through a wrapper that counts those that were placed, and paging can read
 * that count.
 */
import type { FsChangeBeacon } from '../runtime/fs-beacon'
import { createTranscriptDecisions, type TranscriptDecisions } from './transcript-decisions'
import { createTranscriptEdits, type TranscriptEdits } from './transcript-edits'
import { createTranscriptHistory, type TranscriptHistory } from './transcript-history'
import { createTranscriptLive, type TranscriptLive } from './transcript-live'
import {
  createTranscriptPaging,
  type FetchMessages,
  type HistoryRefreshToken,
  type LocateMessage,
  type TranscriptPaging,
} from './transcript-paging'
import { createTranscriptQueries, type TranscriptQueries } from './transcript-queries'
import { createTranscriptSends, type TranscriptSends } from './transcript-sends'
import { createTurnList } from './turn-list'
import type { TurnNormalizerDeps } from './turn-normalize'
import type { ChatMessage, ReportApiError, RuntimeTranscript } from '../types'

export type {
  CommitInitialHistory,
  FetchMessages,
  HistoryRefreshToken,
  LocateMessage,
} from './transcript-paging'

export interface TranscriptDeps extends TurnNormalizerDeps {
  /** Fixed for the transcript's life; a draft has no session. */
  currentBotId: string
  sessionId: string | null
  bumpFsChangedAtIfFsMutation: FsChangeBeacon['bumpFsChangedAtIfFsMutation']
  fetchMessages: FetchMessages
  locateMessage: LocateMessage
  isTurnRuntimeOwned: (sessionId: string, turnId: string) => boolean
  isSendPending: (invocationId: string) => boolean
  historyRefreshToken: () => HistoryRefreshToken
  reportApiError: ReportApiError
}

/** The turns that one chat view shows, and everything that changes them. */
export interface TranscriptController
  extends
    TranscriptHistory,
    TranscriptDecisions,
    TranscriptQueries,
    TranscriptPaging,
    TranscriptLive,
    TranscriptEdits,
    TranscriptSends {
  /** Reactive, as is each turn in it: a screen follows the fields that it reads. */
  readonly messages: readonly ChatMessage[]
}

export function createTranscriptController(deps: TranscriptDeps): TranscriptController {
  const { currentBotId: botId } = deps
  const sessionId = deps.sessionId ?? ''

  // The list changes its array in place, so the parts that are given `list.turns` once go on
  // seeing the current turns.
  const list = createTurnList()
  const history = createTranscriptHistory({
    ...deps,
    list,
    // Binds the session, so that the history asks by turn id alone. In a draft no turn counts as
    // owned by a run.
    isTurnRuntimeOwned: (turnId) => !!sessionId && deps.isTurnRuntimeOwned(sessionId, turnId),
  })
  const edits = createTranscriptEdits(list)
  const live = createTranscriptLive({ ...deps, ...history, list })
  let runRevision = 0

  return {
    messages: list.turns,
    ...history,
    ...createTranscriptDecisions(list.turns),
    ...createTranscriptQueries(list.turns),
    ...edits,
    ...createTranscriptSends(edits),
    ...live,
    // Has to stand below `...live`, whose method of the same name it replaces and calls. A slice
    // that wasn't placed returns false and leaves the count as it was.
    applyRuntimeTranscript(slice: RuntimeTranscript) {
      const isPlaced = live.applyRuntimeTranscript(slice)
      if (isPlaced) runRevision++
      return isPlaced
    },
    ...createTranscriptPaging({
      ...deps,
      ...history,
      list,
      botId,
      sessionId,
      // Passed as a function, because the plain number would stay at 0, its value while the
      // controller is built.
      runRevision: () => runRevision,
    }),
  }
}
