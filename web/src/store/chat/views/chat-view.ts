import type { Ref, ShallowRef } from 'vue'
import type { AgentOffer } from '../draft-agents'
import type { ComposerPairSync } from '../send/composer-pair-sync'
import type { TranscriptController } from '../transcript/transcript'
import type { AgentChoice, ChoiceSource, WorkspaceTargetSummary } from '../types'

/** One conversation that panels of the window show: a session, or a draft that has none yet. */
export interface ChatView {
  readonly key: string
  readonly kind: 'session' | 'draft'
  readonly botId: string
  readonly sessionId: string | null
  readonly viewId: string
  readonly transcript: TranscriptController
  readonly attachedPanelIds: Set<string>
  /** The attached panels that are on screen. */
  readonly visiblePanelIds: Set<string>
  /** A history page has been applied at least once. */
  initialized: boolean
  initialLoadFailed: Ref<boolean>
  /** Only in a draft: a session has its agent. */
  chosenAgent: ShallowRef<AgentChoice>
  agentOffer: ShallowRef<AgentOffer | undefined>
  workspaceTargetId: Ref<string>
  workspaceTargetSnapshot: Ref<WorkspaceTargetSummary | null>
  workspaceTargetSelectionSource: Ref<ChoiceSource>
  pairSync: ComposerPairSync
  pairModelId: Ref<string>
  pairEffort: Ref<string>
  pairSource: Ref<ChoiceSource>
  lastAccess: number
  /** Activity arrived while no panel showed the view: reload it before it is shown again. */
  staleWhileHidden: boolean
  staleMarkVersion: number
  /** The view holds turns that were made here before the session's first history load. */
  clientBorn: boolean
}
