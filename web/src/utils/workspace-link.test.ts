/*
 * Runs tables of links through classifyWorkspaceLink and of local addresses through
 * parseBrowserAddress, so each accepted form has its expected reading beside it and each refused
 * one its undefined or its message.
 */
import { expect, it } from 'vitest'
import { parseBrowserAddress } from './browser-address'
import { classifyWorkspaceLink } from './workspace-link'

// The malformed paths fail at different steps: "%zz" makes decodeURIComponent throw, "%0a" decodes
// to a line break, which the control character check refuses, and a backslash keeps the path from
// counting as a file at all.
it.each([
  ['#intro', { kind: 'native' }],
  ['MAILTO:someone', { kind: 'native' }],
  ['/data/report%20final.md?line=3#top', { kind: 'file', path: '/data/report final.md' }],
  ['/data\\x', undefined],
  ['/data/%zz', undefined],
  ['/data/%0a', undefined],
  ['http://127.0.0.1:5173/app?x=1#y', { kind: 'browser', address: 'localhost:5173/app?x=1#y' }],
  ['localhost:3000', { kind: 'browser', address: 'localhost:3000/' }],
  ['3000', { kind: 'browser', address: 'localhost:3000/' }],
  ['http://localhost/', { kind: 'external' }],
  ['localhost:65536', undefined],
  ['//example.com/a', { kind: 'external' }],
  ['https://example.com', { kind: 'external' }],
  ['ftp://example.com', undefined],
  ['javascript:alert(1)', undefined],
  ['java\tscript:alert(1)', undefined],
  ['docs/readme.md', undefined],
  ['', undefined],
])('%s', (href, expected) => {
  expect(classifyWorkspaceLink(href)).toEqual(expected)
})

it('takes a bare domain for text, unless it begins with www', () => {
  expect(classifyWorkspaceLink('http://notes.md', 'notes.md')).toBeUndefined()
  expect(classifyWorkspaceLink('http://www.notes.md', 'www.notes.md')).toEqual({ kind: 'external' })
  expect(classifyWorkspaceLink('http://notes.md', 'the notes')).toEqual({ kind: 'external' })
})

// An empty text falls back to port 5173, and a port that is the scheme's default, as 443 is here,
// must still be displayed.
it.each([
  ['', 'localhost:5173/'],
  [':8080/a?b#c', 'localhost:8080/a?b#c'],
  ['https://[::1]:443/x', 'localhost:443/x'],
])('reads the local address "%s"', (text, display) => {
  expect(parseBrowserAddress(text).display).toBe(display)
})

it.each([
  ['localhost', 'Browser address must include a port from 1 to 65535'],
  ['localhost:0', 'Browser address must include a port from 1 to 65535'],
  ['192.168.0.1:80', 'Browser address must use localhost, 127.0.0.1 or [::1]'],
  ['http://', 'Invalid browser address'],
])('refuses the address "%s"', (text, message) => {
  expect(() => parseBrowserAddress(text)).toThrow(message)
})
