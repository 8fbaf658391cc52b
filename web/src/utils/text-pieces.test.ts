/*
 * Checks that long texts are cut at good places, and that the pieces add up to the text.
 */
import { describe, expect, it } from 'vitest'
import { textPieces } from './text-pieces'

describe('textPieces', () => {
  // The line end after "Hi" comes too early to cut at. With emoji, unit 10,000 is half a
  // character, so the first piece has 9,999.
  it.each([
    ['lines', 'A line of words.\n'.repeat(3000), /\n$/],
    ['one paragraph', 'A long line of words. '.repeat(3000), / $/],
    ['a short line before an endless word', `Hi\n${'x'.repeat(30_000)}`, /x$/],
    ['characters of two code units', `x${'😀'.repeat(20_000)}`, /😀$/u],
  ])('cuts %s into pieces that are neither short nor broken', (_, text, end) => {
    const pieces = textPieces(text)
    expect(pieces.join('')).toBe(text)
    expect(pieces.length).toBeGreaterThan(2)
    // The last piece is what remains, so it may be short.
    for (const piece of pieces.slice(0, -1)) {
      expect(piece).toMatch(end)
      expect(piece.length).toBeGreaterThan(5000)
      expect(piece.length).toBeLessThanOrEqual(10_000)
    }
  })

  it('leaves a usual text whole', () => expect(textPieces('Hello\nthere')).toEqual(['Hello\nthere']))
})
