/** Shows that the interface could not start. The text is always English: no catalog may have loaded at this point. */
export function showBootFailure(detail: string) {
  const host = document.getElementById('app')
  if (!host) return
  const panel = document.createElement('main')
  panel.setAttribute('role', 'alert')
  panel.style.cssText =
    'min-height:100vh;display:grid;place-content:center;justify-items:center;gap:12px;padding:24px;' +
    'font:14px/20px system-ui,sans-serif;text-align:center;color:CanvasText;background:Canvas;color-scheme:light dark'
  const title = document.createElement('strong')
  title.textContent = 'Tavro could not start'
  const text = document.createElement('span')
  text.textContent = 'Some of its files did not load. Check your connection, then reload.'
  const details = document.createElement('small')
  details.style.opacity = '0.6'
  details.textContent = detail
  const button = document.createElement('button')
  button.type = 'button'
  button.textContent = 'Reload'
  button.onclick = () => window.location.reload()
  panel.append(title, text, button, details)
  host.replaceChildren(panel)
}
