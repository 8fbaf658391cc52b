import { cutText } from './cut-text'

/** What stands in an avatar without a picture: the first two letters of a name. */
export function avatarInitials(label: string | null | undefined, fallback = ''): string {
  return cutText(label?.trim() ?? '', 2).toUpperCase() || fallback
}

/** The first character as a reader sees it: a flag or an accented letter stays whole. */
export function firstAvatarCharacter(text: string): string {
  const [first] = new Intl.Segmenter().segment(text)
  return first?.segment ?? ''
}
