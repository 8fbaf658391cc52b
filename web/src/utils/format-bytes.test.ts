/*
 * Checks the size and percent texts at the values where unit or decimals change, and the cards'
 * choice between measured and desired limits.
 */
import { expect, it } from 'vitest'
import {
  buildRuntimeMetricCards,
  formatMetricBytes,
  formatMetricPercent,
  utf8ByteLength,
} from './format-bytes'

const KIB = 1024

// In the last text, "a" parts two lone surrogates of three bytes each, seven in all. Joined
// without a blank, they would form one pair of four bytes.
it.each(['', 'Berth 7\n', 'é Póvoa', '日本 12', 'a😀b', '\uD83Da\uDE00'])(
  'counts the bytes of %j',
  (text) => {
    expect(utf8ByteLength(text)).toBe(Buffer.byteLength(text))
  },
)

// The unit is chosen before rounding: 1,048,525 bytes are about 1023.95 KiB, which stays below the
// next unit and is then written as 1024.
it.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [KIB, '1.0 KiB'],
  [1.5 * KIB, '1.5 KiB'],
  [100 * KIB, '100 KiB'],
  [1_048_525, '1024 KiB'],
  [150 * KIB ** 2, '150 MiB'],
  [2048 * KIB ** 4, '2048 TiB'],
  [-1, '--'],
  [Number.NaN, '--'],
  ['12', '--'],
  [undefined, '--'],
])('writes %s bytes as %s', (bytes, text) => {
  expect(formatMetricBytes(bytes)).toBe(text)
})

it.each([
  [5, '5.0%'],
  [99.95, '100.0%'],
  [100, '100%'],
  [null, '--'],
])('writes %s percent as %s', (percent, text) => {
  expect(formatMetricPercent(percent)).toBe(text)
})

const cards = (source?: Parameters<typeof buildRuntimeMetricCards>[0]) =>
  buildRuntimeMetricCards(source, (key, { count } = {}) =>
    count === undefined ? key.split('.').at(-1)! : `${count} vCPU`,
  ).map(({ label, value }) => [label, value])

it('takes the limits that were set where none is measured', () => {
  expect(cards()).toEqual([
    ['cpu', '--'],
    ['memory', '--'],
    ['storage', '--'],
  ])
  // Zero cores count as not measured, so 500 millicores give 0.5, whereas the measured memory
  // limit wins over the desired one.
  expect(
    cards({
      metrics: {
        cpu: { cores: 0, usage_percent: 12 },
        memory: { limit_bytes: KIB ** 3, usage_bytes: 0 },
        storage: { used_bytes: 0 },
      },
      resource_limits: { desired: { cpu_millicores: 500, memory_bytes: 1, storage_bytes: 10 * KIB ** 3 } },
    }),
  ).toEqual([
    ['cpu · 0.5 vCPU', '12.0%'],
    ['memory · 1.0 GiB', '0 MiB'],
    ['storage · 10.0 GiB', '0 B'],
  ])
})
