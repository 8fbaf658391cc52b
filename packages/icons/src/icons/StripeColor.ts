// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const StripeColor = /* @__PURE__ */ logo('StripeColor', '0 0 512 512', undefined, '<rect fill="#533AFD" rx="88" width="512" height="512"/><path fill="#FFFFFF" fill-rule="evenodd" clip-rule="evenodd" d="M112 196l288-62v182l-288 62z"/>')
