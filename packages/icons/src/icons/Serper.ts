// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Serper = /* @__PURE__ */ logo('Serper', '0 0 70 70', 'currentColor', '<path fill-rule="evenodd" d="M35 0a35 35 0 1 0 0 70 35 35 0 1 0 0-70zm0 5a30 30 0 1 1 0 60 30 30 0 1 1 0-60zM45.52 19.83a12.4 12.4 0 1 0-10.52 18.97 4.8 4.8 0 1 1-4.07 7.34l-6.45 4.03a12.4 12.4 0 1 0 10.52-18.97 4.8 4.8 0 1 1 4.07-7.34z"/>')
