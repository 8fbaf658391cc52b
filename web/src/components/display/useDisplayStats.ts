/** Samples the statistics of a WebRTC peer once a second, as the texts that the overlay shows. */
import { type Ref, shallowRef, watch } from 'vue'
import { asRecord, finiteNumber, trimmedText } from '@/utils/records'
import { appendBitrateSample, type BitrateSample, formatBitrateKbps } from './bitrate-chart'

const POLL_MS = 1000

/** The values under the chart, in the order in which they are shown. */
export const STATS_ROWS = [
  'session',
  'resolution',
  'viewport',
  'codec',
  'connection',
  'ice',
  'fps',
  'decoded',
  'dropped',
  'packetsLost',
  'jitter',
  'rtt',
] as const
export type DisplayStats = Record<(typeof STATS_ROWS)[number] | 'bitrate', string>

type Entry = Record<string, unknown>

/**
 * Starts each row and the bitrate as a dash, so a reset leaves no key of the record without a
 * text.
 */
const emptyDisplayStats = () =>
  Object.fromEntries([...STATS_ROWS, 'bitrate'].map((name) => [name, '-'])) as DisplayStats

const numberOf = (value: unknown) => finiteNumber(value) ?? 0
/**
 * An id of up to 12 characters stays whole; one of 13 or more is cut to its first 8.
 */
const shortID = (id: string) => (id.length > 12 ? id.slice(0, 8) : id)
const countOf = (value: unknown) => Math.round(numberOf(value)).toLocaleString()
/**
 * A value of 0 gives the same dash as a missing one: 0.0234 s becomes "23 ms", 0 s becomes "-".
 */
const millisecondsOf = (seconds: unknown) =>
  numberOf(seconds) ? `${Math.round(numberOf(seconds) * 1000)} ms` : '-'

/**
 * Either of the two fields may name the medium. An entry without isRemote passes, since only an
 * explicit true rules it out.
 */
const isInboundVideo = ({ type, kind, mediaType, isRemote }: Entry) =>
  type === 'inbound-rtp' && (kind === 'video' || mediaType === 'video') && isRemote !== true

/**
 * Prefers the pair whose id the transport entry names. If there is no such entry, or its id
 * matches nothing, the first succeeded pair that is marked selected or nominated is taken.
 */
function findSelectedCandidatePair(entries: Entry[]): Entry | undefined {
  const transport = entries.find(
    (entry) => entry.type === 'transport' && typeof entry.selectedCandidatePairId === 'string',
  )
  const isInUse = ({ type, state, selected, nominated }: Entry) =>
    type === 'candidate-pair' && state === 'succeeded' && (selected === true || nominated === true)
  return (
    (transport && entries.find(({ id }) => id === transport.selectedCandidatePairId)) ?? entries.find(isInUse)
  )
}

function sizesOf(video: HTMLVideoElement | null) {
  const box = video?.getBoundingClientRect()
  return {
    resolution: video?.videoWidth && video.videoHeight ? `${video.videoWidth}x${video.videoHeight}` : '-',
    viewport: box ? `${Math.round(box.width)}x${Math.round(box.height)}` : '-',
  }
}

export interface DisplayStatsOptions {
  peer: () => RTCPeerConnection | undefined
  video: Readonly<Ref<HTMLVideoElement | null>>
  sessionId: () => string
  isPolling: () => boolean
}

