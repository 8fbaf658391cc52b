/*
 * Runs the navigation decision as a table of pure calls, then drives the two paths that end in
 * `openExternal`: a request by address and a window that the page tries to open. The hooks are
 * stubs, so the tests see just which addresses get as far as `openExternal` and which are refused.
 */
import { expect, it, vi } from 'vitest'
import {
  createExternalLinks,
  type NavigationGuardInput,
  resolveNavigationGuardAction,
} from './external-links'

const SITE = 'https://example.com/'
const FILE = 'file:///etc/passwd'

// The last two rows turn on more than the frame's own address. 'about:blank' alone isn't a preview
// prefix, so the initiator decides, and ' DATA:text/html,x' counts as 'data:' after trimming and
// lowercasing. In the last row one ancestor is an https site, which makes the whole chain an
// ordinary embedded site, so the link is allowed.
it.each<[string, Partial<NavigationGuardInput>, string]>([
  ['the page goes to itself', { isTrustedTarget: true }, 'allow'],
  ['the page goes to a site', {}, 'external'],
  ['the page goes to a file', { targetUrl: FILE }, 'block'],
  ['an embedded site goes on', { isMainFrame: false, frameUrl: 'https://site.example/' }, 'allow'],
  ['a frame gets its first site', { isMainFrame: false, frameUrl: '' }, 'allow'],
  ['shown content links to a site', { isMainFrame: false, frameUrl: 'about:srcdoc' }, 'external'],
  ['shown content links to a file', { isMainFrame: false, frameUrl: 'blob:x', targetUrl: FILE }, 'block'],
  [
    'shown content opens its own part',
    { isMainFrame: false, frameUrl: 'about:srcdoc', targetUrl: 'about:blank#a' },
    'allow',
  ],
  [
    'shown content sends a frame away',
    { isMainFrame: false, frameUrl: 'about:blank', initiatorUrl: ' DATA:text/html,x' },
    'external',
  ],
  [
    'content shown by an embedded site links',
    { isMainFrame: false, frameUrl: 'about:srcdoc', ancestorUrls: ['blob:x', 'https://site.example/'] },
    'allow',
  ],
])('when %s: %j', (_name, input, kind) => {
  // The base case is the main frame going to a site that isn't the application's own. The row's
  // input is spread last and wins, so each row names just what differs.
  const target = { targetUrl: SITE, isMainFrame: true, isTrustedTarget: false }
  expect(resolveNavigationGuardAction({ ...target, ...input }).kind).toBe(kind)
})

it('opens web and mail addresses for the page, and says what it refuses', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Has to be async, because the window-open guard calls `.catch` on what it returns.
  const openExternal = vi.fn(async () => {})
  const { openExternalUrl } = createExternalLinks({
    isTrustedRendererNavigation: () => false,
    handOffOAuthNavigation: () => false,
    openExternal,
  })
  await openExternalUrl(' mailto:mira@example.com ')
  expect(openExternal).toHaveBeenCalledExactlyOnceWith('mailto:mira@example.com')
  await expect(openExternalUrl(FILE)).rejects.toThrow(`Unsupported external URL: ${FILE}`)
  // Empty input has no address to show, so the message names it in words.
  await expect(openExternalUrl('')).rejects.toThrow('Unsupported external URL: empty URL')
})

it("sends no link of the page's own to the system browser, which could not show it", () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const openExternal = vi.fn(async () => {})
  const { attachGuestWindowOpenGuard } = createExternalLinks({
    isTrustedRendererNavigation: (url) => url.startsWith('https://app.tavro.localhost/'),
    handOffOAuthNavigation: () => false,
    openExternal,
  })
  // A placeholder until the guard is attached; `onWindowOpen` then swaps in the guard's listener,
  // and calling `open` acts as the page's `window.open`.
  let open = (_url: string) => {}
  const onWindowOpen = (listener: typeof open) => void (open = listener)
  attachGuestWindowOpenGuard({ isWindow: true, onNavigation() {}, onWindowOpen })
  open('https://app.tavro.localhost/settings/bots')
  open(SITE)
  // Comparing the whole list of calls also proves that the first address was held back.
  expect(openExternal.mock.calls).toEqual([[SITE]])
})
