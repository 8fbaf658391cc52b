/** What a pane's composer holds, and what went wrong with it last. */
import { useWindowFocus } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, proxyRefs, ref, shallowReactive, shallowRef, watch } from 'vue'
import { useApiErrorState } from '@/composables/useApiErrorState'
import { useChatStore } from '@/store/chat-list'
import { normalizeRequestedSkills } from '@/store/chat-list.normalize'
import { discardInputDraft } from '@/store/chat/input-drafts'
import type { StartupSendFailure } from '@/store/chat/send/startup-send-failures'
import type { RequestedSkill } from '@/store/chat/types'
import { useWorkspaceTabsStore } from '@/store/workspace-tabs'
import { windowId } from '@/utils/window-identity'
import { SHARED_COMPOSER_SCOPE } from '../../components/chat-pane-send'
import { SessionQueueSubmissionGate } from '../../components/composer/session-queue-submission'
import type { ChatPane } from '../useChatPane'
import { useComposerAttachments } from './useComposerAttachments'
import { useComposerDrafts } from './useComposerDrafts'
import { useKeptReturns } from './useKeptReturns'
import { useOfferedPrompts } from './useOfferedPrompts'
import { useReturnedInputs } from './useReturnedInputs'

export type Composer = ReturnType<typeof useComposer>

