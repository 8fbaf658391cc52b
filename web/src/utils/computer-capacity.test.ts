/*
 * Checks the quota arithmetic with small figures: first how much room is left for a bot, then
 * which class is offered within that room.
 */
import { expect, it } from 'vitest'
import { affordableUpgrade, capacityHeadroom } from './computer-capacity'

const size = (cpuMillicores: number, memoryBytes: number) => ({ cpuMillicores, memoryBytes })
const inputs = {
  maxCpuMillicores: 8000,
  usedCpuMillicores: 6000,
  currentCpuMillicores: 2000,
  maxMemoryBytes: 8,
  usedMemoryBytes: 12,
  currentMemoryBytes: 0,
}

it('gives a bot its own share back, and lets a team over quota go below zero', () => {
  // CPU leaves 8000 - (6000 - 2000) = 4000 and memory 8 - (12 - 0) = -4, which is not clamped to
  // zero.
  expect(capacityHeadroom(inputs)).toEqual(size(4000, -4))
})

it.each(Object.keys(inputs))('guesses no headroom without %s', (name) => {
  expect(capacityHeadroom({ ...inputs, [name]: undefined })).toBeNull()
})

/**
 * Order matters: `medium` and `twin` are equal, and the stable sort keeps the earlier one. `lean`
 * has the most CPU but 2 bytes of memory, so a bot that holds 4 is not offered it.
 */
const ladder = Object.entries({
  small: size(2000, 4),
  medium: size(4000, 8),
  twin: size(4000, 8),
  roomy: size(4000, 16),
  lean: size(8000, 2),
}).map(([code, capacity]) => ({ code, name: code, ...capacity }))

it.each([
  ['the first of the largest that fit', size(2000, 4), size(4000, 8), 'medium'],
  ['more memory at equal CPU, but never less memory', size(2000, 4), size(8000, 16), 'roomy'],
  ['the most CPU for an unknown size', {}, size(8000, 16), 'lean'],
  ['nothing when only the present size fits', size(2000, 4), size(3999, 16), undefined],
  ['nothing over quota', {}, size(-1, 16), undefined],
])('suggests %s', (_name, current, headroom, code) => {
  expect(affordableUpgrade(ladder, current, headroom)?.code).toBe(code)
})
