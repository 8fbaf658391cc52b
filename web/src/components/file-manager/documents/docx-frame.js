// The one script that may run in the frame of a Word document. Its element carries the message type and the token.
{
  const { messageType, token } = document.currentScript.dataset
  document.currentScript.remove()

  // Drawings were built without a layout, so they are measured here.
  requestAnimationFrame(() => {
    for (const drawing of document.querySelectorAll('.docx svg')) {
      if (drawing.hasAttribute('width') || drawing.style.width) continue
      const box = drawing.firstElementChild?.getBBox?.()
      if (!box) continue
      const width = Math.ceil(box.x + box.width)
      const height = Math.ceil(box.y + box.height)
      if (Math.min(box.width, box.height, width, height) <= 0) continue
      drawing.setAttribute('width', width)
      drawing.setAttribute('height', height)
    }
  })

  const decoded = (name) => {
    try {
      return decodeURIComponent(name)
    } catch {
      return name
    }
  }

  const findBookmark = (raw) => {
    const name = decoded(raw)
    return (
      document.getElementById(name) ??
      document.getElementById(raw) ??
      document.getElementsByName(name)[0] ??
      document.getElementsByName(raw)[0]
    )
  }

  document.addEventListener('click', (event) => {
    if (!event.isTrusted || !(event.target instanceof Element)) return
    const href = event.target.closest('a[href]')?.getAttribute('href').trim()
    if (!href) return
    event.preventDefault()
    if (/^#./.test(href)) findBookmark(href.slice(1))?.scrollIntoView({ behavior: 'smooth', block: 'start' })
    else if (/^(?:https?|mailto):/i.test(href)) parent.postMessage({ type: messageType, token, href }, '*')
  })
}
