// Runs before the first frame, so that a dark page never flashes white. The settings store takes over from here.
// A file of its own, because the page allows no inline scripts.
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
