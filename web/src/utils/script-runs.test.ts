/*
 * Cuts sample texts and writes each run as its script, a blank and its text, so one string checks
 * both.
 */
import { expect, it } from 'vitest'
import { splitScriptRuns } from './script-runs'

// Hangul counts as neither script, so it opens a latin run.
it.each([
  ['Hello, 世界!', ['latin Hello, ', 'cjk 世界!']],
  [' 你好 world', ['cjk  你好 ', 'latin world']],
  ['--', ['latin --']],
  ['', []],
  ['café Ａ。', ['latin café ', 'cjk Ａ。']],
  ['한국 a', ['latin 한국 a']],
  ['ok 👍世', ['latin ok 👍', 'cjk 世']],
  ['ok 𠀀世', ['latin ok 𠀀', 'cjk 世']],
])('cuts "%s" where the script changes', (text, runs) => {
  const found = splitScriptRuns(text)
  expect(found.map((run) => `${run.script} ${run.text}`)).toEqual(runs)
})
