// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const TavroColor = /* @__PURE__ */ logo('TavroColor', '0 0 48 48', undefined, '<path fill="#764be5" d="M24.5 12H18C11 12 6.5 9 3.5 3H0c0 12 4 18.5 12 21l1.3 11C14 41.5 18 45 24 45h.5z"/><path fill="#a490ff" d="M24 12h6c7 0 11.5-3 14.5-9H48c0 12-4 18.5-12 21l-1.3 11C34 41.5 30 45 24 45z"/>')
