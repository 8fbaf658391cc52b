/** The size of a new bot's computer, on a server that runs the workspaces itself. */
import type { BotCreateRequest } from '@tavro/sdk'
import { computed, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { useComputerClasses, useComputerUsage } from '@/composables/api/useComputerClasses'

const GIB = 1024 ** 3
const DEFAULT_DISK_GIB = 20

export function useNewComputer(isCloud: () => boolean, initial?: BotCreateRequest['metadata']) {
  const { t } = useI18n()
  const { data: catalog, classes, error, isLoading, refetch } = useComputerClasses(isCloud)
  const { data: usage } = useComputerUsage(isCloud)
  const classCode = ref(initial?.initial_workspace_class_code ?? '')
  const diskGib = ref((initial?.initial_volume_capacity_bytes ?? DEFAULT_DISK_GIB * GIB) / GIB)

  const maxBytes = computed(() => catalog.value?.max_storage_bytes ?? 0)
  const limit = computed(() =>
    catalog.value ? Math.max(1, Math.floor(maxBytes.value / GIB)) : DEFAULT_DISK_GIB,
  )
  /** Undefined while the team's usage is unknown, which must not count as zero. */
  const storage = computed(() => {
    if (!catalog.value || !usage.value || usage.value.storage_complete === false) return undefined
    const bytes = usage.value.storage_bytes ?? 0
    if (!Number.isFinite(bytes) || bytes < 0) return undefined
    const used = Math.ceil(bytes / GIB)
    return { used, limit: limit.value, remaining: Math.max(0, limit.value - used) }
  })
  const maxDiskGib = computed(() => storage.value?.remaining ?? limit.value)
  const isExhausted = computed(() => storage.value?.remaining === 0)
  const diskNotice = computed(() => {
    if (!storage.value?.used) return ''
    return t(
      isExhausted.value ? 'bots.sandboxDemo.storageExhausted' : 'bots.sandboxDemo.storageUsage',
      storage.value,
    )
  })

  const isOffered = computed(() => classes.value.some(({ code }) => code === classCode.value))
  watch(
    [catalog, maxDiskGib],
    () => {
      if (!catalog.value) return
      diskGib.value = Math.max(1, Math.min(diskGib.value, maxDiskGib.value))
      if (!isOffered.value) classCode.value = catalog.value.default_class_code || classes.value[0]?.code || ''
    },
    { immediate: true },
  )

  const isFrozen = computed(() => isLoading.value || !!error.value)
  const isValid = computed(() => {
    const size = diskGib.value
    const fits =
      Number.isSafeInteger(size) && size >= 1 && size * GIB <= maxBytes.value && size <= maxDiskGib.value
    return !isCloud() || (fits && isOffered.value && !isFrozen.value)
  })
  const metadata = computed(() =>
    isCloud()
      ? { initial_workspace_class_code: classCode.value, initial_volume_capacity_bytes: diskGib.value * GIB }
      : undefined,
  )

  return {
    classes,
    classCode,
    diskGib,
    maxDiskGib,
    diskNotice,
    isExhausted,
    error,
    isFrozen,
    isValid,
    metadata,
    refetch,
  }
}
