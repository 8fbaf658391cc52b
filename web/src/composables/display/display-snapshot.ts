/** Small pictures of a desktop, as data URLs. */
const DISPLAY_SNAPSHOT_MIME = 'image/png'
const SNAPSHOT_WIDTH = 320

function capture(source: CanvasImageSource, width: number, height: number): string | undefined {
  // A video without metadata has zero dimensions, and a zero width would break the division below.
  if (!width || !height) return undefined
  const canvas = document.createElement('canvas')
  canvas.width = SNAPSHOT_WIDTH
  // Keeps the proportions: 1920 × 1080 becomes 320 × 180. A very flat source, such as 1000 × 1,
  // would round to 0 without the minimum.
  canvas.height = Math.max(1, Math.round((SNAPSHOT_WIDTH * height) / width))
  const context = canvas.getContext('2d')
  if (!context) return undefined
  context.drawImage(source, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL(DISPLAY_SNAPSHOT_MIME)
}

export const captureDisplaySnapshot = (video: HTMLVideoElement) =>
  video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA
    ? undefined
    : capture(video, video.videoWidth, video.videoHeight)

export const captureDisplayCanvasSnapshot = (canvas: HTMLCanvasElement) =>
  capture(canvas, canvas.width, canvas.height)
