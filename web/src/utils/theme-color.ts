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

/** Computed colours may come in any colour space: a drawn pixel tells what they are on the screen. */
export function toHexColor(color: string): string | undefined {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 1
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) return undefined
  context.fillStyle = color
  context.fillRect(0, 0, 1, 1)
  const components = [...context.getImageData(0, 0, 1, 1).data.subarray(0, 3)]
  return `#${components.map((component) => component.toString(16).padStart(2, '0')).join('')}`
}
