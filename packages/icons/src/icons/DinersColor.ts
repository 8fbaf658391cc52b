// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const DinersColor = /* @__PURE__ */ logo('DinersColor', '0 0 28 20', undefined, '<rect fill="#0079BE" rx="10" width="28" height="20"/><circle fill="#FFFFFF" cx="10.2" cy="10" r="7"/><path fill="#0079BE" d="M9.3 4.7a5.4 5.4 0 0 0 0 10.6zM11.1 4.7a5.4 5.4 0 0 1 0 10.6z"/>')
