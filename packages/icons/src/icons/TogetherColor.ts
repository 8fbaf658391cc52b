// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const TogetherColor = /* @__PURE__ */ logo('TogetherColor', '0 0 24 24', 'currentColor', '<circle fill="#0F6FFF" cx="6" cy="6" r="5.3"/><path opacity=".2" d="M12.7 6a5.3 5.3 0 1 0 10.6 0 5.3 5.3 0 1 0-10.6 0zM.7 18a5.3 5.3 0 1 0 10.6 0 5.3 5.3 0 1 0-10.6 0zM12.7 18a5.3 5.3 0 1 0 10.6 0 5.3 5.3 0 1 0-10.6 0z"/>')
