/** Whether the team's data plane is ready. The first steps don't need it, and give it time to start. */
import { computed, onMounted, onScopeDispose, type Ref, ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import { ONBOARDING_STEPS } from '@/composables/useOnboarding'
import { fetchTeamRuntime, isPlatformApiUnauthorizedError } from '@/lib/team-api'
import { useTeamStore } from '@/store/team'

const RUNTIME_IDLE_POLL_MS = 3000
const RUNTIME_GATED_POLL_MS = 1500

export function useRuntimeReadiness(step: Readonly<Ref<number>>) {
  const router = useRouter()
  const team = useTeamStore()
  const status = ref('')
  const ready = computed(() => status.value === 'READY')
  const failed = computed(() => status.value === 'FAILED')
  const gated = computed(() => step.value >= ONBOARDING_STEPS.bot && !ready.value)
  let timer: ReturnType<typeof setTimeout> | undefined
  let isReading = false
  let isGone = false

  /** Resolves to false when there is no team, or the sign-in has ended. */
  async function readStatus(): Promise<boolean> {
    if (!team.currentTeamId) return false
    try {
      status.value = String((await fetchTeamRuntime(team.currentTeamId)).status ?? '').toUpperCase()
      return true
    } catch (error) {
      // After any other failure the next read asks again.
      return !isPlatformApiUnauthorizedError(error)
    }
  }

  async function checkNow() {
    if (isReading) return
    clearTimeout(timer)
    isReading = true
    const isSignedIn = await readStatus()
    isReading = false
    if (isGone) return
    if (!isSignedIn) await router.replace({ name: 'login' })
    else if (!ready.value && !failed.value)
      timer = setTimeout(checkNow, gated.value ? RUNTIME_GATED_POLL_MS : RUNTIME_IDLE_POLL_MS)
  }

  onMounted(checkNow)
  watch(step, () => {
    if (!ready.value && !failed.value) void checkNow()
  })
  onScopeDispose(() => {
    isGone = true
    clearTimeout(timer)
  })

  return { status, ready, failed, gated, checkNow }
}
