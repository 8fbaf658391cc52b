/*
 * Turns code and diffs into highlighted HTML that is held in refs. The public functions all end in
 * `show`, to which they give a renderer and a plain-text fallback; it alone writes the refs and
 * settles the order of overlapping requests. A context diff is highlighted as one block, so that
 * tokens are read with the lines around them, and then cut into lines that are matched to the
 * parsed rows by index.
 */
import { ref, shallowRef } from 'vue'
import { getLanguageByFilename } from '@/utils/file-language'
import { type CodeThemes, highlightCode, type InlineMark } from '@/lib/highlighter'
import { useSettingsStore } from '@/store/settings'
import { escapeHtml } from '@/utils/escape-html'
import { computeInlineRanges, type DiffRow, parseUnifiedDiffRows } from '@/utils/unified-diff'

export type HighlightedDiffRow = Pick<DiffRow, 'kind' | 'lineNumber'> & { html: string }
export type HighlightOptions = { theme?: string; themes?: CodeThemes; transparentPre?: boolean }
type Result = { html: string; diffRows?: HighlightedDiffRow[] }

/** Highlights the code of one place. After a failure the code stays readable, without colours. */
export function useShikiHighlighter() {
  const settings = useSettingsStore()
  const html = ref('')
  const diffRows = shallowRef<HighlightedDiffRow[]>([])
  const loading = ref(false)
  // `latest` numbers the newest request, and `shown` the newest one whose result was taken.
  let latest = 0
  let shown = 0

  async function show(render: () => Promise<Result>, fallback: () => string) {
    const request = ++latest
    loading.value = true
    // A rejected render becomes an ordinary result, so the code below still runs and `loading` is
    // cleared. The rows are emptied too, or those of an earlier diff would stay beside the
    // fallback.
    const result = await render().catch((): Result => ({ html: preformatted(fallback()), diffRows: [] }))
    // Results may come out of order. If request 2 ends first, `shown` is 2 and request 1 is
    // dropped. If 1 ends first, it is shown until 2 replaces it, so code that grows stays visible
    // meanwhile.
    if (request > shown) {
      shown = request
      html.value = result.html
      if (result.diffRows) diffRows.value = result.diffRows
    }
    if (request === latest) loading.value = false
  }

  const userThemes = (): CodeThemes => ({ light: settings.shikiThemeLight, dark: settings.shikiThemeDark })
  const render = (code: string, language: string, marks?: InlineMark[]) =>
    highlightCode({ code, language, themes: userThemes(), marks })

  function highlightLanguage(code: string, lang: string, options: HighlightOptions = {}) {
    const { theme, transparentPre } = options
    // A single `theme` serves both modes and wins over `themes`. The user's themes are read at
    // each call, so a changed setting applies from the next one.
    const themes = theme ? { light: theme, dark: theme } : (options.themes ?? userThemes())
    return show(
      async () => {
        const highlighted = await highlightCode({ code, language: lang, themes })
        return { html: transparentPre ? highlighted.replace(/^<pre[^>]*>/, '<pre>') : highlighted }
      },
      () => code,
    )
  }
  const highlightLang = (code: string, lang: string) =>
    highlightLanguage(code, lang.toLowerCase() || 'plaintext')
  const highlight = (code: string, filename: string) =>
    highlightLanguage(code, getLanguageByFilename(filename))

  function highlightDiff(oldText: string, newText: string, filename: string) {
    const language = getLanguageByFilename(filename)
    // An empty text is returned as it is, so joining the blocks leaves nothing for that side.
    const block = async (text: string, kind: 'remove' | 'add') =>
      text && `<div class="diff-block diff-${kind}">${await render(text, language)}</div>`
    return show(
      async () => ({ html: (await Promise.all([block(oldText, 'remove'), block(newText, 'add')])).join('') }),
      () => `- ${oldText}\n+ ${newText}`,
    )
  }

  function highlightContextDiff(diffText: string, filename: string) {
    return show(
      async () => {
        const rows = parseUnifiedDiffRows(diffText)
        const marks = Array.from(computeInlineRanges(rows), ([line, range]) => ({ line, ...range }))
        const code = rows.map(({ text }) => text).join('\n')
        const lines = splitShikiLineHtml(await render(code, getLanguageByFilename(filename), marks))
        // Rows and lines are paired by index alone, so a different count would put code beside the
        // wrong number. Throwing makes `show` fall back to the plain diff.
        if (lines.length !== rows.length) throw new Error('The highlighted lines do not match the diff')
        const highlighted = rows.map(({ kind, lineNumber }, index) => ({
          kind,
          lineNumber,
          html: lines[index]!,
        }))
        return { html: '', diffRows: highlighted }
      },
      () => diffText,
    )
  }

  return {
    html,
    diffRows,
    loading,
    highlight,
    highlightLang,
    highlightDiff,
    highlightContextDiff,
    highlightLanguage,
  }
}

const preformatted = (text: string) => `<pre>${escapeHtml(text)}</pre>`

const LINE = '<span class="line">'

/** The inner HTML of each line of a highlighted block. */
export function splitShikiLineHtml(highlighted: string): string[] {
  const start = highlighted.indexOf('<code>') + '<code>'.length
  const content = highlighted.slice(start, highlighted.indexOf('</code>', start))
  if (!content.startsWith(LINE)) throw new Error('Unexpected structure of highlighted code')
  // For two lines this gives `A</span>` and `B</span>`. Only the closing tag at the end belongs to
  // the line and is removed; the spans of the tokens inside stay.
  return content
    .slice(LINE.length)
    .split(`\n${LINE}`)
    .map((line) => line.replace(/<\/span>$/, ''))
}
