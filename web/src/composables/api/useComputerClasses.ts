/** The sizes in which the current team may have cloud computers, and how much of its quota is taken. */
import { type ComputerClass, getWorkspaceClasses, getWorkspaceResourceUsage } from '@tavro/sdk'
import { computed, type MaybeRefOrGetter, toValue } from 'vue'
import { getCurrentTeamId } from '@/lib/api-client'
import { useQuery } from '@/lib/query'
import { bytesPerGiB } from '@/utils/computer-capacity'
import { asText } from '@/utils/records'

const MAX_MILLICORES = 8000
const MAX_MEMORY_BYTES = 16 * bytesPerGiB

const isWithin = (amount: unknown, max: number) => typeof amount === 'number' && amount > 0 && amount <= max

const isUsableClass = (offer: Partial<ComputerClass> | null) =>
  !!asText(offer?.code) &&
  typeof offer?.name === 'string' &&
  isWithin(offer.cpu_millicores, MAX_MILLICORES) &&
  isWithin(offer.memory_bytes, MAX_MEMORY_BYTES)

export function useComputerClasses(enabled: MaybeRefOrGetter<boolean>) {
  const query = useQuery({
    key: () => ['computer-classes', getCurrentTeamId()],
    enabled: () => toValue(enabled) && !!getCurrentTeamId(),
    query: async ({ signal }) => (await getWorkspaceClasses({ signal, throwOnError: true })).data,
  })
  return { ...query, classes: computed(() => (query.data.value?.classes ?? []).filter(isUsableClass)) }
}

export const computerUsageQueryKey = (teamId: string) => ['computer-usage', teamId]

export const useComputerUsage = (enabled: MaybeRefOrGetter<boolean>) =>
  useQuery({
    key: () => computerUsageQueryKey(getCurrentTeamId()),
    enabled: () => toValue(enabled) && !!getCurrentTeamId(),
    query: async ({ signal }) => (await getWorkspaceResourceUsage({ signal, throwOnError: true })).data,
  })
