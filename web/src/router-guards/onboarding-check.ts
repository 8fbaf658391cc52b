import { ONBOARDING_KEYS, readOnboardingBotResult, readOnboardingCreation } from '@/lib/onboarding-session'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { safeLocalGet } from '@/utils/safe-storage'
import { isCurrentTeamOwner } from './team-runtime-gate'

/** True when the person may use the application without the first-run wizard. */
export async function ensureOnboarding(): Promise<boolean> {
  if (safeLocalGet(ONBOARDING_KEYS.forceOnboarding)?.trim() === '1') return false
  const teamStore = useTeamStore()
  await teamStore.ensureLoaded()
  if (!isCurrentTeamOwner(teamStore)) return true
  const userStore = useUserStore()
  if (userStore.onboardingCompleted) return true
  return (await userStore.fetchMe()) ? userStore.onboardingCompleted : true
}

export const hasOnboardingInProgress = () =>
  readOnboardingCreation() !== null || readOnboardingBotResult() !== null
