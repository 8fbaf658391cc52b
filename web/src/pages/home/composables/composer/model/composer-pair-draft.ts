/** The model and effort that were last chosen for a bot's new chats on this device. */
import { asRecord, asText, parseJson } from '@/utils/records'
import { safeLocalGet, safeLocalRemove, safeLocalSet } from '@/utils/safe-storage'

export interface ComposerPairDraft {
  model_id: string
  reasoning_effort: string
}

/**
 * The id is trimmed, so "b1" and " b1 " share one entry. Reading, writing and clearing must all
 * use this key.
 */
export const composerPairDraftKey = (botId: string) => `tavro:composer-pair:${botId.trim()}`

/**
 * The model id decides: without one, a stored effort is ignored and the result is undefined. A
 * model without an effort is valid and comes back with an empty one.
 */
export function readComposerPairDraft(botId: string): ComposerPairDraft | undefined {
  const stored = asRecord(parseJson(safeLocalGet(composerPairDraftKey(botId))))
  const model_id = asText(stored.model_id)
  return model_id ? { model_id, reasoning_effort: asText(stored.reasoning_effort) } : undefined
}

export const writeComposerPairDraft = (botId: string, draft: ComposerPairDraft) =>
  safeLocalSet(composerPairDraftKey(botId), JSON.stringify(draft))

export const clearComposerPairDraft = (botId: string) => safeLocalRemove(composerPairDraftKey(botId))
