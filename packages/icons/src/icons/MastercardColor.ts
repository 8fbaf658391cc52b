// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const MastercardColor = /* @__PURE__ */ logo('MastercardColor', '2.5 5.5 19 13', undefined, '<circle fill="#EB001B" cx="9" cy="12" r="6.5"/><circle fill="#F79E1B" cx="15" cy="12" r="6.5"/><path fill="#FF5F00" d="M12 6.234a6.5 6.5 0 0 1 0 11.532 6.5 6.5 0 0 1 0-11.532z"/>')
