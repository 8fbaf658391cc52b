/*
 * Follows a filename to its icon key, on dark and light surfaces, and then to the character that
 * is drawn, with the real theme data. The cases pin down which match wins: a whole name, a longer
 * extension, a shorter one or the default.
 */
import { expect, it } from 'vitest'
import { glyph, iconKey, resolveFileIcon } from './file-icons'
import theme from './seti-theme.json'

it.each([
  ['dockerfile.dev', '_docker'],
  ['readme.md', '_info'],
  ['go', '_go2'],
  ['main.tf.json', '_terraform'],
  ['tf.json', '_json'],
  ['docker-compose.yml', '_docker_3'],
  ['.env.local', '_config'],
  ['report.tar.gz', '_default'],
  ['constructor', '_default'],
])('gives %s the icon %s, and its light variant on light surfaces', (name, key) => {
  expect([iconKey(name), iconKey(name, theme.light)]).toEqual([key, `${key}_light`])
})

it('ignores case, and draws one private-use character', () => {
  const icon = resolveFileIcon('MAIN.GO', true)
  expect(icon).toEqual({ char: glyph(theme.iconDefinitions._go2.fontCharacter), color: '#519aba' })
  expect(icon.char).toMatch(/^\p{Private_Use}$/u)
  // "none" is no hexadecimal number, so there is no character to draw.
  expect(glyph('\\none')).toBe('')
})
