// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Acp = /* @__PURE__ */ logo('Acp', '0 0 160 61', 'currentColor', '<path d="M0 61 19.5 0h15L54 61H39.5l-4-13.5h-17L14.5 61zM22 35.5h10L27 18zM81.5 0C95 0 103.5 7.5 104.5 20H91c-1-5-4-8-9.5-8C74 12 70.5 18.5 70.5 30.5S74 49 81.5 49c5.5 0 8.5-3 9.5-8h13.5c-1 12.5-9.5 20-23 20C66 61 57 49.5 57 30.5S66 0 81.5 0zM112 0h26c14 0 22 8 22 20.5S152 41 138 41h-12.5v20H112zM125.5 12v17H137c6 0 9.5-3 9.5-8.5S143 12 137 12z"/>')
