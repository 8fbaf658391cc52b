/** What the workbench provides to the components inside it. Outside the chat page these keys have no value. */
import type { InjectionKey } from 'vue'

/** A file that came with a chat, and where its bytes are. */
export interface ChatAsset {
  /** The content hash, or another text that identifies the file. */
  key: string
  name: string
  /** The bot that stores the file. */
  botId?: string
  contentHash?: string
  /** The file's own address, for one without a content hash. */
  src?: string
}

/** Opens a workspace path: a folder in the sidebar, a file in a tab. */
export const openInFileManagerKey: InjectionKey<(path: string, isDir?: boolean) => void> =
  Symbol('openInFileManager')
export const openAssetPreviewKey: InjectionKey<(asset: ChatAsset) => void> = Symbol('openAssetPreview')
