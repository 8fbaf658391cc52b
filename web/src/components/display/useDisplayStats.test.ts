/*
 * Drives the statistics of a display pane with a fake peer and fake timers, then checks the
 * chart's geometry on fixed samples. The peer's counters grow evenly with each reading, so the
 * expected rates are constant. Both parts meet in the list of bitrate samples, which the first
 * collects and the second draws.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { bitrateChart } from './bitrate-chart'
import { useDisplayStats } from './useDisplayStats'

it('computes rates from the second sample on, starts over after a failure, and stops with its pane', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let second = 0
  const getStats = vi.fn(async () => {
    second += 1
    // Between two readings lie 155,000 bytes and 1000 ms: 155 * 8 = 1240 kbps, shown as 1.2 Mbps,
    // and 24 frames.
    const counters = { timestamp: second * 1000, bytesReceived: second * 155_000, framesDecoded: second * 24 }
    // The audio report and the nominated pair `old` are there to be passed over: jitter comes from
    // the video report, and the round trip from the pair that the transport names.
    return [
      { id: 'audio', type: 'inbound-rtp', kind: 'audio', jitter: 1 },
      { id: 'video', type: 'inbound-rtp', kind: 'video', codecId: 'codec', jitter: 0.0042, ...counters },
      { id: 'codec', type: 'codec', mimeType: 'video/VP8' },
      { id: 'old', type: 'candidate-pair', state: 'succeeded', nominated: true, currentRoundTripTime: 1 },
      { id: 'used', type: 'candidate-pair', currentRoundTripTime: 0.02 },
      { id: 'transport', type: 'transport', selectedCandidatePairId: 'used' },
    ]
  })
  const peer = { getStats } as unknown as RTCPeerConnection
  const scope = effectScope()
  const { displayStats, bitrateSamples } = scope.run(() =>
    useDisplayStats({
      peer: () => peer,
      video: ref(null),
      sessionId: () => '0123456789abc',
      isPolling: () => true,
    }),
  )!
  // Lets the first reading finish. Rates need two readings, so they are still a dash, while jitter
  // and round trip are known at once.
  await vi.advanceTimersByTimeAsync(0)
  expect(displayStats.value).toMatchObject({
    session: '01234567',
    codec: 'video/VP8',
    bitrate: '-',
    fps: '-',
    jitter: '4 ms',
    rtt: '20 ms',
    dropped: '0',
  })
  await vi.advanceTimersByTimeAsync(70_000)
  expect(displayStats.value).toMatchObject({ bitrate: '1.2 Mbps', fps: '24.0' })
  expect(bitrateSamples.value).toHaveLength(60)

  getStats.mockRejectedValueOnce(new Error('closed'))
  await vi.advanceTimersByTimeAsync(1000)
  // The set holds a single dash only if every value has been cleared.
  expect([new Set(Object.values(displayStats.value)), bitrateSamples.value]).toEqual([new Set('-'), []])
  scope.stop()
  expect(vi.getTimerCount()).toBe(0)
})

// The samples are pairs of milliseconds and kbps. In the third row the axis ends at 2000, so 1200
// kbps lies at 54 - 0.6 * 50 = 24, and 30,200 ms round up to 31s.
it.each([
  [[], { line: '', area: '', axisLabel: '100 kbps', windowLabel: '--' }],
  [[[5, 850]], { line: '316,6.8', area: '4,54 316,6.8 316,54', axisLabel: '900 kbps', windowLabel: '1s' }],
  [
    [
      [0, 0],
      [30_200, 1200],
    ],
    { line: '4,54 316,24', axisLabel: '2 Mbps', windowLabel: '31s' },
  ],
  [
    [
      [0, 0],
      [59_500, 0],
    ],
    { windowLabel: '1m' },
  ],
])('draws the samples %j', (samples, chart) => {
  expect(bitrateChart(samples.map(([timestamp = 0, kbps = 0]) => ({ timestamp, kbps })))).toMatchObject(chart)
})
