/** Rejections of tool calls that are not confirmed yet, by approval. A card ends when its pane shows another chat. */
import { shallowReactive } from 'vue'
import { onPersonForgotten } from '@/lib/auth-session'

export interface BegunRejection {
  /** The agent's option, if it has any. */
  optionId?: string
  reason: string
}

export const begunRejections = shallowReactive(new Map<string, BegunRejection>())
onPersonForgotten(() => begunRejections.clear())
