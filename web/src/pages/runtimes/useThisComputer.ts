/** The computer on which the desktop application runs, as one of the user's computers. */
import { postUsersMeRuntimes, type RemoteRuntime } from '@tavro/sdk'
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import type { DesktopRuntimeState } from '@shared/bridge'
import { useAccountRuntimes, useComputerAccessActions } from '@/components/computer/use-computer-access'
import { useVisiblePoll } from '@/composables/useVisiblePoll'
import { UserFacingError } from '@/lib/api-error'
import { toastApiError } from '@/lib/api-error-toast'
import type { DesktopRuntimeBridge } from '@/lib/desktop-shell'
import { createGeneration } from '@/utils/generation'

const APPEAR_POLL_MS = 1000

export type ThisComputer = ReturnType<typeof useThisComputer>

export function useThisComputer(bridge: DesktopRuntimeBridge) {
  const { t } = useI18n()
  const { runtimes, refetch } = useAccountRuntimes()
  const { removeComputer } = useComputerAccessActions()

  const state = shallowRef<DesktopRuntimeState>()
  const reading = ref<'loading' | 'failed' | 'done'>('loading')
  const saving = ref(false)
  const creating = ref(false)
  const dialogOpen = ref(false)
  const step = ref<'name' | 'access'>('name')
  /** The id of this computer once it has been made available, until the server lists it. */
  const awaitingId = ref('')
  /** The id of this computer after it left the shell, while the server may still list it. */
  const retiringId = ref('')

  const listed = computed(() => runtimes.value?.find(({ id }) => id && id === state.value?.runtimeId))
  const registered = computed(() => (state.value?.enabled ? listed.value : undefined))
  const isActive = computed(() => !!state.value?.enabled && state.value.status !== 'stopped')
  const name = computed(
    () =>
      state.value?.runtimeName ||
      listed.value?.name ||
      state.value?.deviceName ||
      t('runtimes.thisComputer.fallbackName'),
  )
  const isThisOne = ({ id }: RemoteRuntime) =>
    [state.value?.runtimeId, awaitingId.value, retiringId.value].includes(id)

  const announced = createGeneration()
  onScopeDispose(
    bridge.onRuntimeStateChanged((next) => {
      announced.advance()
      state.value = next
      reading.value = 'done'
    }),
  )

  /** Keeps the shell's answer, unless the shell has announced a state meanwhile: that one may be newer. */
  async function ask(request: () => Promise<DesktopRuntimeState>) {
    const isCurrent = announced.begin()
    const answer = await request()
    if (isCurrent()) state.value = answer
  }

  async function loadDesktopRuntimeState() {
    reading.value = 'loading'
    try {
      await ask(() => bridge.runtimeState())
    } catch (failure) {
      console.warn('[computers] reading this computer failed', failure)
    }
    reading.value = state.value ? 'done' : 'failed'
  }

  async function toggleDesktopRuntime(turnOn: boolean) {
    if (!state.value || saving.value || turnOn === isActive.value) return
    if (!state.value.enabled) {
      step.value = 'name'
      dialogOpen.value = true
      return
    }
    saving.value = true
    try {
      await ask(() => bridge.setRuntimePaused(!turnOn))
    } catch (failure) {
      toastApiError(failure, t(`runtimes.thisComputer.${turnOn ? 'enableFailed' : 'disableFailed'}`))
    } finally {
      saving.value = false
    }
  }

  async function createCredential(computerName: string) {
    creating.value = true
    try {
      return (await postUsersMeRuntimes({ body: { name: computerName }, throwOnError: true })).data
    } finally {
      creating.value = false
    }
  }

  async function enableDesktopRuntime(computerName: string) {
    if (saving.value || awaitingId.value) return
    saving.value = true
    let createdId = ''
    try {
      const { id, key, team_id } = await createCredential(computerName)
      createdId = id
      if (!id || !key) throw new UserFacingError(t('runtimes.thisComputer.invalidCredential'))
      awaitingId.value = id
      const teamId = team_id?.trim()
      await ask(() =>
        bridge.configureRuntime({ runtimeId: id, name: computerName, key, ...(teamId && { teamId }) }),
      )
      void refetch()
    } catch (failure) {
      awaitingId.value = ''
      if (createdId) await retire(createdId)
      toastApiError(failure, t('runtimes.thisComputer.enableFailed'))
    } finally {
      saving.value = false
    }
  }

  /** Revokes a key that the shell never got to use. If that fails, the computer is listed, and can be removed there. */
  async function retire(id: string) {
    retiringId.value = id
    await removeComputer(id).catch((failure) =>
      console.warn('[computers] revoking an unused key failed', failure),
    )
    retiringId.value = ''
  }

  async function removeDesktopRuntime() {
    if (!state.value || saving.value) return
    saving.value = true
    retiringId.value = state.value.runtimeId ?? ''
    try {
      await ask(() => bridge.configureRuntime(null))
      if (retiringId.value) await removeComputer(retiringId.value)
    } catch (failure) {
      toastApiError(failure, t('runtimes.revokeFailed'))
    } finally {
      retiringId.value = ''
      saving.value = false
    }
  }

  useVisiblePoll(() => refetch(), APPEAR_POLL_MS, { enabled: () => !!awaitingId.value })
  watch(
    () => state.value?.status,
    (status) => {
      if (!awaitingId.value || (status !== 'error' && status !== 'disabled')) return
      awaitingId.value = ''
      dialogOpen.value = false
    },
  )
  // Ask which bots may use the new computer: none is allowed yet.
  watch(registered, (record) => {
    if (!record || record.id !== awaitingId.value) return
    awaitingId.value = ''
    step.value = 'access'
  })
  watch(dialogOpen, (isOpen) => {
    if (!isOpen) awaitingId.value = ''
  })
  void loadDesktopRuntimeState()

  return reactive({
    state,
    reading,
    saving,
    creating,
    isAwaited: computed(() => !!awaitingId.value),
    dialogOpen,
    step,
    registered,
    isActive,
    name,
    isThisOne,
    loadDesktopRuntimeState,
    toggleDesktopRuntime,
    enableDesktopRuntime,
    removeDesktopRuntime,
  })
}
