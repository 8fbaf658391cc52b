// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * Without `gradientUnits` the percentages refer to the path's own box, 22 units wide: `x1` lands
 * about 3.9 units from its left edge. Changing the outline therefore shifts the colours.
 */
export const BaichuanColor = /* @__PURE__ */ logo('BaichuanColor', '0 0 24 24', undefined, (id) => `<path fill="url(#${id}-baichuan)" d="M7.333 2h-3.2l-2 4.333V17.8L0 22h5.2l2.028-4.2L7.333 2zm7.334 0h-5.2v20h5.2V2zM16.8 7.733H22V22h-5.2V7.733zM22 2h-5.2v4.133H22V2z"/><defs><linearGradient id="${id}-baichuan" x1="17.764%" x2="100%" y1="8.678%" y2="91.322%"><stop offset="0%" stop-color="#FEC13E"/><stop offset="100%" stop-color="#FF6933"/></linearGradient></defs>`)
