const explicitChannelFallbacks = new Map([
  ['cli', 'CLI'],
  ['local', 'LC'],
  ['web', 'Web'],
])

/** The short label of a channel that has no logo: "GC" for google-chat, "EM" for email. */
export function channelIconFallbackText(channel: string) {
  const type = channel.trim().toLowerCase()
  const explicit = explicitChannelFallbacks.get(type)
  if (explicit) return explicit

  const [first = '', second] = type.match(/[a-z0-9]+/g) ?? []
  return (second ? first.charAt(0) + second.charAt(0) : first.slice(0, 2)).toUpperCase()
}
