// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const UnionpayColor = /* @__PURE__ */ logo('UnionpayColor', '0 0 36 24', undefined, '<path fill="#E21836" d="M7.2 0h7.1l-4 24H3.2Q0 24 .53 20.84L3.47 3.16Q4 0 7.2 0z"/><path fill="#00447C" d="M15 0h10l-4 24H11z"/><path fill="#007B84" d="M25.7 0h7.1Q36 0 35.47 3.16L32.53 20.84Q32 24 28.8 24h-7.1z"/><path fill="#FFFFFF" opacity="0.92" d="M4.9 15h25.8l-.37 2.2H4.53z"/>')
