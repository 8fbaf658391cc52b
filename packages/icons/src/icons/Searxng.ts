// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Searxng = /* @__PURE__ */ logo('Searxng', '0 0 24 24', 'currentColor', '<path d="M6.638 4.38a5.35 5.35 0 017.747 3.963 5.35 5.35 0 01-.56 3.284l-1.154-.61A4.044 4.044 0 007.237 5.54l-.6-1.158zM9.13 0a9.13 9.13 0 017.992 13.546l6.803 6.515-3.4 3.551-6.853-6.562A9.13 9.13 0 119.13 0zm0 2.61a6.521 6.521 0 100 13.042 6.521 6.521 0 000-13.043z"/>')
