/*
 * Runs the composable with the real highlighter and compares the HTML that it leaves in its refs.
 * `pieces` reduces that HTML to the text of the coloured tokens by line, so two results can be
 * compared without their colours. The cases cover language and theme choice, overlapping requests,
 * the plain fallback after a failure, and both kinds of diff.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { useSettingsStore } from '@/store/settings'
import { extractFilename } from '@/utils/paths'
import { splitShikiLineHtml, useShikiHighlighter } from './useShikiHighlighter'

// The composable asks for the settings store outside any component, so a Pinia instance must be
// active first.
beforeEach(() => setActivePinia(createPinia()))

/** The coloured pieces of each line. */
const pieces = (html: string) =>
  splitShikiLineHtml(html).map((line) => Array.from(line.matchAll(/<span[^>]*>([^<]*)/g), ([, text]) => text))

describe('highlighted code', () => {
  it('takes its language from the file name, and both themes from the settings', async () => {
    const { html, loading, highlight } = useShikiHighlighter()
    useSettingsStore().setShikiTheme('dark', 'nord')
    const done = highlight('{"a": 1}', 'x.json')
    // Checked before the await: `loading` is set synchronously, within the call itself.
    expect(loading.value).toBe(true)
    await done
    expect(loading.value).toBe(false)
    expect(html.value).toMatch(/light-dark\(#[0-9a-f]{6}, #[0-9a-f]{6}\)/i)
    // More than three pieces show that the line was split into tokens; plain text would come as
    // one.
    expect(pieces(html.value)[0]!.length).toBeGreaterThan(3)
  })

  it('is the same whether it came at once or line by line', async () => {
    const code = '{\n  "a": [\n    1,\n\n    "two <b>"\n  ]\n}'
    const growing = useShikiHighlighter()
    // The code has 38 characters and the loop ends at 37, so the call after it adds the closing
    // brace. Its upper-case `JSON` also checks that the language name is lowered.
    for (let end = 1; end <= code.length; end += 3) await growing.highlightLang(code.slice(0, end), 'json')
    await growing.highlightLang(code, 'JSON')
    const whole = useShikiHighlighter()
    await whole.highlightLanguage(code, 'jsonc')
    expect(pieces(growing.html.value)).toEqual(pieces(whole.html.value))
    expect(growing.html.value).toContain('two &lt;b&gt;')
  })

  it('is plain in a language that nobody knows', async () => {
    const { html, highlightLang } = useShikiHighlighter()
    // `constructor` exists on every plain object by inheritance, so a careless lookup in a table
    // of languages would find it. The empty name is turned into `plaintext`.
    for (const language of ['no such', 'constructor', '']) {
      await highlightLang('a < b', language)
      expect(
        splitShikiLineHtml(html.value)
          .join('')
          .replace(/<[^>]+>/g, ''),
      ).toBe('a &lt; b')
    }
  })

  it('shows the newest of several requests', async () => {
    const { html, highlightLang } = useShikiHighlighter()
    // Both requests start before either ends. Whichever finishes first, the older one must not
    // replace the newer.
    await Promise.all([highlightLang('old', 'css'), highlightLang('new', 'plaintext')])
    expect(html.value).toContain('new')
  })

  it('stays readable when a theme is missing', async () => {
    const { html, highlightLanguage } = useShikiHighlighter()
    // The unknown theme makes the highlighter fail, which leads to the escaped fallback without
    // any spans.
    await highlightLanguage('a "<b>"', 'json', { theme: 'no-such-theme' })
    expect(html.value).toBe('<pre>a &quot;&lt;b&gt;&quot;</pre>')
  })

  it('can leave out the ground of the theme', async () => {
    const { html, highlightLanguage } = useShikiHighlighter()
    await highlightLanguage('1', 'json', { theme: 'nord', transparentPre: true })
    expect(html.value).toMatch(/^<pre><code>/)
  })
})

describe('diffs', () => {
  it('mark what changed, even across coloured pieces', async () => {
    const { diffRows, highlightContextDiff } = useShikiHighlighter()
    await highlightContextDiff('@@ -7,2 +7,2 @@\n {\n-"a": 1\n+"b": 22\n', 'x.json')
    expect(diffRows.value.map(({ kind, lineNumber }) => `${kind} ${lineNumber}`)).toEqual([
      'context 7',
      'remove 8',
      'add 8',
    ])
    const [, removed, added] = diffRows.value.map(({ html }) => {
      const line = document.createElement('div')
      line.innerHTML = html
      return line.querySelector('.diff-inline')?.textContent
    })
    expect([removed, added]).toEqual(['a": 1', 'b": 22'])
  })

  it('of two texts leave out the one that is empty', async () => {
    const { html, highlightDiff } = useShikiHighlighter()
    await highlightDiff('', 'new', 'x.txt')
    expect(html.value).toMatch(/^<div class="diff-block diff-add"><pre/)
    expect(html.value).not.toContain('diff-remove')
  })
})

it('reads only what a highlighter writes', () => {
  // There is no line span after `<code>`, so the splitter throws instead of returning wrong lines.
  expect(() => splitShikiLineHtml('<pre><code>plain</code></pre>')).toThrow()
  expect(extractFilename('/data/src/x.ts')).toBe('x.ts')
})
