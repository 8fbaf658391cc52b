/** A new bot's name in addresses. It follows the display name until the user types one; the server judges it. */
import { ref, watch } from 'vue'
import { fetchBotNameStatus } from '@/composables/api/bot-name-status'

const DEBOUNCE_MS = 400
const MAX_SLUG_LENGTH = 48
const LAST_SUFFIX = 50

const trimDashes = (text: string) => text.replace(/^-+|-+$/g, '')

export const slugifyName = (text: string) =>
  trimDashes(trimDashes(text.toLowerCase().replace(/[^a-z0-9]+/g, '-')).slice(0, MAX_SLUG_LENGTH))

interface BotNameOptions {
  /** The name to start with. It counts as typed by the user. */
  initial?: string
  /** The name of a request that may have gone through: if it is taken, then by this very bot. */
  ownName?: string
}

export function useBotName(displayName: () => string, { initial, ownName }: BotNameOptions = {}) {
  const name = ref(initial ?? '')
  const nameTouched = ref(initial !== undefined)
  /** "idle", "checking", "available", or the server's reason against the name. */
  const nameStatus = ref('idle')

  async function checkNameAvailability(base: string, isCurrent: () => boolean) {
    const candidates = nameTouched.value ? 1 : LAST_SUFFIX
    for (let number = 1; number <= candidates; number++) {
      const candidate = number === 1 ? base : `${base}-${number}`
      const outcome = candidate === ownName ? 'available' : await fetchBotNameStatus({ name: candidate })
      if (!isCurrent()) return
      if (outcome === 'taken') continue
      nameStatus.value = outcome
      if (outcome === 'available' && candidate !== base) name.value = candidate
      return
    }
    nameStatus.value = 'taken'
  }

  watch(
    displayName,
    (text) => {
      if (!nameTouched.value) name.value = slugifyName(text)
    },
    { immediate: true },
  )

  watch(
    [name, nameTouched],
    ([text], _, onCleanup) => {
      const base = text.trim()
      nameStatus.value = base ? 'checking' : 'idle'
      if (!base) return
      let isCurrent = true
      const timer = setTimeout(() => checkNameAvailability(base, () => isCurrent), DEBOUNCE_MS)
      onCleanup(() => {
        isCurrent = false
        clearTimeout(timer)
      })
    },
    { immediate: true },
  )

  function handleNameInput(text: string) {
    nameTouched.value = true
    name.value = text
  }

  return { name, nameStatus, handleNameInput }
}
