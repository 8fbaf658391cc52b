export type TextLinkSegment = {
  text: string
  /** Set for a link only. */
  href?: string
}

const WEB_ADDRESS = /https?:\/\/[^\s<>"'`]+/g
const SENTENCE_MARKS = '.,;:!?)]'

/** Cuts a plain text into its web links and what stands between them; joined, they are the text again. */
export function splitTextLinks(text: string): TextLinkSegment[] {
  const segments: TextLinkSegment[] = []
  let end = 0
  for (const { 0: run, index } of text.matchAll(WEB_ADDRESS)) {
    const href = withoutSentenceMarks(run)
    if (href.endsWith('://')) continue
    if (index > end) segments.push({ text: text.slice(end, index) })
    segments.push({ text: href, href })
    end = index + href.length
  }
  if (end < text.length) segments.push({ text: text.slice(end) })
  return segments
}

/** Removes marks at the end, which belong to the sentence. A bracket that was opened in the address stays. */
function withoutSentenceMarks(address: string): string {
  let end = address.length
  while (SENTENCE_MARKS.includes(address[end - 1]!)) {
    if (address[end - 1] === ')' && address.includes('(')) break
    end -= 1
  }
  return address.slice(0, end)
}
