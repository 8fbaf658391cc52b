/** The ticket that is being written. It outlives the form, which exists only while the dialog shows it. */
import type { BotRecord } from '@/store/chat/types'
import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { currentTeamId } from '@/lib/api-client'
import { toastApiError } from '@/lib/api-error-toast'
import { cutText } from '@/utils/cut-text'
import { keptByWindow } from '@/utils/kept-by-window'
import { useDraftAttachments } from '../attachments/useDraftAttachments'
import { createIdempotencyKey, payloadFingerprint } from '../idempotency-key'
import { isBodyTooLong } from '../support-api'
import { useCreateSupportTicket } from '../support-writes'
import type { FeedbackPrefill } from '../use-feedback-dialog'

/** Stands for no bot, since a select takes no empty value. */
export const NO_BOT = '__none__'
export const SUBJECT_MAX_LENGTH = 200
export const SUBJECT_INPUT_ID = 'feedback-subject'
export const DETAILS_INPUT_ID = 'feedback-details'

export interface FollowUp {
  ticketId: string
  number: string
  subject: string
}
interface TicketText {
  subject: string
  body: string
}
const halfWritten = keptByWindow<TicketText>('half-written-ticket')

type Bot = Pick<BotRecord, 'id' | 'name' | 'display_name'>
export type TicketDraft = ReturnType<typeof useTicketDraft>

function withBotLine(details: string, bot: Bot | undefined): string {
  if (!bot) return details
  const line = `Bot: ${bot.display_name || bot.name || bot.id} (${bot.id})`
  return details ? `${details}\n\n---\n${line}` : line
}

export function useTicketDraft(bots: Readonly<Ref<readonly Bot[]>>) {
  const { t } = useI18n()
  const { mutateAsync: create, isLoading: isSending } = useCreateSupportTicket()
  const subject = ref('')
  const body = ref('')
  const followUp = shallowRef<FollowUp>()
  const botId = ref(NO_BOT)
  const attachments = useDraftAttachments()
  let isBotPicked = false
  let appliedPrefill: TicketText | undefined
  /** The request ids by team. An id that one team may have stored never goes to another, and waits for its own. */
  const requestIds = new Map<string, ReturnType<typeof createIdempotencyKey>>()
  /** The chosen bot and ticket by team. Back in the team, a second try has to find the same ones chosen. */
  const choicesLeftBehind = new Map<string, { botId: string; followUp?: FollowUp }>()

  const wasRefused = ref(false)
  const fullBody = computed(() =>
    withBotLine(
      body.value.trim(),
      bots.value.find(({ id }) => id === botId.value),
    ),
  )
  const isTooLong = computed(() => wasRefused.value && isBodyTooLong(fullBody.value))
  const canSend = computed(
    () =>
      !isSending.value &&
      !!subject.value.trim() &&
      (!!body.value.trim() || attachments.items.value.length > 0),
  )

  const hasChoices = () => attachments.items.value.length > 0 || !!followUp.value || isBotPicked
  const hasOwnInput = () => !!subject.value.trim() || !!body.value.trim() || hasChoices()

  function reset() {
    appliedPrefill = undefined
    subject.value = ''
    body.value = ''
    wasRefused.value = false
    attachments.clear()
    choicesLeftBehind.clear()
    forgetTeamChoices()
  }

  function forgetTeamChoices() {
    followUp.value = undefined
    isBotPicked = false
    botId.value = NO_BOT
  }

  watch(currentTeamId, (teamId, formerTeamId) => {
    if (isBotPicked) choicesLeftBehind.set(formerTeamId, { botId: botId.value, followUp: followUp.value })
    forgetTeamChoices()
    const choices = choicesLeftBehind.get(teamId)
    if (!choices) return
    pickBot(choices.botId)
    followUp.value = choices.followUp
  })

  const isPrefill = () => appliedPrefill?.subject === subject.value && appliedPrefill.body === body.value

  /** Clears a text that another screen has prefilled, unless the user has changed something. */
  function dropUntouchedPrefill() {
    if (isPrefill() && !hasChoices()) reset()
  }

  async function restoreText() {
    const left = await halfWritten.read()
    if (left && !hasOwnInput()) [subject.value, body.value] = [left.subject, left.body]
  }
  const textRestored = restoreText()
  watch([subject, body], () => {
    const isWritten = !!(subject.value || body.value) && !isPrefill()
    halfWritten.keep(isWritten ? { subject: subject.value, body: body.value } : undefined)
  })

  function applyPrefill(prefill: FeedbackPrefill) {
    if (isSending.value) return
    const wasEmpty = !hasOwnInput()
    if (prefill.subject && !subject.value.trim()) subject.value = cutText(prefill.subject, SUBJECT_MAX_LENGTH)
    if (prefill.body && !body.value.trim()) body.value = prefill.body
    if (wasEmpty && hasOwnInput()) appliedPrefill = { subject: subject.value, body: body.value }
  }

  function suggestBot(id: string | null | undefined) {
    if (!isBotPicked) botId.value = bots.value.find((bot) => bot.id === id)?.id ?? NO_BOT
  }

  function pickBot(id: string) {
    isBotPicked = true
    botId.value = id
  }

  function followUpOn(closed: FollowUp) {
    if (isSending.value) return
    appliedPrefill = undefined
    followUp.value = closed
    if (!subject.value.trim()) subject.value = cutText(closed.subject, SUBJECT_MAX_LENGTH)
  }

  /** Resolves to the new ticket's id, when there is one that the current team can open. */
  async function send(): Promise<string | undefined> {
    wasRefused.value = isBodyTooLong(fullBody.value)
    if (wasRefused.value || !canSend.value) return undefined
    // From here on the whole draft counts as the user's own, the bot included: a second try has to find it unchanged.
    isBotPicked = true
    appliedPrefill = undefined

    const teamId = currentTeamId.value
    const holder = requestIds.get(teamId) ?? createIdempotencyKey()
    requestIds.set(teamId, holder)
    const fields = {
      subject: subject.value.trim(),
      body: fullBody.value,
      followUpOfTicketId: followUp.value?.ticketId,
    }
    const files = attachments.files.value
    try {
      const requestId = holder.forPayload(payloadFingerprint(fields, files))
      const { ticket } = await create({ ...fields, files, requestId })
      holder.reset()
      reset()
      // The watcher above has ended if the user has left for another page meanwhile.
      halfWritten.keep(undefined)
      return teamId === currentTeamId.value ? ticket?.ticket_id : undefined
    } catch (error) {
      toastApiError(error, t('feedback.form.sendFailed'))
      return undefined
    }
  }

  return {
    subject,
    body,
    followUp,
    botId,
    attachments,
    /** Settles once a text that was left half-written is back. */
    textRestored,
    isSending,
    isTooLong,
    canSend,
    dropUntouchedPrefill,
    applyPrefill,
    suggestBot,
    pickBot,
    followUpOn,
    send,
  }
}