export function useComposer({ pane }: { pane: ChatPane }) {
  const chat = useChatStore()
  const workbench = useWorkspaceTabsStore()
  const text = ref('')
  /** Texts that were entered before the message in `text` could go out. They follow it, one by one. */
  const entered = shallowRef<readonly string[]>([])
  /** What the user types after `text` and `entered`. */
  const following = ref('')
  /** Enter was pressed before the text could go out. */
  const isSendHeld = ref(false)
  const draft = computed({
    get: () => [text.value, ...entered.value, following.value].filter(Boolean).join('\n\n'),
    set(all) {
      entered.value = []
      following.value = ''
      text.value = all
      isSendHeld.value = false
    },
  })
  /** The skills that the next message asks for. */
  const skills = shallowRef<RequestedSkill[]>([])
  const returnedSkillNames = shallowReactive(new Set<string>())
  const queueSubmissionGate = shallowReactive(new SessionQueueSubmissionGate())
  const field = shallowRef<HTMLTextAreaElement | null>(null)
  const { inputDraftKey, adoptedDraft, saveDraft } = useComposerDrafts({
    botId: () => pane.botId,
    tabId: () => pane.target.viewId,
    sessionId: () => pane.target.sessionId ?? '',
    isReadOnly: () => pane.composerReadOnly,
    inputText: draft,
    holdsReturnedInput: () => holdsReturnedInput.value,
    hasOpenTab({ key, botId, sessionId, windowId: writtenIn }) {
      const viewId = key.slice(botId.length + 1)
      const target = workbench.workbench.tabs[viewId]?.target
      // In this window a text goes along when its tab shows another chat, and a first message may outlive its tab.
      if (writtenIn === windowId()) return !!target || !!chat.firstSendFor({ botId, viewId })
      return target?.kind === 'chat' && (target.sessionId ?? '') === sessionId
    },
    openDraftBehind: workbench.openDraftBehind,
  })
  const scope = computed(() => inputDraftKey.value || SHARED_COMPOSER_SCOPE)
  const attachments = useComposerAttachments(inputDraftKey.value)
  const { error, setError, setErrorMessage, message } = useApiErrorState()
  /** A message is being sent and still in the composer: its files are being read, or it is the first of a new chat. */
  const isSendStarting = ref(false)
  const isAwaitingFirstSend = computed(
    () => isSendStarting.value || (!!pane.firstSend && !pane.firstSend.revealed),
  )

  const isTextWaiting = computed(() => isSendHeld.value || isAwaitingFirstSend.value)
  watch(
    isTextWaiting,
    (waits) => {
      if (waits) return
      const [next, ...others] = entered.value
      if (text.value || next === undefined) {
        // A text that was not sent is joined with what was typed after it.
        const all = draft.value
        draft.value = all
        return
      }
      entered.value = others
      text.value = next
      isSendHeld.value = true
    },
    { flush: 'sync' },
  )

  function enterAfterWaiting() {
    if (following.value.trim()) entered.value = [...entered.value, following.value]
    following.value = ''
  }

  /** Lets the user change texts that were entered but have not gone out yet. */
  function takeBackEntered() {
    following.value = [...entered.value, following.value].filter(Boolean).join('\n\n')
    entered.value = []
    isSendHeld.value = false
  }

  /** Focuses the text field, once pending changes are drawn. */
  async function focus() {
    await nextTick()
    field.value?.focus()
  }

  function takeBack(inputs: StartupSendFailure[]) {
    attachments.restoreAttachments(inputs.flatMap((input) => input.restoreAttachments ?? []))
    const takesSkills = !chat.chatTargetFor(pane.target).isExternalAgent
    const returnedSkills = takesSkills ? inputs.flatMap((input) => input.restoreRequestedSkills ?? []) : []
    for (const { name } of returnedSkills) returnedSkillNames.add(name)
    skills.value = normalizeRequestedSkills([...returnedSkills, ...skills.value])
    for (const { id, queueKey, composerScope, sessionId, restoreInput } of inputs) {
      if (queueKey) queueSubmissionGate.retry = { key: queueKey, invocationId: id, isUnanswered: true }
      // The tab of this first message was closed while its draft still held the text.
      if (!sessionId && composerScope !== scope.value) discardInputDraft(composerScope, restoreInput)
    }
    const failure = inputs.findLast((input) => input.error)
    if (failure) showSendFailure(failure, failure.error)
  }

  function showSendFailure(failure: unknown, reason: string) {
    const { botId, sessionId } = pane.target
    const event = chat.commandEventForScope({
      botId,
      sessionId: sessionId ?? undefined,
      composerScope: scope.value,
    })
    // A refused slash command has said why in its own panel.
    if (event?.type !== 'command_error') setErrorMessage(failure, reason)
  }

  // A first message stays in the composer while it is on its way, and is kept on the device by its send.
  const isKeptBySend = () => pane.firstSend?.revealed === false
  useKeptReturns({
    target: () => pane.target,
    scope: () => scope.value,
    attachments: () => (isKeptBySend() ? [] : attachments.returnedAttachments),
    skills: () => (isKeptBySend() ? [] : skills.value.filter(({ name }) => returnedSkillNames.has(name))),
  })

  const isWindowFocused = useWindowFocus()
  const { holdsReturnedInput } = useReturnedInputs({
    chat,
    target: () => pane.target,
    scope: () => scope.value,
    isShown: () => pane.isVisible && !pane.composerReadOnly && pane.botId === chat.currentBotId,
    attention: () => pane.isActive && isWindowFocused.value,
    text: draft,
    onReturned: takeBack,
  })

  // Closing a new chat throws away what was typed there, but not what was entered and has not gone out.
  onScopeDispose(() => (isTextWaiting.value || pane.firstSend || holdsReturnedInput.value) && saveDraft())

  return proxyRefs({
    text,
    /** What the text field shows. The user can go on typing while a message is being sent. */
    typed: computed({
      get: () => (isTextWaiting.value ? following.value : text.value),
      set: (typed) => ((isTextWaiting.value ? following : text).value = typed),
    }),
    isTextWaiting,
    /** What the user has entered, and can no longer change. */
    waitingText: computed(() =>
      isTextWaiting.value ? [text.value, ...entered.value].filter(Boolean).join('\n\n') : '',
    ),
    isSendHeld,
    enterAfterWaiting,
    takeBackEntered,
    skills,
    field,
    focus,
    prompts: useOfferedPrompts({ pane, text, focus, isAwaitingFirstSend: () => isAwaitingFirstSend.value }),
    scope,
    adoptedDraft,
    error,
    setError,
    errorMessage: message,
    setErrorMessage,
    clearError() {
      message.value = ''
    },
    isSendStarting,
    isAwaitingFirstSend,
    showSendFailure,
    holdsReturnedInput,
    attachments,
    queueSubmissionGate,
    /** Counts the texts that were queued from here, for the queue's list to read itself again. */
    queueLocalRefresh: ref(0),
    /** Takes what was sent out of the composer, but nothing that was added since. */
    takeOut(sent: { text: string; files: readonly File[]; skills: readonly RequestedSkill[] }) {
      const isUnchanged = text.value.trim() === sent.text
      // The tab may be closed by now, and then no longer saves its text.
      discardInputDraft(scope.value, isUnchanged ? text.value : sent.text)
      if (isUnchanged) text.value = ''
      attachments.removeFiles(sent.files)
      skills.value = skills.value.filter((skill) => !sent.skills.includes(skill))
    },
  })
}
