/*
 * Runs the link finder over one line with four candidates, of which one becomes a link, then
 * activates it with a tab opener that refuses.
 */
import { expect, it, vi } from 'vitest'
import { findTerminalLinks } from './terminal-links'

it('links local addresses with a possible port, and opens them outside where no tab may', () => {
  const openInTab = vi.fn(() => false)
  const openOutside = vi.spyOn(window, 'open').mockReturnValue(null)
  const links = findTerminalLinks(
    '(127.0.0.1:3000/app) localhost localhost:99999 example.test:80',
    7,
    openInTab,
  )
  // The bracket has index 0, so the address starts at index 1 and column 2. Its 18 characters end
  // at column 19, inclusive.
  expect(links).toMatchObject([{ range: { start: { x: 2, y: 7 }, end: { x: 19, y: 7 } } }])
  links[0]!.activate(new MouseEvent('click'), '')
  expect(openInTab).toHaveBeenCalledWith('localhost:3000/app')
  expect(openOutside).toHaveBeenCalledWith('http://127.0.0.1:3000/app', '_blank', 'noopener')
})
