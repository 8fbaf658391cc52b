/** What stands in an avatar without a picture: the first two letters of a name. */
export function avatarInitials(label: string | null | undefined, fallback = ''): string {
  const start = label?.trim().slice(0, 2) ?? ''
  // Half of a character that takes two units would be drawn as a question mark.
  return start.replace(/[\ud800-\udbff]$/, '').toUpperCase() || fallback
}

/** The first character as a reader sees it: a flag or an accented letter stays whole. */
export function firstAvatarCharacter(text: string): string {
  const [first] = new Intl.Segmenter().segment(text)
  return first?.segment ?? ''
}
