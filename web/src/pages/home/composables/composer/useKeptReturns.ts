/** Keeps the files and skills that came back into a composer on the device, as its draft keeps their text. */
import { onScopeDispose, watch } from 'vue'
import { useChatStore } from '@/store/chat-list'
import type { ChatViewTarget, OutgoingAttachment, RequestedSkill } from '@/store/chat/types'
import { randomUUID } from '@/utils/random-uuid'

export interface KeptReturnsDeps {
  target: () => ChatViewTarget
  scope: () => string
  /** Those that the composer still holds. */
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
