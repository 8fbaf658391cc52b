import { type Ref, watch } from 'vue'

const FIRST_SNAPSHOT_DELAY_MS = 350
const ACTIVE_SNAPSHOT_INTERVAL_MS = 10_000

/** Calls `capture` now and then while `isLive` holds; over a video, right after a frame has been presented. */
export function useSnapshotSeries(
  isLive: () => boolean,
  video: Readonly<Ref<HTMLVideoElement | null>>,
  capture: () => void,
) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let cancelFrameRequest: (() => void) | undefined

  function captureAndGoOn() {
    try {
      capture()
    } catch {
      // A picture that can't be read is no loss: the next one follows.
    }
    timer = setTimeout(awaitFrame, ACTIVE_SNAPSHOT_INTERVAL_MS)
  }

  function awaitFrame() {
    const element = video.value
    if (!element?.requestVideoFrameCallback) return captureAndGoOn()
    const request = element.requestVideoFrameCallback(captureAndGoOn)
    cancelFrameRequest = () => element.cancelVideoFrameCallback(request)
  }

  function stopSnapshotCapture() {
    clearTimeout(timer)
    cancelFrameRequest?.()
  }

  watch(
    isLive,
    (live, _wasLive, onCleanup) => {
      if (live) timer = setTimeout(awaitFrame, FIRST_SNAPSHOT_DELAY_MS)
      onCleanup(stopSnapshotCapture)
    },
    { immediate: true, flush: 'post' },
  )
}
