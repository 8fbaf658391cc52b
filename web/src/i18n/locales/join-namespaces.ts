export interface MessageCatalog {
  readonly [key: string]: string | MessageCatalog
}

/** One catalog from one file per namespace: "./chat.json" holds what stands under `chat`. */
export function joinNamespaces(files: Record<string, unknown>): MessageCatalog {
  return Object.fromEntries(
    Object.entries(files).map(([path, texts]) => [path.slice(2, -'.json'.length), texts as MessageCatalog]),
  )
}
