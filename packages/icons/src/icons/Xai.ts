// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Xai = /* @__PURE__ */ logo('Xai', '0 0 24 24', 'currentColor', '<path d="M6.469 8.776L16.512 23h-4.464L2.005 8.776H6.47zm-.004 7.9l2.233 3.164L6.467 23H2l4.465-6.324zM22 2.582V23h-3.659V7.764L22 2.582zM22 1l-9.952 14.095-2.233-3.163L17.533 1H22z"/>')
