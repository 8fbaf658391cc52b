import { onScopeDispose, watch } from 'vue'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { useTeamStore } from '@/store/team'
import { useUnreadStore } from '@/store/unread'

/** Follows what needs the person in the current team. */
export function useUnreadRun() {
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
