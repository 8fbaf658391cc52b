import { sdkApiUrl } from '@/lib/api-client'

const BOT_MEDIA = /^\/bots\/([0-9a-f-]+)\/media\/([0-9a-f]{64})$/i

/** Where the page gets a bot's media file that a text names by its path on the server. */
export function markdownAssetUrl(source: string): string | undefined {
  const [, botId, contentHash] = BOT_MEDIA.exec(source) ?? []
  if (!botId || !contentHash) return undefined
  const path = { bot_id: botId, content_hash: contentHash }
  return sdkApiUrl({ url: '/bots/{bot_id}/media/{content_hash}', path })
}
