/** Gives the window's frame (where the system colours it after the page) the page's own background. */
export function syncThemeColorWithBackground() {
  const color = toHexColor(getComputedStyle(document.body).backgroundColor)
  if (!color) return
  const [kept = document.createElement('meta'), ...others] =
    document.head.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]')
  for (const other of others) other.remove()
  kept.name = 'theme-color'
  kept.removeAttribute('media')
  kept.content = color
  if (!kept.isConnected) document.head.append(kept)
}

let pixelCanvas: CanvasRenderingContext2D | null | undefined

/** The red, green, blue and alpha of a colour, whatever its colour space: read from a drawn pixel. */
export function pixelOf(color: string): Uint8ClampedArray | undefined {
  pixelCanvas ??= Object.assign(document.createElement('canvas'), { width: 1, height: 1 }).getContext('2d', {
    willReadFrequently: true,
  })
  if (!pixelCanvas) return undefined
  pixelCanvas.clearRect(0, 0, 1, 1)
  // Set black first: an unreadable colour leaves the fill as it was, which might be the colour before it.
  pixelCanvas.fillStyle = '#000'
  pixelCanvas.fillStyle = color
  pixelCanvas.fillRect(0, 0, 1, 1)
  return pixelCanvas.getImageData(0, 0, 1, 1).data
}

export function toHexColor(color: string): string | undefined {
  const channels = pixelOf(color)?.subarray(0, 3)
  return channels && `#${[...channels].map((channel) => channel.toString(16).padStart(2, '0')).join('')}`
}

/** The colour that a token such as `--foreground` has now, as the browser computes it. */
export function computedTokenColor(token: string): string {
  const probe = document.createElement('span')
  probe.style.display = 'none'
  probe.style.color = `var(${token})`
  document.body.append(probe)
  const { color } = getComputedStyle(probe)
  probe.remove()
  return color
}
