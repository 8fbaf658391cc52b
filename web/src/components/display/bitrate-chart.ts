/** The geometry and the labels of the bitrate chart, in the chart's own units. */
export interface BitrateSample {
  /**
   * In milliseconds. Samples have to be in ascending order, since the duration is taken from the
   * first and the last.
   */
  timestamp: number
  kbps: number
}

export const BITRATE_CHART_WIDTH = 320
export const BITRATE_CHART_HEIGHT = 58
export const BITRATE_CHART_GRID = [14, 30, 46]
const BITRATE_CHART_PADDING = 4
const BITRATE_AXIS_MIN_KBPS = 100
const KEPT_SAMPLES = 60

const RIGHT = BITRATE_CHART_WIDTH - BITRATE_CHART_PADDING
const BOTTOM = BITRATE_CHART_HEIGHT - BITRATE_CHART_PADDING

/**
 * Returns a new array and drops the oldest samples beyond the limit.
 */
export const appendBitrateSample = (samples: readonly BitrateSample[], sample: BitrateSample) =>
  [...samples, sample].slice(-KEPT_SAMPLES)

export function formatBitrateKbps(kbps: number): string {
  if (!Number.isFinite(kbps)) return '-'
  if (kbps < 1000) return `${Math.round(Math.max(0, kbps))} kbps`
  // One decimal below 10 Mbps: 1240 gives 1.2 Mbps, and 12,400 gives 12 Mbps.
  return `${(kbps / 1000).toFixed(kbps < 10_000 ? 1 : 0)} Mbps`
}

function roundBitrateAxisMax(kbps: number): number {
  if (!Number.isFinite(kbps)) return BITRATE_AXIS_MIN_KBPS
  // Rounds up in hundreds as far as 1000 and in thousands above it: 850 becomes 900, 1200 becomes
  // 2000.
  const step = kbps > 1000 ? 1000 : 100
  return Math.max(BITRATE_AXIS_MIN_KBPS, Math.ceil(kbps / step) * step)
}

const formatBitrateAxisKbps = (kbps: number) =>
  kbps >= 1000 ? `${Math.ceil(kbps / 1000)} Mbps` : `${Math.ceil(kbps)} kbps`

function formatChartDuration(ms: number): string {
  // Rounds up twice: 59,500 ms become 60 seconds, which are shown as 1m.
  const seconds = Math.max(1, Math.ceil(ms / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.ceil(seconds / 60)}m`
}

const durationOf = (samples: readonly BitrateSample[]) =>
  (samples.at(-1)?.timestamp ?? 0) - (samples[0]?.timestamp ?? 0)
const toTenths = (value: number) => Math.round(value * 10) / 10

function buildBitrateChartPoints(samples: readonly BitrateSample[], maxKbps: number): string[] {
  const start = samples[0]?.timestamp ?? 0
  const duration = durationOf(samples)
  return samples.map(({ timestamp, kbps }) => {
    // A single sample has no duration to divide by and goes to the right edge.
    const across = duration > 0 ? (timestamp - start) / duration : 1
    const x = BITRATE_CHART_PADDING + across * (RIGHT - BITRATE_CHART_PADDING)
    // The y axis points down, so a higher rate gets a smaller y: 850 of 900 kbps gives 54 - 0.944
    // * 50 = 6.8.
    const y = BOTTOM - Math.min(1, kbps / maxKbps) * (BOTTOM - BITRATE_CHART_PADDING)
    return `${toTenths(x)},${toTenths(y)}`
  })
}

export function bitrateChart(samples: readonly BitrateSample[]) {
  // The 0 covers an empty list, for which Math.max would give -Infinity.
  const maxKbps = roundBitrateAxisMax(Math.max(0, ...samples.map(({ kbps }) => kbps)))
  const line = buildBitrateChartPoints(samples, maxKbps).join(' ')
  return {
    line,
    area: line && `${BITRATE_CHART_PADDING},${BOTTOM} ${line} ${RIGHT},${BOTTOM}`,
    axisLabel: formatBitrateAxisKbps(maxKbps),
    windowLabel: line ? formatChartDuration(durationOf(samples)) : '--',
  }
}
