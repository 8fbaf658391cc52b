/*
 * Checks how web links are cut out of plain text, and how addresses of local servers are found in
 * terminal output.
 */
import { expect, it } from 'vitest'
import { LOCALHOST_URL_REGEX, tryParseLocalhostHref } from './browser-address'
import { splitTextLinks } from './text-links'

it.each([
  ['See (https://a.example/b). Then', ['https://a.example/b']],
  ['https://a.example/b_(c) and http://d.example?', ['https://a.example/b_(c)', 'http://d.example']],
  [
    '<https://a.example> "https://b.example" `https://c.example`',
    ['https://a.example', 'https://b.example', 'https://c.example'],
  ],
  ['HTTPS://A.example http://... ', []],
  ['', []],
])('finds the links of %s', (text, links) => {
  const segments = splitTextLinks(text)
  expect(segments.flatMap(({ href }) => href ?? [])).toEqual(links)
  expect(segments.map((segment) => segment.text).join('')).toBe(text)
})

// The port 99999 is matched but can't be parsed, hence the undefined; a bare "localhost" isn't
// matched at all.
it('finds the servers on the own machine in the lines of a terminal', () => {
  const text =
    'Local: http://LOCALHOST:5173/a?b#c (127.0.0.1:80) [::1]:99999/x localhost https://127.0.0.1:8443'
  const found = text.match(LOCALHOST_URL_REGEX) ?? []
  expect(found.map((match) => tryParseLocalhostHref(match)?.display)).toEqual([
    'localhost:5173/a?b#c',
    'localhost:80/',
    undefined,
    'localhost:8443/',
  ])
})
