import { computed, type MaybeRefOrGetter, ref, toValue, watch } from 'vue'
import type { MediaGalleryItem } from '@/components/media-gallery-lightbox/gallery-item'
import type { ChatAttachment, ChatMessage } from '@/store/chat/types'
import { isMediaType, isVideoAttachment, normalizeSrc, resolveUrl } from './media-address'

function attachmentsOf(message: ChatMessage): readonly ChatAttachment[] {
  if (message.role === 'user') return message.attachments
  if (message.role !== 'assistant') return []
  return message.messages.flatMap((block) => (block.type === 'attachments' ? block.attachments : []))
}

/** The pictures and videos of a transcript, in its order, and which of them the lightbox shows. */
export function useMediaGallery(messages: MaybeRefOrGetter<readonly ChatMessage[]>) {
  const items = computed(() =>
    toValue(messages)
      .flatMap(attachmentsOf)
      .filter(isMediaType)
      .map((attachment): MediaGalleryItem => ({
        src: resolveUrl(attachment),
        type: isVideoAttachment(attachment) ? 'video' : 'image',
        name: attachment.name?.trim() || undefined,
      }))
      .filter(({ src }) => src),
  )
  const openIndex = ref<number | null>(null)

  function findIndexBySrc(src: string): number {
    const exact = items.value.findIndex((item) => item.src === src)
    // Other pictures may differ in their query alone, so that comes second.
    const wanted = normalizeSrc(src)
    return exact < 0 ? items.value.findIndex((item) => normalizeSrc(item.src) === wanted) : exact
  }
  // Earlier messages may arrive or go while one looks at a picture, and then it stands at another place.
  watch(
    () => (openIndex.value === null ? [] : items.value),
    (now, before) => {
      const index = openIndex.value ?? -1
      const shown = before[index]?.src
      if (!shown || now[index]?.src === shown) return
      const moved = now.findIndex(({ src }) => src === shown)
      if (moved >= 0) openIndex.value = moved
    },
  )
  function setOpenIndex(index: number | null) {
    openIndex.value = index
  }
  function openBySrc(src: string) {
    const index = findIndexBySrc(src)
    if (index >= 0) setOpenIndex(index)
  }

  return { items, openIndex, setOpenIndex, openBySrc, findIndexBySrc }
}
