const KANA_RE = /[\p{Script=Hiragana}\p{Script=Katakana}]/u
const CJK_RE = /[\u3040-\u30ff\u3400-\u4dbf\u4e00-\u9fff\uf900-\ufaff\uff66-\uff9f]/

/**
 * The language of a text by its script, which selects the fonts. Chinese and Japanese draw the same ideographs in
 * different ways: without kana beside them, the page's language decides.
 */
export function contentLang(text: string) {
  if (KANA_RE.test(text)) return 'ja'
  if (!CJK_RE.test(text)) return 'en'
  return document.documentElement.lang === 'ja' ? 'ja' : 'zh'
}
