// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Modelark = /* @__PURE__ */ logo('Modelark', '0 0 24 24', undefined, '<path fill="currentColor" d="M2 20V4h4.6L12 11.5 17.4 4H22v16h-4.600v-8.700L12 18.600l-5.4-7.300V20z"/>')
