/**
 * Notifies the user of sessions that need attention and are on screen in no window: once for each session, whatever the
 * number of windows. The desktop shell shows the notifications itself; in a browser the tabs agree among themselves. A
 * window that has the focus also announces the session to screen readers.
 */
import { onScopeDispose, watchEffect } from 'vue'
import { useRouter } from 'vue-router'
import { promiseTimeout } from '@vueuse/core'
import { i18n } from '@/i18n'
import { isRecord } from '@/utils/records'
import { announce } from '@/lib/announcer'
import { onAuthSessionCleared } from '@/lib/auth-session'
import { useChatStore } from '@/store/chat-list'
import { useNotificationSettings } from '@/store/notification-settings'
import { type UnreadEntry, useUnreadStore } from '@/store/unread'
import { safeLocalGet, safeLocalSet } from '@/utils/safe-storage'
import { attentionFocusOf, attentionLabelKey, sessionAttentionPath } from '@/utils/session-attention'
import { createGeneration } from '@/utils/generation'
import { isSessionViewed } from './useSessionViewing'

/** Messages between windows: "viewing" is the question "is this session on screen?", "viewed" the answer. */
type AttentionProbeMessage = { type: 'viewing' | 'viewed'; id: string; sessionId: string }

const CHANNEL = 'tavro-session-attention'
const ANSWER_WITHIN_MS = 120
const SPOKEN_AFTER_MS = 1000
const LONGEST_TITLE = 256
const STORED_EVERYWHERE_AFTER_MS = 10_000

export function useSessionNotifications() {
  const router = useRouter()
  const settings = useNotificationSettings()
  const unread = useUnreadStore()
  const chat = useChatStore()
  const shell = window.api?.desktop

  let isDisposed = false
  const signIn = createGeneration()
  const windows = askOtherWindows()

  async function deliver(entry: UnreadEntry) {
    const isSignedIn = signIn.begin()
    const { sessionId, attentionAt } = entry
    const isWanted = () =>
      !isDisposed &&
      isSignedIn() &&
      settings.active &&
      !isSessionViewed(sessionId) &&
      unread.entries.get(sessionId)?.attentionAt === attentionAt

    if (!isWanted() || (await windows.isViewedElsewhere(entry)) || !isWanted()) return
    const text = textOf(entry)
    if (shell) {
      const { botId } = entry
      await shell.notify({ botId, sessionId, attentionAt, ...text, ...attentionFocusOf(entry) })
      return
    }
    await oneTabAtATime(async () => {
      if (isWanted() && !wasShown(entry) && (await claim(entry))) showInBrowser(entry, text)
    })
  }

  const textOf = (entry: UnreadEntry) => ({
    title: titleOf(entry),
    body: i18n.global.t(attentionLabelKey(entry.kind)),
  })

  function titleOf({ botId, title }: UnreadEntry) {
    const bot = chat.bots.find(({ id }) => id === botId)
    const botLabel = bot?.display_name || bot?.name || 'Tavro'
    const text = `${botLabel} · ${title || i18n.global.t('chat.untitledSession')}`
    return text.slice(0, LONGEST_TITLE).replace(/[\uD800-\uDBFF]$/, '')
  }

  function showInBrowser(entry: UnreadEntry, { title, body }: { title: string; body: string }) {
    const { botId, sessionId, attentionAt } = entry
    // Browsers say nothing of a notification that replaces another, unless they are asked to.
    const options = { body, tag: `tavro:${sessionId}`, renotify: true }
    const notification = new Notification(title, options)
    notification.onclick = () => {
      notification.close()
      window.focus()
      void router.push(sessionAttentionPath(botId, sessionId, attentionFocusOf(entry)))
    }
    safeLocalSet(shownKey(sessionId), attentionAt)
  }

  /**
   * Announces an entry to screen readers. Waits first, since a new chat is on screen a moment after its first reply.
   */
  async function speak(entry: UnreadEntry) {
    await promiseTimeout(SPOKEN_AFTER_MS)
    if (isDisposed || !document.hasFocus() || !unread.isUnread(entry.sessionId)) return
    if (isSessionViewed(entry.sessionId)) return
    const { title, body } = textOf(entry)
    announce(`${title}: ${body}`)
  }

  const stopListening = unread.onAttention((entry) => {
    void speak(entry)
    deliver(entry).catch((error: unknown) => {
      console.warn('Failed to deliver session notification:', error)
    })
  })
  const stopFollowingSignOut = onAuthSessionCleared(signIn.advance)
  if (shell) {
    watchEffect(() => {
      shell.setBadgeCount(unread.total).catch((error: unknown) => {
        console.warn('Failed to update unread badge:', error)
      })
    })
  }

  onScopeDispose(() => {
    isDisposed = true
    stopListening()
    stopFollowingSignOut()
    windows.close()
  })
}

function askOtherWindows() {
  const channel = typeof BroadcastChannel === 'undefined' ? undefined : new BroadcastChannel(CHANNEL)
  const questions = new Map<string, (isViewed: boolean) => void>()

  channel?.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
    if (!isProbe(data)) return
    if (data.type === 'viewed') questions.get(data.id)?.(true)
    else if (data.type === 'viewing' && isSessionViewed(data.sessionId)) {
      channel.postMessage({ ...data, type: 'viewed' })
    }
  })

  return {
    async isViewedElsewhere({ sessionId, attentionAt }: UnreadEntry): Promise<boolean> {
      if (!channel) return false
      const id = `${sessionId}@${attentionAt}`
      const answer = new Promise<boolean>((resolve) => {
        questions.set(id, resolve)
        setTimeout(resolve, ANSWER_WITHIN_MS, false)
      })
      channel.postMessage({ type: 'viewing', id, sessionId } satisfies AttentionProbeMessage)
      const isViewed = await answer
      questions.delete(id)
      return isViewed
    },
    close() {
      for (const answer of questions.values()) answer(true)
      channel?.close()
    },
  }
}

const isProbe = (data: unknown): data is AttentionProbeMessage =>
  isRecord(data) && typeof data.id === 'string' && typeof data.sessionId === 'string'

const shownKey = (sessionId: string) => `tavro-notified:${sessionId}`

const wasShown = ({ sessionId, attentionAt }: UnreadEntry) =>
  Date.parse(safeLocalGet(shownKey(sessionId)) ?? '') >= Date.parse(attentionAt)

/** All tabs hear of an arrival at the same moment, so checking whether it was shown and showing it must be one step. */
async function oneTabAtATime(step: () => Promise<void>) {
  if (!navigator.locks) await step()
  else await navigator.locks.request('tavro-system-notification', step)
}

/** Claims an arrival for this tab by a lock of its own: what a tab stores reaches the others a little later. */
function claim({ sessionId, attentionAt }: UnreadEntry): Promise<boolean> {
  if (!navigator.locks) return Promise.resolve(true)
  return new Promise((resolve, reject) => {
    const name = `${shownKey(sessionId)}@${attentionAt}`
    const hold = async (lock: Lock | null) => {
      resolve(lock !== null)
      if (lock) await promiseTimeout(STORED_EVERYWHERE_AFTER_MS)
    }
    navigator.locks.request(name, { ifAvailable: true }, hold).catch(reject)
  })
}
