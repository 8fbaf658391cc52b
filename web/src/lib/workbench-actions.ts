/** What the workbench offers to everything inside it. Nothing provides these outside the chat page. */
import type { InjectionKey } from 'vue'

/** A file that came with a chat, and where its bytes are. */
export interface ChatAsset {
  /** Its content hash, or whatever else tells it from others. */
  key: string
  name: string
  /** The bot that stores it. */
  botId?: string
  contentHash?: string
  /** Its own address, for an asset without a content hash. */
  src?: string
}

/** Opens a workspace path: a folder in the sidebar, a file in a tab. */
export const openInFileManagerKey: InjectionKey<(path: string, isDir?: boolean) => void> =
  Symbol('openInFileManager')
export const openAssetPreviewKey: InjectionKey<(asset: ChatAsset) => void> = Symbol('openAssetPreview')
