/** The first letters of a name's first two words: "release_bot-alpha" is RB. */
export const botInitials = (name: string) =>
  name
    .split(/[\s_-]+/)
    .filter(Boolean)
    .slice(0, 2)
    .map((word) => [...word][0])
    .join('')
    .toUpperCase()
