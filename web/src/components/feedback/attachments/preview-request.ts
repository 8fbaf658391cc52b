import type { MediaGalleryItem } from '@/components/media-gallery-lightbox/gallery-item'

export interface PreviewRequest {
  items: MediaGalleryItem[]
  index: number
  /** "frost" for files that are not sent yet. */
  appearance: 'dark' | 'frost'
}
