import { onScopeDispose, watch } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { useTeamStore } from '@/store/team'
import { useUnreadStore } from '@/store/unread'

/** Keeps the unread marks of the current team up to date. */
export function useUnreadUpdates() {
  const team = useTeamStore()
  const unread = useUnreadStore()
  watch(
    () => team.currentTeamId,
    (teamId) => {
      unread.reset()
      if (teamId) unread.start()
    },
    { immediate: true },
  )
  onScopeDispose(onAuthSessionCleared(unread.reset))
  onScopeDispose(unread.stop)
}
