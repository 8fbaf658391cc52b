// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Elevenlabs = /* @__PURE__ */ logo('Elevenlabs', '172 129 156 242', undefined, '<path fill="currentColor" d="M172 129h52v242h-52z"/><path fill="currentColor" d="M276 129h52v242h-52z"/>')
