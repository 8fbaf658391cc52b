export interface MediaGalleryItem {
  src: string
  type: 'image' | 'video'
  name?: string
}
