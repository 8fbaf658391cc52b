import { computed, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { toastApiError } from '@/lib/api-error-toast'
import { type TeamSummary, useTeamStore } from '@/store/team'

export const teamLabel = ({ name, slug, team_id }: TeamSummary) => name || slug || team_id

/** The user's teams as the user menu needs them: read anew at each opening, switched one at a time. */
export function useTeamSwitch() {
  const { t } = useI18n()
  const router = useRouter()
  const store = useTeamStore()
  const isSwitching = ref(false)
  const hasLoadFailed = ref(false)

  const current = computed(() => store.teams.find(({ team_id }) => team_id === store.currentTeamId))
  const currentLabel = computed(() => (current.value ? teamLabel(current.value) : t('sidebar.workspace')))

  async function reloadTeams() {
    hasLoadFailed.value = false
    try {
      await store.ensureLoaded(true)
    } catch {
      hasLoadFailed.value = true
    }
  }

  async function switchTeam(teamId: string) {
    if (isSwitching.value || teamId === store.currentTeamId) return
    isSwitching.value = true
    try {
      await store.setCurrentTeamId(teamId)
      await router.replace({ name: 'home' })
    } catch (error) {
      toastApiError(error, t('sidebar.userMenu.workspaceSwitchFailed'))
    } finally {
      isSwitching.value = false
    }
  }

  return { current, currentLabel, isSwitching, hasLoadFailed, reloadTeams, switchTeam }
}
