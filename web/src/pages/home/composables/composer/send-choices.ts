import type { SendMessageOptions, SendMessageResult } from '@/store/chat/types'

/** The model, effort and computer of one send, as they stood when it began. */
export interface SendChoices {
  options: Pick<
    SendMessageOptions,
    'modelId' | 'reasoningEffort' | 'workspaceTargetId' | 'onBeforeMessageSend' | 'onModelPreferenceSettled'
  >
  /** Called when the message's turns are about to appear on screen. */
  onTurnAppend?: () => void
  /** Called once, however the send ends; without a result when it never reached the store. */
  finish: (result?: SendMessageResult) => void
}

/** A "replacement" is a retry or an edit: it leaves at once, without a call of `onBeforeMessageSend`. */
export type CaptureSendChoices = (kind: 'message' | 'inline-prompt' | 'replacement') => SendChoices
