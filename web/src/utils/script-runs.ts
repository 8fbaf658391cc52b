export type ScriptRun = { script: 'cjk' | 'latin'; text: string }

/** Ideographs and kana, then their punctuation and full-width forms. */
const CJK =
  '\\u2e80-\\u2fdf\\u3040-\\u30ff\\u3400-\\u4dbf\\u4e00-\\u9fff\\uf900-\\ufaff\\uff66-\\uff9f' +
  '\\u3000-\\u303f\\uff01-\\uff60\\uffe0-\\uffef'
const LATIN = 'A-Za-z0-9'

const anyCjk = new RegExp(`[${CJK}]`)
/** Finds one run: what belongs to neither script stays with the run before it, or opens the first one. */
const run = new RegExp(`[^${CJK}${LATIN}]*(?:[${CJK}][^${LATIN}]*|[${LATIN}][^${CJK}]*)`, 'g')

/** Cuts a text where its script changes, so that each can have its own weight and size. */
export function splitScriptRuns(text: string | null | undefined): ScriptRun[] {
  if (!text) return []
  if (!anyCjk.test(text)) return [{ script: 'latin', text }]
  return Array.from(text.matchAll(run), ([part]) => ({
    script: anyCjk.test(part) ? 'cjk' : 'latin',
    text: part,
  }))
}
