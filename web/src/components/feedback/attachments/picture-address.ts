/**
 * An address for a picture from another user. A blob address has the page's origin, so opened in a tab of its own, an
 * SVG or HTML file behind one could run script as the user. Browsers recognise every other format by its bytes.
 */
export async function pictureAddress(bytes: Blob): Promise<string> {
  if (bytes.type.startsWith('image/svg')) {
    return `data:image/svg+xml,${encodeURIComponent(await bytes.text())}`
  }
  return URL.createObjectURL(new Blob([bytes], { type: 'application/octet-stream' }))
}
