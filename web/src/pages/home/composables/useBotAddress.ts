/**
 * Keeps the address and the window's bot in step. An address selects a bot, and a bot that is selected elsewhere
 * changes the address; neither of these changes triggers the other.
 */
import { useIntervalFn } from '@vueuse/core'
import { nextTick, proxyRefs, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { fetchBot, isFormerName } from '@/composables/api/fetch-bot'
import { CHAT_ROUTE_NAMES } from '@/constants/chat-routes'
import { pageAddressOf } from '@/lib/page-address'
import { useChatStore } from '@/store/chat-list'
import { trimmedText } from '@/utils/records'
import { useTabScopedStorage } from '@/utils/tab-scoped-storage'
import { createGeneration } from '@/utils/generation'
import { useAgentLink } from './agent/useAgentLink'

/** How often a bot that could not be read is asked for again. */
const RETRY_MS = 3000

export function useBotAddress() {
  const chat = useChatStore()
  const route = useRoute()
  const address = pageAddressOf(useRouter())
  const maybeStartExternalAgentSession = useAgentLink()
  const urlBotPending = ref(false)
  const missingBotName = ref('')
  const urlBotFailedName = ref('')
  const lookups = createGeneration()
  /** Above zero while the page itself switches to the bot that the address names. */
  let suppressUrlSync = 0

  const addressedName = () => trimmedText(route.params.botName)
  const selectedId = () => trimmedText(chat.currentBotId)
  const isOnChatPage = () => CHAT_ROUTE_NAMES.has(route.name)

  /** The id and name of the last bot, to recognise it before the list of bots has loaded. */
  const currentBotRoute = useTabScopedStorage('chat-bot-route', '', { seed: true })
  const listedName = (botId: string) => trimmedText(chat.bots.find(({ id }) => id === botId)?.name)
  watch(
    [selectedId, () => chat.bots],
    ([botId]) => {
      const name = listedName(botId)
      if (name) currentBotRoute.value = `${botId}\n${name}`
    },
    { immediate: true },
  )
  function currentBotUrlName() {
    const [botId, name = ''] = currentBotRoute.value.split('\n')
    return listedName(selectedId()) || (botId === selectedId() ? name : '')
  }

  async function resolveBotIdFromName(nameOrId: string) {
    const listed = chat.bots.find(({ id, name }) => id === nameOrId || name === nameOrId)
    return listed?.id ?? trimmedText((await fetchBot(nameOrId))?.id)
  }
  /** The bot's name, or an empty text if it can't be read: the address then stays as it is. */
  async function resolveBotNameFromId(botId: string) {
    if (!botId) return ''
    return listedName(botId) || trimmedText((await fetchBot(botId).catch(() => null))?.name)
  }

  async function syncStoreFromUrl() {
    const name = addressedName()
    const isNewest = lookups.supersede()
    const isCurrent = () => isNewest() && isOnChatPage() && addressedName() === name
    const settle = () => {
      if (isNewest()) urlBotPending.value = false
    }
    const before = selectedId()
    const namesSelected = name === before || name === currentBotUrlName() || isFormerName(before, name)
    const isSelected = !!name && !!before && namesSelected
    missingBotName.value = urlBotFailedName.value = ''
    urlBotPending.value = !!name && !isSelected
    if (!name) return nameAddress(isCurrent)

    let botId: string
    try {
      botId = await resolveBotIdFromName(name)
    } catch {
      if (!isCurrent()) return
      // A bot that is on screen already stays there, without a message.
      if (!isSelected || selectedId() !== before) urlBotFailedName.value = name
      return settle()
    }
    if (!isCurrent()) return
    if (!botId) return leaveMissingBot(name, settle)

    if (botId !== selectedId()) {
      suppressUrlSync++
      const isSwitched = chat.selectBot(botId)
      settle()
      await isSwitched
      suppressUrlSync--
    } else settle()
    if (isCurrent()) await maybeStartExternalAgentSession()
    const properName = isCurrent() ? await resolveBotNameFromId(botId) : ''
    if (properName && properName !== name && isCurrent()) await nameBot(properName)
  }

  /** Gives an address without a bot the name of the one that is selected. */
  async function nameAddress(isCurrent: () => boolean) {
    if (!selectedId()) await chat.initializeWithRecovery()
    if (isCurrent()) await maybeStartExternalAgentSession()
    const botId = selectedId()
    const name = isCurrent() ? await resolveBotNameFromId(botId) : ''
    if (name && isCurrent() && selectedId() === botId) {
      await nameBot(name, { dropsQuery: true })
    }
  }

  async function leaveMissingBot(name: string, settle: () => void) {
    missingBotName.value = name
    if (selectedId()) {
      chat.currentBotId = null
      await nextTick()
    }
    settle()
    void chat.refreshBots()
  }

  useIntervalFn(async () => {
    const name = urlBotFailedName.value
    if (!name || !(await fetchBot(name).catch(() => null))) return
    if (urlBotFailedName.value === name && isOnChatPage()) void syncStoreFromUrl()
  }, RETRY_MS)

  const nameBot = (botName: string, options?: { dropsQuery: boolean }) =>
    address.rename({ name: 'bot', params: { botName } }, options)

  watch(
    [() => route.name, addressedName],
    (_, [formerRoute]) => {
      if (!isOnChatPage()) return
      if (formerRoute && !CHAT_ROUTE_NAMES.has(formerRoute)) void chat.refreshBots()
      void syncStoreFromUrl()
    },
    { immediate: true },
  )
  watch(selectedId, async (botId) => {
    if (suppressUrlSync > 0 || !isOnChatPage()) return
    if (!botId) {
      if (!missingBotName.value && route.name !== 'home') await address.rename({ name: 'home' })
      return
    }
    const name = await resolveBotNameFromId(botId)
    if (name && selectedId() === botId && isOnChatPage() && addressedName() !== name) await nameBot(name)
  })
  // After a rename the former name finds no bot, or one that has taken the name.
  watch([selectedId, () => listedName(selectedId())], async ([botId, name], [formerId, formerName]) => {
    const isRenamed = botId === formerId && name !== '' && formerName !== ''
    if (isRenamed && isOnChatPage() && addressedName() === formerName) await nameBot(name)
  })

  return proxyRefs({
    urlBotPending,
    missingBotName,
    urlBotFailedName,
    retry: () => void (isOnChatPage() && syncStoreFromUrl()),
  })
}
