// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const OpencodeGo = /* @__PURE__ */ logo('OpencodeGo', '0 0 24 24', 'currentColor', '<path d="M4 2h16v5H9v10h6v-2h-3v-5h8v12H4z"/>')
