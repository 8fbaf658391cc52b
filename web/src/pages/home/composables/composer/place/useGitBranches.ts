/** The local branches of a working folder. An agent may switch them at any time, so they are read again and again. */
import { useQueryCache } from '@pinia/colada'
import {
  getBotsByBotIdWorkdirsByWorkdirIdGitBranch,
  postBotsByBotIdWorkdirsByWorkdirIdGitBranch,
  type Workdir,
} from '@tavro/sdk'
import { useDocumentVisibility } from '@vueuse/core'
import { computed, proxyRefs, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { toastApiError } from '@/lib/api-error-toast'
import { useQuery } from '@/lib/query'
import { NATIVE_TARGET } from '@/utils/workspace-target'

const POLL_MS = 5000
const KEY_HEAD = 'workdir-git-branch'

export function useGitBranches(deps: {
  botId: () => string
  folder: () => Workdir | undefined
  isShown: () => boolean
  mayChange: () => boolean
}) {
  const { t } = useI18n()
  const cache = useQueryCache()
  const visibility = useDocumentVisibility()
  const folderPath = () => ({ bot_id: deps.botId(), workdir_id: deps.folder()?.id ?? '' })
  const enabled = computed(
    () => deps.isShown() && visibility.value === 'visible' && !!deps.botId() && !!deps.folder()?.id,
  )

  const { data, error, refetch } = useQuery(() => {
    const path = folderPath()
    return {
      key: [KEY_HEAD, path.bot_id, path.workdir_id],
      enabled: enabled.value,
      query: async ({ signal }) =>
        (await getBotsByBotIdWorkdirsByWorkdirIdGitBranch({ path, signal, throwOnError: true })).data,
    }
  })
  useVisiblePoll(() => refetch(), POLL_MS, { enabled, immediateOnResume: false })
  const state = computed(() => (error.value ? undefined : data.value))

  const isSwitching = ref(false)
  const canSwitchBranch = computed(() => {
    const folder = deps.folder()
    const isOwn = folder?.target_kind === NATIVE_TARGET && !folder.archived
    return isOwn && deps.mayChange() && !isSwitching.value && !state.value?.busy
  })

  async function switchBranch(branch: string) {
    if (!canSwitchBranch.value) return
    const path = folderPath()
    isSwitching.value = true
    try {
      await postBotsByBotIdWorkdirsByWorkdirIdGitBranch({ path, body: { branch }, throwOnError: true })
    } catch (failure) {
      toastApiError(failure, t('errors.workdir.git_switch_failed'), { prefixFallback: false })
    }
    isSwitching.value = false
    // Folders of one checkout share its branch. A failed read is the error of its own query.
    await cache.invalidateQueries({ key: [KEY_HEAD, path.bot_id] }).catch(() => {})
  }

  return proxyRefs({
    names: computed(() => state.value?.branches ?? []),
    current: computed(() => state.value?.branch),
    isBusy: computed(() => state.value?.busy === true),
    /** The catalog key that says why no branch is listed. */
    absence: computed(() => {
      if (error.value) return 'common.loadFailed'
      return data.value ? 'chat.runtimeProject.noBranches' : 'common.loading'
    }),
    canSwitchBranch,
    switchBranch,
    async refresh() {
      if (enabled.value) await refetch()
    },
  })
}
