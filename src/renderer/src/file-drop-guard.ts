/** A file dropped beside a drop zone must not replace the application by the file. */
export function installFileDropGuard() {
  window.addEventListener('dragover', (event) => {
    if (!isStrayFileDrag(event)) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'none'
  })
  window.addEventListener('drop', (event) => {
    if (isStrayFileDrag(event)) event.preventDefault()
  })
}

function isStrayFileDrag(event: DragEvent): boolean {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return false
  return !(event.target instanceof Element && event.target.closest('input[type="file"]'))
}
