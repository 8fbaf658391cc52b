/** Stores the files and skills that a failed send returned to the composer, as its draft stores the text. */
import { onScopeDispose, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import type { ChatViewTarget, OutgoingAttachment, RequestedSkill } from '@/store/chat/types'
import { randomUUID } from '@/utils/random-uuid'

export interface KeptReturnsDeps {
  target: () => ChatViewTarget
  scope: () => string
  /** The returned files that the composer still holds. */
  attachments: () => OutgoingAttachment[]
  skills: () => RequestedSkill[]
}

export function useKeptReturns({ target, scope, attachments, skills }: KeptReturnsDeps) {
  const chat = useChatStore()
  let keptId = ''
  let keptParts: unknown[] = []

  function keep() {
    const earlierId = keptId
    const [restoreAttachments, restoreRequestedSkills] = [attachments(), skills()]
    keptId = restoreAttachments.length + restoreRequestedSkills.length > 0 ? randomUUID() : ''
    if (keptId) {
      const { botId, sessionId } = target()
      const place = { botId, sessionId: sessionId ?? '', composerScope: scope() }
      const content = { restoreInput: '', restoreAttachments, restoreRequestedSkills }
      chat.keepUnsentInput({ id: keptId, ...place, ...content, error: '' })
    }
    chat.releaseUnsentInput(earlierId)
  }

  watch(
    () => [scope(), target().sessionId, ...attachments(), ...skills()],
    (parts) => {
      // Files are large: they are written again only when something has changed.
      if (parts.length === keptParts.length && parts.every((part, index) => part === keptParts[index])) return
      keptParts = parts
      keep()
    },
  )
  onScopeDispose(() => chat.giveBackUnsentInput(keptId))
}
