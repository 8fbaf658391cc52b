const TAKES_TEXT = 'input, textarea, [contenteditable], .monaco-editor, .xterm'

/**
 * On Linux a middle click pastes the selected text into whatever has the focus, even when the click itself opened a chat
 * or closed a tab.
 */
export function installSelectionPasteGuard() {
  window.addEventListener('mouseup', (event) => {
    const isOnText = event.target instanceof Element && event.target.closest(TAKES_TEXT)
    if (event.button === 1 && !isOnText) event.preventDefault()
  })
}
