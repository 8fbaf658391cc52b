/*
 * Checks the arithmetic of the dot background without a canvas: the size of the grid, the steps of
 * light and the sampling of tracks.
 */
import { expect, it } from 'vitest'
import { gridOf, litAlpha } from './painter'
import { sampleTrack, SHAPES, TIMELINE_FRAMES } from './shapes'

// 1000 / 13.5 is 74.07, rounded up to 75, and one more dot makes 76 columns. A side of 0 counts as
// 1 pixel, which gives 2 dots.
it.each([
  { size: [1000, 800, 1], grid: { columns: 76, rows: 61, ratio: 1 } },
  { size: [0, 0, 3], grid: { width: 1, height: 1, columns: 2, rows: 2, ratio: 2 } },
] as const)('lays a grid over $size', ({ size: [width, height, ratio], grid }) => {
  expect(gridOf(width, height, ratio)).toMatchObject(grid)
})

// 31 / 255 * 4 is 0.49 and rounds to step 0; 32 gives 0.502 and so step 1.
it.each([
  { coverage: 31, light: 0, dark: 0 },
  { coverage: 32, light: 20, dark: 28 },
  { coverage: 96, light: 41, dark: 56 },
  { coverage: 223, light: 61, dark: 84 },
  { coverage: 255, light: 82, dark: 112 },
])('lights a dot that is covered by $coverage in one of four steps', ({ coverage, light, dark }) => {
  expect([litAlpha(coverage, false), litAlpha(coverage, true)]).toEqual([light, dark])
})

it('ends each path and each turn where it began', () => {
  for (const { pos, rot } of SHAPES) {
    for (const axis of [0, 1]) {
      expect(sampleTrack(pos, TIMELINE_FRAMES, axis)).toBe(sampleTrack(pos, 0, axis))
    }
    // Minus zero is zero here.
    expect((sampleTrack(rot, TIMELINE_FRAMES) % 360) + 0).toBe(0)
  }
})

it('moves in a straight line between two keyframes', () => {
  const track = {
    keyframes: [
      { t: 0, v: [0, 10] },
      { t: 100, v: [1, 20] },
      { t: 100, v: [5, 50] },
    ],
  }
  // Two keyframes share frame 100: the later one wins, and its value holds from there on.
  expect([0, 25, 100, 400].map((frame) => sampleTrack(track, frame, 1))).toEqual([10, 12.5, 50, 50])
})
