import { trimmedText } from './records'

/** A messaging platform's title: the catalog's, else the server's, else its type. */
export function channelTypeDisplayName(
  t: (key: string) => string,
  channelType: string | null | undefined,
  serverName?: string | null,
): string {
  const type = trimmedText(channelType).toLowerCase()
  const key = `bots.channels.types.${type}`
  const translated = type ? t(key) : key
  if (translated !== key) return translated
  return trimmedText(serverName) || type.charAt(0).toUpperCase() + type.slice(1)
}
