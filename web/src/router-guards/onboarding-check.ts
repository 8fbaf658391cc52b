/*
 * Decides whether the wizard comes first: a forced one wins, people who don't own the current team
 * skip it, and the server is asked only if the store doesn't say it is completed.
 */
import { hasStoredCreation } from '@/lib/created-bot-session'
import { isOnboardingForced, readOnboardingBotResult } from '@/lib/onboarding-session'
import { useTeamStore } from '@/store/team'
import { useUserStore } from '@/store/user'
import { isCurrentTeamOwner } from './team-runtime-gate'

/** Resolves to false when the wizard has to come first. */
export async function ensureOnboarding(): Promise<boolean> {
  if (isOnboardingForced()) return false
  const teamStore = useTeamStore()
  await teamStore.ensureLoaded()
  if (!isCurrentTeamOwner(teamStore)) return true
  const userStore = useUserStore()
  if (userStore.onboardingCompleted) return true
  // Without a result from `fetchMe`, the wizard isn't demanded.
  return (await userStore.fetchMe()) ? userStore.onboardingCompleted : true
}

export const hasOnboardingInProgress = () => hasStoredCreation() || readOnboardingBotResult() !== null
