/*
 * Draws a site's icon instead of fetching it: the host's first letter on a coloured disc, returned
 * as SVG data URLs for light and dark themes.
 */
import { invalidField } from '../core/failure'
import { dataPlane, get } from '../core/route'

/** A site's first letter on a disc. */
function letterIcon(host: string, disc: string, ink: string): string {
  const letter = host
    .replace(/^www\./, '')
    .charAt(0)
    .toUpperCase()
  const text = `<text x="8" y="11.5" text-anchor="middle" font-family="sans-serif" font-size="10" fill="${ink}">`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16"><circle cx="8" cy="8" r="8" fill="${disc}"/>${text}${letter}</text></svg>`
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

export default dataPlane(
  get('/site-icon', ({ query }) => {
    const address = query.get('url') ?? ''
    if (!URL.canParse(address)) throw invalidField('url')
    // Localhost and hosts made only of digits and dots get an empty answer, not an error.
    const { hostname } = new URL(address)
    // Not every site has an icon.
    if (hostname === 'localhost' || /^[\d.]+$/.test(hostname)) return {}
    return { light: letterIcon(hostname, '#4b5563', '#fff'), dark: letterIcon(hostname, '#d1d5db', '#111') }
  }),
)
