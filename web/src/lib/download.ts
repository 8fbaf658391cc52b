/** Has the browser download an address. Addresses come from chats too, so that of a script is refused. */
export function downloadAddress(href: string, filename: string) {
  const link = Object.assign(document.createElement('a'), { href, download: filename })
  if (link.protocol !== 'javascript:') link.click()
}

export function downloadBlob(blob: Blob, filename: string) {
  const address = URL.createObjectURL(blob)
  downloadAddress(address, filename)
  // Some browsers read the address only after the click has returned.
  setTimeout(() => URL.revokeObjectURL(address), 1000)
}
