/** Artwork for apps and tools: a plain shape on a coloured tile, served by its digest. */
import { sha256 } from '../../core/codes'
import { Failure } from '../../core/failure'
import { bytes } from '../../core/reply'

/**
 * Path data on a 32 by 32 grid, drawn as outlines because the surrounding svg sets no fill.
 */
const SHAPES = {
  mail: 'M7 10h18v13H7zM7 11l9 7 9-7',
  calendar: 'M8 9h16v15H8zM8 14h16M12 7v4M20 7v4',
  check: 'M9 17l5 5 9-11',
  grid: 'M8 8h16v16H8zM8 14h16M14 8v16',
  page: 'M10 7h8l5 5v13H10zM14 16h5M14 20h5',
  chart: 'M9 23v-7M16 23V9M23 23V13',
  code: 'M12 11l-5 5 5 5M20 11l5 5-5 5',
  prompt: 'M9 11l5 5-5 5M17 22h6',
  lens: 'M9 15a6 6 0 1 0 12 0 6 6 0 1 0-12 0M20 20l4 4',
  play: 'M12 9l11 7-11 7z',
  bubble: 'M8 9h16v11h-9l-4 4v-4H8z',
  wave: 'M7 16h4l3-7 4 14 3-7h4',
  shield: 'M16 7l8 3v6c0 5-4 8-8 9-4-1-8-4-8-9v-6z',
  picture: 'M8 9h16v14H8zM8 20l5-5 7 8',
}
export type Shape = keyof typeof SHAPES

/**
 * Held in module memory and not in the state. It fills while the marketplace and tool lists are
 * built at load.
 */
const artwork = new Map<string, string>()

/**
 * The digest covers the whole svg, so equal artwork shares one entry, such as the glyph of two
 * tools with the same shape.
 */
function publish(content: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" viewBox="0 0 32 32" fill="none" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${content}</svg>`
  artwork.set(sha256(svg), svg)
  return sha256(svg)
}

export function appIcon(id: string, shape: Shape) {
  // Four hex digits give 0 to 65535, folded onto the colour circle: `ffff` becomes 15. The same id
  // keeps its hue in each release.
  const hue = Number.parseInt(sha256(id).slice(0, 4), 16) % 360
  const tile = `<rect width="32" height="32" rx="8" fill="hsl(${hue} 52% 48%)"/>`
  return { card: { digest: publish(`${tile}<path d="${SHAPES[shape]}" stroke="#fff"/>`) } }
}

/** A black glyph, which the client has to invert in the dark. */
export const toolIconUrl = (shape: Shape) =>
  `/workspace-dependencies/icons/${publish(`<path d="${SHAPES[shape]}" stroke="#111"/>`)}`

export function iconReply(digest: string) {
  const svg = artwork.get(digest)
  if (!svg) throw new Failure(404, 'http.not_found')
  // A day of caching cannot serve stale artwork, as other content would have another digest.
  return bytes(Buffer.from(svg), 'image/svg+xml', { 'Cache-Control': 'private, max-age=86400' })
}
