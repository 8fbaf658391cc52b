/** The reusable invitation link of one team. Having the server make a new one also ends the former one. */
import { toast } from '@tavro/ui'
import { computed, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { useDialogMutation } from '@/composables/useDialogMutation'
import { getPublicOrigin } from '@/lib/api-client'
import { getTeamInviteLink, regenerateTeamInviteLink, type TeamInviteLink } from '@/lib/team-api'
import { createGeneration } from '@/utils/generation'

export function useInviteLink(teamId: string) {
  const { t } = useI18n()
  const { run } = useDialogMutation()
  const link = shallowRef<TeamInviteLink | null>(null)
  const mutation = ref<'generate' | 'regenerate'>()
  const answers = createGeneration()

  const url = computed(() => {
    const token = link.value?.invite_token
    return token ? `${getPublicOrigin()}/invite/accept?token=${encodeURIComponent(token)}` : ''
  })

  async function read() {
    const isCurrent = answers.supersede()
    const found = await getTeamInviteLink(teamId)
    if (isCurrent()) link.value = found
  }

  async function mutate(kind: 'generate' | 'regenerate', work: () => Promise<TeamInviteLink | null>) {
    if (mutation.value) return false
    mutation.value = kind
    const isDone = await run(work, {
      onSuccess(answer) {
        answers.advance()
        link.value = answer
      },
      fallbackMessage: t('people.inviteLinkActionFailed'),
    })
    mutation.value = undefined
    return isDone
  }

  const readAgain = () =>
    read().catch((error: unknown) => console.warn('[people] reading the link again failed', error))

  /** Looks for the link before making one: a colleague may have made one, and have ended the one that is known. */
  async function ensureWorkspaceInviteLink() {
    if (link.value) await readAgain()
    if (link.value) return
    await mutate(
      'generate',
      async () => (await getTeamInviteLink(teamId)) ?? regenerateTeamInviteLink(teamId),
    )
  }

  async function regenerateInviteLink() {
    const isDone = await mutate('regenerate', () => regenerateTeamInviteLink(teamId))
    if (isDone) toast.success(t('people.inviteLinkRegenerated'))
    // If only the answer was lost, the shown link has ended.
    else await readAgain()
  }

  return { link, url, mutation, read, ensureWorkspaceInviteLink, regenerateInviteLink }
}
