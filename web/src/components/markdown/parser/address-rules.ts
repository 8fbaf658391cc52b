import type { MarkdownIt } from 'markdown-it'

const AFTER_WWW = /^[\w-]+(?:\.[\w-]+)+(?::\d+)?(?:[/?#][^\s<\u3000-\u303f\uff00-\uffef]*)?/
const MAX_LENGTH = 2048

/** Makes links of addresses that stand in a text without any markup. */
export function useBareAddresses(md: MarkdownIt) {
  const { linkify } = md
  const readable = md.normalizeLinkText
  // A blank or quote in it would end the address wherever it is pasted.
  md.normalizeLinkText = (address) => readable(address).replaceAll(/[\s"<>]/g, encodeURIComponent)

  linkify.add('www.', {
    validate(text, position) {
      const [rest = ''] = AFTER_WWW.exec(text.slice(position, position + MAX_LENGTH)) ?? []
      return withoutTrailingMarks(rest).length
    },
    normalize(match) {
      match.url = `http://${match.url}`
    },
  })

  const matchAtStart = linkify.matchAtStart.bind(linkify)
  linkify.matchAtStart = (text) => {
    const match = matchAtStart(text)
    if (match) match.url = withoutTrailingMarks(match.url)
    return match
  }
}

/** Punctuation, emphasis and brackets at the end belong to the sentence around the address. */
function withoutTrailingMarks(address: string): string {
  let unopened = address.split(')').length - address.split('(').length
  let end = address.length
  for (; end > 0; end--) {
    const mark = address[end - 1]!
    if (mark === ')' && unopened > 0) unopened--
    else if (!'?!.,:;*_~"\''.includes(mark)) break
  }
  return address.slice(0, end)
}
