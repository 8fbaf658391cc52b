/** The ways out of a team: leaving it, with a handover first where it would have no owner, and deleting it. */
import { toast } from '@tavro/ui'
import { computed, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useRouter } from 'vue-router'
import { useIsShown } from '@/composables/kept-alive'
import { useDialogMutation } from '@/composables/useDialogMutation'
import { fetchPlatformUser } from '@/lib/platform-user'
import { listTeamMembers, TEAM_ROLE_ADMIN, type TeamMember, transferTeamOwnership } from '@/lib/team-api'
import { type TeamSummary, useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { isOwnerRole } from './member-text'

type Step = 'check' | 'transfer' | 'leave' | 'delete'

/** `team` stays the same team for as long as the caller lives. */
export function useTeamExit(team: () => TeamSummary) {
  const { t } = useI18n()
  const router = useRouter()
  const teams = useTeamStore()
  const user = useUserStore()
  const { run } = useDialogMutation()
  // An answer may come when another page is shown, and a dialog would open on top of that.
  const isShown = useIsShown()
  const teamId = team().team_id

  const running = ref<Step>()
  const isLeaveOpen = ref(false)
  const isTransferOpen = ref(false)
  const isDeleteOpen = ref(false)
  const candidates = shallowRef<TeamMember[]>([])
  const newOwnerId = ref('')

  const typedName = ref('')
  /** An empty field must never match, so a team without a name asks for its id. */
  const nameToType = computed(() => team().name?.trim() || teamId)
  const isNameTyped = computed(() => typedName.value.trim() === nameToType.value)
  watch(isDeleteOpen, () => (typedName.value = ''))

  async function runStep(step: Step, failureKey: string, work: () => Promise<void>) {
    if (running.value) return
    running.value = step
    await run(work, { fallbackMessage: t(failureKey) })
    running.value = undefined
  }

  async function ownUserId(): Promise<string> {
    if (!user.userInfo.id) user.patchUserInfo({ id: (await fetchPlatformUser()).id })
    if (!user.userInfo.id) toast.error(t('teamSettings.leaveFailed'))
    return user.userInfo.id
  }

  /** Opens `home`, whose route guard knows where a user without a team can go on. */
  function goToRemainingTeam() {
    void router.push({ name: 'home' })
  }

  async function askToLeave() {
    if (!isOwnerRole(team().role)) {
      isLeaveOpen.value = true
      return
    }
    await runStep('check', 'teamSettings.loadFailed', async () => {
      const userId = await ownUserId()
      if (!userId) return
      candidates.value = (await listTeamMembers(teamId)).filter(({ user_id }) => user_id !== userId)
      newOwnerId.value = candidates.value[0]?.user_id ?? ''
      const hasAnotherOwner = candidates.value.some(({ role }) => isOwnerRole(role))
      const dialog = hasAnotherOwner ? isLeaveOpen : isTransferOpen
      dialog.value = isShown.value
    })
  }

  async function handOver() {
    try {
      await transferTeamOwnership(teamId, newOwnerId.value)
    } catch (error) {
      // If only the answer was lost, the user is no longer the owner, and the server refuses every retry.
      const known = (await teams.ensureLoaded(true)).find(({ team_id }) => team_id === teamId)
      if (!known || isOwnerRole(known.role)) throw error
    }
  }

  const transfer = () =>
    runStep('transfer', 'teamSettings.transferOwnerFailed', async () => {
      await handOver()
      await teams.confirmMembership({ team_id: teamId, role: TEAM_ROLE_ADMIN })
      toast.success(t('teamSettings.transferOwnerSuccess'))
      // Don't go on to leaving if the user has closed the dialog meanwhile.
      isLeaveOpen.value = isTransferOpen.value
      isTransferOpen.value = false
    })

  const leave = () =>
    runStep('leave', 'teamSettings.leaveFailed', async () => {
      const userId = await ownUserId()
      if (!userId) return
      await teams.leaveTeam(teamId, userId)
      toast.success(t('teamSettings.leaveSuccess'))
      isLeaveOpen.value = false
      goToRemainingTeam()
    })

  const deleteTeam = () =>
    runStep('delete', 'teamSettings.deleteFailed', async () => {
      if (!isNameTyped.value) return
      await teams.deleteTeam(teamId)
      toast.success(t('teamSettings.deleteSuccess'))
      isDeleteOpen.value = false
      goToRemainingTeam()
    })

  return {
    running,
    isLeaveOpen,
    isTransferOpen,
    isDeleteOpen,
    candidates,
    newOwnerId,
    typedName,
    nameToType,
    isNameTyped,
    askToLeave,
    transfer,
    leave,
    deleteTeam,
  }
}
