import {
  putBotsByBotIdWorkspaceTargetsByTargetIdToolApproval,
  type ToolApprovalConfig,
  type WorkspaceTarget,
} from '@tavro/sdk'
import { getCurrentScope, shallowReactive, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useWorkspaceTargetsQuery } from '@/composables/api/useWorkspaceTargets'
import { type AutosaveJob, useAutosaveQueue } from '@/composables/use-autosave-queue'
import { toastApiError } from '@/lib/api-error-toast'
import {
  normalizeToolApprovalConfig,
  toolApprovalConfigsEqual,
  withModesOf,
  withPolicyEdits,
} from './tool-approval-config'

/** Policies by target id. They are replaced, never changed: a target is saved once both maps hold the same object. */
type Configs = Record<string, ToolApprovalConfig>

const storedConfig = ({ kind, tool_approval, tool_approval_config }: WorkspaceTarget) =>
  normalizeToolApprovalConfig(
    tool_approval_config,
    tool_approval ?? {},
    kind === 'remote' ? 'remote' : 'native',
  )

/** The approval policy of each of a bot's targets. A change saves itself. */
export function useToolApprovalForm(botId: string) {
  const { t } = useI18n()
  const scope = getCurrentScope()
  const { data: targets, error, isLoading, refetch } = useWorkspaceTargetsQuery(botId)
  const form = shallowReactive<Configs>({})
  const synced: Configs = {}

  /** The server takes the whole policy, and a colleague may have changed other parts of it since it was read. */
  async function withOthersChanges(targetId: string, edited: ToolApprovalConfig) {
    const former = synced[targetId]
    const target = (await refetch(true)).data?.find((each) => each.target_id === targetId)
    return target && former ? withPolicyEdits(storedConfig(target), { former, edited }) : edited
  }

  /** A choice that isn't in force must not look as if it were. Typed rules stay, and go out with the next change. */
  function takeModesBack(targetId: string, edited: ToolApprovalConfig) {
    const former = synced[targetId]
    const target = targets.value?.find((each) => each.target_id === targetId)
    if (!target || !former || form[targetId] !== edited) return
    const stored = storedConfig(target)
    const shown = withModesOf(withPolicyEdits(stored, { former, edited }), stored)
    // Set again, the same rules would be sent again at once.
    if (toolApprovalConfigsEqual(shown, edited)) return
    synced[targetId] = stored
    form[targetId] = toolApprovalConfigsEqual(shown, stored) ? stored : shown
    // Maybe only the answer was lost.
    void refetch()
  }

  const jobFor = (targetId: string, edited: ToolApprovalConfig): AutosaveJob<Configs> => ({
    payload: { [targetId]: edited },
    async save() {
      const config = await withOthersChanges(targetId, edited)
      const path = { bot_id: botId, target_id: targetId }
      const body = {
        enabled: config.enabled,
        read: config.read.mode,
        write: config.write.mode,
        exec: config.exec.mode,
        tool_approval_config: config,
      }
      await putBotsByBotIdWorkspaceTargetsByTargetIdToolApproval({ path, body, throwOnError: true })
    },
    rollback: false,
    onError(failure) {
      toastApiError(failure, t('bots.toolApproval.saveFailed'))
      takeModesBack(targetId, edited)
    },
  })

  const { adopt, scheduleSync } = useAutosaveQueue({
    form,
    synced,
    buildJobs: (changed) =>
      Object.entries(form)
        .filter(([id]) => changed.includes(id))
        .map(([id, config]) => jobFor(id, config)),
    onDrained: () => refetch(),
  })
  watch(
    targets,
    (listed = []) => {
      const stored = Object.fromEntries(listed.map((target) => [target.target_id, storedConfig(target)]))
      adopt(stored)
      for (const id of Object.keys(form)) {
        if (id in stored) continue
        delete form[id]
        delete synced[id]
      }
    },
    { immediate: true },
  )

  function change(targetId: string, config: ToolApprovalConfig) {
    const shown = form[targetId]
    if (!shown || toolApprovalConfigsEqual(shown, config)) return
    form[targetId] = config
    // A field is also left when one goes back from the page, which then watches the form no more.
    if (!scope?.active) scheduleSync()
  }

  return { targets, form, error, isLoading, refetch, change }
}
