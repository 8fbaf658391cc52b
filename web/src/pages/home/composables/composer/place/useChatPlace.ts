/** Where a chat's next message runs: in which folder, and on which computer. A folder fixes its computer. */
import type { Workdir, WorkspaceTarget } from '@tavro/sdk'
import { computed, proxyRefs, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useWorkspaceTargetsQuery } from '@/composables/api/useWorkspaceTargets'
import { useChatStore } from '@/store/chat-list'
import { useWorkdirsStore } from '@/store/workdirs'
import { hasBotPermission } from '@/utils/bot-permissions'
import { asText, trimmedText } from '@/utils/records'
import {
  primaryWorkspaceTarget,
  workspaceTargetAvailable,
  workspaceTargetFromSessionMetadata,
} from '@/utils/workspace-target'
import type { ChatPane } from '../../useChatPane'

export type ChatPlace = ReturnType<typeof useChatPlace>

export interface ChatPlaceDeps {
  pane: ChatPane
  isAgentChanging: () => boolean
}

const snapshotOf = ({ target_id, kind, name }: WorkspaceTarget) => ({ target_id, kind, name })

export function useChatPlace({ pane, isAgentChanging }: ChatPlaceDeps) {
  const canWorkspaceRead = computed(() =>
    hasBotPermission(pane.bot?.current_user_permissions, 'workspace_read'),
  )
  const isLocked = computed(
    () =>
      pane.streaming ||
      pane.creatingSession ||
      pane.loadingMessages ||
      isAgentChanging() ||
      pane.approvals.length > 0 ||
      !!pane.question,
  )
  const folder = useWorkingFolder(pane)
  const computer = useComputer({
    pane,
    folder: () => folder.current,
    canRead: () => canWorkspaceRead.value,
    isLocked: () => isLocked.value,
  })
  return proxyRefs({ canWorkspaceRead, isLocked, folder, computer })
}

function useWorkingFolder(pane: ChatPane) {
  const { t } = useI18n()
  const chat = useChatStore()
  const workdirs = useWorkdirsStore()
  const chatTarget = computed(() => chat.chatTargetFor(pane.target))

  const load = () =>
    workdirs.ensureWorkdirs(pane.botId).catch((error) => console.warn('[composer] folders not loaded', error))
  watch(() => pane.botId, load, { immediate: true })

  /** External agents run in the bot's own workspace, so folders on other computers are no use to them. */
  const isReachable = (folder: Workdir) =>
    !chatTarget.value.isExternalAgent || folder.target_kind !== 'remote'
  const isDraft = computed(() => !pane.sessionId)

  const current = computed((): Workdir | undefined => {
    if (isDraft.value) {
      const chosen = workdirs.workingWorkdirFor(pane.botId)
      return chosen && isReachable(chosen) ? chosen : undefined
    }
    const id = trimmedText(pane.session?.workdir_id)
    if (!id) return undefined
    const path = asText(chatTarget.value.metadata.project_path)
    return workdirs.workdirById(pane.botId, id) ?? { id, name: t('chat.folderUnavailable'), path }
  })
  const selectable = computed(() =>
    workdirs.workdirsFor(pane.botId).filter((folder) => folder.id && !folder.archived && isReachable(folder)),
  )

  return proxyRefs({
    current,
    name: computed(() => trimmedText(current.value?.name) || t('chat.folderUnavailable')),
    selectable,
    isPickable: computed(() => isDraft.value && selectable.value.length > 0),
    loadFailed: computed(() => !!workdirs.loadFailureFor(pane.botId)),
    load,
    /** The choice belongs to the bot on this device: all its new chats start in that folder. */
    select(folder?: Workdir) {
      if (isDraft.value) workdirs.setWorkingWorkdir(pane.botId, folder?.id)
    },
  })
}

function useComputer(deps: {
  pane: ChatPane
  folder: () => Workdir | undefined
  canRead: () => boolean
  isLocked: () => boolean
}) {
  const { pane, folder } = deps
  const chat = useChatStore()
  const chatTarget = computed(() => chat.chatTargetFor(pane.target))
  const { data, error, isLoading, refetch } = useWorkspaceTargetsQuery(() => pane.botId, deps.canRead)
  const targets = computed(() => data.value ?? [])
  const recorded = computed(() => workspaceTargetFromSessionMetadata(chatTarget.value.metadata))
  const selection = computed(() => chat.workspaceTargetSelectionFor(pane.target))

  watch(
    [() => chatTarget.value.isExternalAgent, recorded, targets, () => pane.target],
    ([isExternalAgent, snapshot]) => {
      if (!pane.botId) return
      const primary = primaryWorkspaceTarget(targets.value)
      if (isExternalAgent) chat.resetWorkspaceTargetSelection(pane.target)
      // The computer that was chosen here has become the session's own, which may change elsewhere.
      else if (snapshot && snapshot.target_id === selection.value.targetId)
        chat.setWorkspaceTargetSelection(pane.target, snapshot.target_id, snapshot, 'session')
      else if (snapshot)
        chat.initializeWorkspaceTargetSelection(pane.target, snapshot.target_id, snapshot, 'session')
      else if (primary)
        chat.initializeWorkspaceTargetSelection(
          pane.target,
          primary.target_id,
          snapshotOf(primary),
          'default',
        )
    },
    { immediate: true },
  )

  const targetId = computed(() =>
    folder() ? trimmedText(folder()?.workspace_target_id) : selection.value.targetId,
  )
  const snapshot = computed(() => (folder() ? recorded.value : selection.value.snapshot))
  const initialLoading = computed(() => isLoading.value && !data.value)

  return proxyRefs({
    isShown: computed(() => deps.canRead() && !chatTarget.value.isExternalAgent),
    targets,
    initialLoading,
    loadFailed: computed(() => !!error.value && !data.value),
    targetId,
    isMissing: computed(
      () =>
        !initialLoading.value &&
        (!!folder() || targetId.value !== '') &&
        !targets.value.some(({ target_id }) => target_id === targetId.value),
    ),
    snapshotName: computed(() => (snapshot.value?.target_id === targetId.value && snapshot.value.name) || ''),
    sendWorkspaceTargetId: computed(() => (folder() ? '' : selection.value.targetId)),
    refresh: () => refetch(),
    select(target: WorkspaceTarget) {
      if (folder() || deps.isLocked() || !workspaceTargetAvailable(target)) return
      chat.setWorkspaceTargetSelection(pane.target, target.target_id, snapshotOf(target), 'user')
    },
  })
}
