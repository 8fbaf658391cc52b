const LONGEST_PIECE = 10_000

/** Cuts a very long text where a line ends, else between words. Joined, the pieces are the text again. */
export function textPieces(text: string): string[] {
  const pieces: string[] = []
  let start = 0
  while (text.length - start > LONGEST_PIECE) {
    const piece = text.slice(start, start + LONGEST_PIECE)
    const ends = ['\n', ' '].map((separator) => piece.lastIndexOf(separator) + 1)
    const end = ends.find((each) => each > LONGEST_PIECE / 2) ?? wholeCharacters(piece)
    pieces.push(piece.slice(0, end))
    start += end
  }
  return [...pieces, text.slice(start)]
}

/** The length without half a character at the end, where a character has two code units. */
const wholeCharacters = (text: string) => (/[\uD800-\uDBFF]$/.test(text) ? text.length - 1 : text.length)
