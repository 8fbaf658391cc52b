// Runs before all else. A file of its own, because the page allows no inline scripts.

// A dark page must never flash white. The settings store takes over from here.
try {
  const root = document.documentElement
  const theme = localStorage.getItem('theme')
  const systemIsDark = matchMedia('(prefers-color-scheme: dark)').matches
  if (theme === 'dark' || (theme !== 'light' && systemIsDark)) root.classList.add('dark')
  const scheme = localStorage.getItem('color-scheme')
  if (scheme) root.setAttribute('data-color-scheme', scheme)
} catch {
  // Without storage the page starts in the style sheet's own colours.
}

/** Says that the interface could not start. The text is always English: no catalog may have loaded at this point. */
window.showBootFailure = (detail) => {
  const host = document.getElementById('app')
  if (!host) return
  const add = (parent, tag, text, style = '') => {
    const element = parent.appendChild(document.createElement(tag))
    element.textContent = text
    element.style.cssText = style
    return element
  }
  host.replaceChildren()
  const panel = add(
    host,
    'main',
    '',
    'min-height:100vh;display:grid;place-content:center;justify-items:center;gap:12px;padding:24px;' +
      'font:14px/20px system-ui,sans-serif;text-align:center;color:CanvasText;background:Canvas;color-scheme:light dark',
  )
  panel.setAttribute('role', 'alert')
  add(panel, 'strong', 'Tavro could not start')
  add(panel, 'span', 'Some of its files did not load. Check your connection, then reload.')
  const buttonStyle = 'padding:6px 12px;border:1px solid GrayText;border-radius:8px;cursor:pointer'
  add(panel, 'button', 'Reload', buttonStyle).onclick = () => location.reload()
  add(panel, 'small', detail, 'opacity:0.6')
}

// Code that doesn't load can't report it. Once loaded, it fills `#app`, and reports its failures itself.
const START_LIMIT_MS = 20_000
function checkStart(detail) {
  if (document.getElementById('app')?.childElementCount === 0) window.showBootFailure(detail)
}
addEventListener('error', ({ target }) => target instanceof HTMLScriptElement && checkStart(target.src), true)
setTimeout(() => {
  // A style sheet that hangs holds up the scripts and all painting.
  const link = document.querySelector('link[rel=stylesheet]')
  if (link && !link.sheet) link.remove()
  checkStart('')
}, START_LIMIT_MS)
