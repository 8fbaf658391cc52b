const IS_CHINESE_OR_JAPANESE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u
const IS_CLOSED = /[.!?…。！？]['"」）)]*$/

/** Joins sentences into one text. Each comes from the catalogs or the server, and may have a language of its own. */
export function joinSentences(...sentences: (string | false | undefined)[]): string {
  let text = ''
  for (const sentence of sentences) {
    if (!sentence) continue
    const isWide = IS_CHINESE_OR_JAPANESE.test(text)
    const stop = !text || IS_CLOSED.test(text) ? '' : isWide ? '。' : '.'
    text += `${stop}${text && !isWide ? ' ' : ''}${sentence}`
  }
  return text
}