export function useDisplayStats({ peer, video, sessionId, isPolling }: DisplayStatsOptions) {
  const displayStats = shallowRef(emptyDisplayStats())
  const statsUpdatedAt = shallowRef<Date>()
  const bitrateSamples = shallowRef<BitrateSample[]>([])
  // The raw counters of the last poll, from which takeSample derives the next rates.
  let lastStatsSample: { timestamp: number; bytesReceived: number; framesDecoded: number } | undefined

  function resetStatsState() {
    displayStats.value = emptyDisplayStats()
    statsUpdatedAt.value = undefined
    bitrateSamples.value = []
    lastStatsSample = undefined
  }

  /** The rates since the sample before; the first sample has none. */
  function takeSample(inbound: Entry) {
    const last = lastStatsSample
    const sample = {
      timestamp: numberOf(inbound.timestamp) || Date.now(),
      bytesReceived: numberOf(inbound.bytesReceived),
      framesDecoded: numberOf(inbound.framesDecoded),
    }
    lastStatsSample = sample
    // The sample is already stored, so it serves as the next base even when it yields no rates. A
    // timestamp that has not advanced stops here, which keeps the divisor above zero.
    if (!last || sample.timestamp <= last.timestamp) return undefined
    const elapsed = sample.timestamp - last.timestamp
    // Timestamps count milliseconds, so bits per millisecond are kilobits per second: 250,000 more
    // bytes in 1000 ms make 2000 kbps, and 30 more frames make 30 fps. Counters that fall back
    // give 0, not a negative rate.
    return {
      kbps: Math.max(0, ((sample.bytesReceived - last.bytesReceived) * 8) / elapsed),
      fps: Math.max(0, ((sample.framesDecoded - last.framesDecoded) * 1000) / elapsed),
    }
  }

  function show(source: RTCPeerConnection, entries: Entry[]) {
    const inbound = entries.find(isInboundVideo) ?? {}
    const codec = entries.find(({ id }) => id === inbound.codecId)
    const rates = takeSample(inbound)
    // The reported rate wins; the one computed from decoded frames fills in where it is missing or
    // 0.
    const fps = numberOf(inbound.framesPerSecond) || rates?.fps
    if (rates)
      bitrateSamples.value = appendBitrateSample(bitrateSamples.value, {
        timestamp: Date.now(),
        kbps: rates.kbps,
      })
    // Without new rates the bitrate keeps its former text, while the other rows are built anew
    // from this report.
    displayStats.value = {
      ...sizesOf(video.value),
      session: shortID(sessionId()) || '-',
      codec: trimmedText(codec?.mimeType) || trimmedText(inbound.codecId) || '-',
      connection: source.connectionState || '-',
      ice: source.iceConnectionState || '-',
      fps: fps ? fps.toFixed(1) : '-',
      bitrate: rates ? formatBitrateKbps(rates.kbps) : displayStats.value.bitrate,
      decoded: numberOf(inbound.framesDecoded) ? countOf(inbound.framesDecoded) : '-',
      dropped: countOf(inbound.framesDropped),
      packetsLost: countOf(inbound.packetsLost),
      jitter: millisecondsOf(inbound.jitter),
      rtt: millisecondsOf(findSelectedCandidatePair(entries)?.currentRoundTripTime),
    }
    statsUpdatedAt.value = new Date()
  }

  async function updateDisplayStats() {
    const source = peer()
    if (!source) return resetStatsState()
    try {
      const report = await source.getStats()
      // While the report was awaited, polling may have stopped or the peer may have been replaced;
      // its numbers would then mix with those of another connection.
      if (!isPolling() || peer() !== source) return
      const entries: Entry[] = []
      report.forEach((entry) => entries.push(asRecord(entry)))
      show(source, entries)
    } catch {
      resetStatsState()
    }
  }

  watch(
    isPolling,
    (polling, _wasPolling, onCleanup) => {
      if (!polling) return
      // Forgetting the base keeps the first rate after a pause from being averaged over the whole
      // pause. The chart and the texts stay.
      lastStatsSample = undefined
      // The interval first fires after a full period, so the first sample is taken by hand.
      void updateDisplayStats()
      const statsTimer = setInterval(updateDisplayStats, POLL_MS)
      // Cleanup runs before the next change is handled and when the watcher stops, so two timers
      // never run side by side.
      onCleanup(() => clearInterval(statsTimer))
    },
    { immediate: true },
  )

  return { displayStats, statsUpdatedAt, bitrateSamples }
}
