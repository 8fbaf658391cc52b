/** The unsent reply of each ticket. The dialog holds them, so that a send may end after its box has gone. */
import { toast } from '@tavro/ui'
import { computed, effectScope, ref, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { toastApiError } from '@/lib/api-error-toast'
import { keptByWindow } from '@/utils/kept-by-window'
import { useDraftAttachments } from '../attachments/useDraftAttachments'
import { createIdempotencyKey, payloadFingerprint } from '../idempotency-key'
import { isBodyTooLong } from '../support-api'
import { useAppendSupportMessage } from '../support-writes'

export const REPLY_INPUT_ID = 'feedback-reply'

export type ReplyDraft = ReturnType<ReturnType<typeof useReplyDrafts>>

export function useReplyDrafts() {
  const { t } = useI18n()
  const { mutateAsync: append } = useAppendSupportMessage()
  // Owns the watchers and computed values of every draft. Otherwise they would belong to the
  // component that first asks for the draft, and stop when it is unmounted.
  const scope = effectScope()
  const drafts = new Map<string, ReturnType<typeof createDraft>>()

  function createDraft(ticketId: string) {
    const text = ref('')
    const halfWritten = keptByWindow<string>(`half-written-reply:${ticketId}`)
    // The read ends later, so the stored text is taken only if nothing has been typed by then.
    void halfWritten.read().then((left) => (text.value ||= left ?? ''))
    watch(text, (now) => halfWritten.keep(now || undefined))
    const attachments = useDraftAttachments()
    const holder = createIdempotencyKey()
    const isSending = ref(false)
    const canSend = computed(
      () => !isSending.value && (!!text.value.trim() || attachments.items.value.length > 0),
    )

    /** Resolves to whether the reply has arrived. */
    async function send(): Promise<boolean> {
      if (!canSend.value) return false
      const body = text.value.trim()
      // Text and files are taken before the wait, so the fingerprint and the request describe the
      // same content even if the user types on.
      const files = attachments.files.value
      if (isBodyTooLong(body)) {
        toast.error(t('feedback.thread.tooLong'))
        return false
      }
      // Set before the first wait, so a second click finds `canSend` false and sends nothing.
      isSending.value = true
      try {
        // A retry with the same text and files reuses the request id, and an edit gets a new one.
        // After a success the id is dropped, so sending "Thanks" twice on purpose gives two
        // messages.
        const requestId = holder.forPayload(payloadFingerprint({ ticket: ticketId, body }, files))
        await append({ ticketId, requestId, body, files })
        holder.reset()
        text.value = ''
        // The watcher above has ended if the user has left for another page meanwhile.
        halfWritten.keep(undefined)
        attachments.clear()
        return true
      } catch (error) {
        // Text, files and request id all stay as they are, ready for another try.
        toastApiError(error, t('feedback.thread.sendFailed'))
        return false
      } finally {
        isSending.value = false
      }
    }

    return { text, attachments, isSending, canSend, send }
  }

  return (ticketId: string) => {
    // A ticket gets one draft, however often its box is opened. `run` gives undefined once the
    // scope has stopped, so a new draft can be made only while the scope is active.
    const draft = drafts.get(ticketId) ?? scope.run(() => createDraft(ticketId))!
    drafts.set(ticketId, draft)
    return draft
  }
}
