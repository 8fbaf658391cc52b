import {
  getBotsByBotIdAclChannelIdentities,
  getBotsByBotIdAclChannelTypesByChannelTypeConversations,
  getChannels,
} from '@tavro/sdk'
import { computed, reactive } from 'vue'
import { useI18n } from 'vue-i18n'
import { useCombinedReads } from '@/composables/useCombinedReads'
import { useQuery } from '@/lib/query'
import { channelTypeDisplayName } from '@/utils/channel-type-label'
import { groupSubject, identitySubject } from './member-rows'

export type AccessCandidates = ReturnType<typeof useAccessCandidates>

const IDENTITY_LIMIT = 100

/**
 * The platforms, people and group chats that rules can name. A failed read leaves fewer to choose from, and the tab
 * usable.
 */
export function useAccessCandidates(botId: string) {
  const { t } = useI18n()

  const catalog = useQuery({
    key: ['channels'],
    query: async ({ signal }) => (await getChannels({ signal, throwOnError: true })).data,
  })
  const metas = computed(() => new Map((catalog.data.value ?? []).map((meta) => [meta.type.trim(), meta])))
  const formatPlatformName = (type: string) =>
    channelTypeDisplayName(t, type, metas.value.get(type)?.display_name)
  /** The platforms to which access rules don't apply. The web chat is another exception. */
  const ownerOnlyTypes = computed(() =>
    [...metas.value].filter(([, meta]) => meta.owner_only).map(([type]) => type),
  )
  const isExcluded = (type: string) => type === 'web' || ownerOnlyTypes.value.includes(type)
  const platformOptions = computed(() =>
    [...metas.value.keys()]
      .filter((type) => type && !isExcluded(type))
      .map((value) => ({ value, label: formatPlatformName(value) }))
      .toSorted((a, b) => a.label.localeCompare(b.label)),
  )

  const seenPeople = useQuery({
    key: ['bot-acl-identities', botId],
    async query({ signal }) {
      const request = { path: { bot_id: botId }, query: { limit: IDENTITY_LIMIT }, signal }
      return (await getBotsByBotIdAclChannelIdentities({ ...request, throwOnError: true })).data
    },
  })

  const { data: seenChats } = useQuery({
    key: ['bot-acl-group-candidates', botId],
    enabled: () => metas.value.size > 0,
    async query({ signal }) {
      const lists = platformOptions.value.map(async ({ value: channel_type }) => {
        const path = { bot_id: botId, channel_type }
        const { data } = await getBotsByBotIdAclChannelTypesByChannelTypeConversations({ path, signal })
        return (data?.items ?? []).map((item) => ({ ...item, channel: item.channel || channel_type }))
      })
      return (await Promise.all(lists)).flat()
    },
  })

  const people = computed(() =>
    (seenPeople.data.value?.items ?? [])
      .filter(({ id, channel = '' }) => id && !isExcluded(channel))
      .map((seen) => ({
        ...identitySubject(seen),
        keywords: [seen.channel_subject_id ?? '', seen.channel ?? ''],
      })),
  )
  const groups = computed(() =>
    (seenChats.value ?? [])
      .filter(
        (seen) => seen.conversation_type === 'group' && seen.conversation_id && !isExcluded(seen.channel),
      )
      .map((seen) => ({ ...groupSubject(seen), keywords: [seen.conversation_id ?? '', seen.channel] }))
      .filter((group, index, all) => all.findIndex(({ key }) => key === group.key) === index),
  )

  const read = useCombinedReads(catalog, seenPeople)

  return reactive({
    platformOptions,
    ownerOnlyTypes,
    people,
    groups,
    formatPlatformName,
    /** What a picker says when it offers nothing: `key`, unless a read has failed. */
    emptyText: (key: string) => t(read.error.value ? 'common.loadFailed' : key),
    retry: read.retry,
  })
}
