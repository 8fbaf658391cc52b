// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * Order matters: the white path follows the rect and so is painted over it. The gradient spans 3
 * to 21, the rect 1 to 23; beyond its ends the outer colours simply continue.
 */
export const ModelarkColor = /* @__PURE__ */ logo('ModelarkColor', '0 0 24 24', undefined, (id) => `<rect fill="url(#${id}-modelark)" rx="5" x="1" y="1" width="22" height="22"/><path fill="#fff" d="M5.8 16.96v-9.92h2.85l3.35 4.65 3.35-4.65h2.85v9.92h-2.85v-5.39l-3.35 4.52-3.35-4.52v5.39z"/><defs><linearGradient id="${id}-modelark" gradientUnits="userSpaceOnUse" x1="3" y1="3" x2="21" y2="21"><stop stop-color="#00D6FF"/><stop offset="0.5" stop-color="#2F6BFF"/><stop offset="1" stop-color="#7B3DFF"/></linearGradient></defs>`)
