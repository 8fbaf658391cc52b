/*
 * Splits command lines into words, joins words into lines, and checks that a joined line splits
 * into the same words again.
 */
import { expect, it } from 'vitest'
import { joinShellWords, splitShellWords } from './shell-words'

// An escaped blank between words vanishes, as in "tides \   --port", but inside quotes or within a
// word it stays.
it.each([
  ['npx -y  some-server ', ['npx', '-y', 'some-server']],
  [`run "a b" '' ""`, ['run', 'a b', '', '']],
  [String.raw`'it'\''s' "a\"b" 'a\b'`, [`it's`, 'a"b', String.raw`a\b`]],
  [String.raw`a\ b c\ `, ['a b', 'c ']],
  ['end\\', ['end\\']],
  [String.raw`tides \   --port \ 80 "\ " \ `, ['tides', '--port', '80', ' ']],
  ['say "to the end', ['say', 'to the end']],
  ['  ', []],
])('splits %s', (line, words) => {
  expect(splitShellWords(line)).toEqual(words)
})

// "my tool/run" is quoted as one path because its second word holds a slash and no leading dash.
it.each([
  ['npx', ['-y', 'my server'], `npx -y 'my server'`],
  ['npx -y tool', [], 'npx -y tool'],
  [' /opt/my tools/run ', [], `'/opt/my tools/run'`],
  ['my tool/run', [], `'my tool/run'`],
  ['npx -y tool', ['x'], `'npx -y tool' x`],
  ['', ['a'], 'a'],
])('joins %s and %o', (command, args, line) => {
  expect(joinShellWords(command, args)).toBe(line)
})

it('gives back every command and argument that it joined', () => {
  // The command itself must not be empty, since joining drops it; an empty argument survives as
  // ''.
  const words = ['tool', '', ' ', `it's`, '"', '\\', '$HOME', 'a;b', '`x`', '#', '~/é 😀', "'", '\n']
  expect(splitShellWords(joinShellWords(words[0]!, words.slice(1)))).toEqual(words)
})
