// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * `evenodd` cuts the two circles of radius 46 out of the bubble, so the background shows through
 * them. Each path carries the green itself, which keeps a `fill` on the root from changing it.
 */
export const Wechatoa = /* @__PURE__ */ logo('Wechatoa', '0 0 1024 1024', undefined, '<path fill="#00CC7D" fill-rule="evenodd" d="M352 186C158 186 0 318 0 482c0 92 50 175 129 229l-32 102 118-60c43 13 89 20 137 20 194 0 352-132 352-291S546 186 352 186zM186 412a46 46 0 1 0 92 0 46 46 0 1 0-92 0zM426 412a46 46 0 1 0 92 0 46 46 0 1 0-92 0z"/><path fill="#00CC7D" d="M763 282A354 354 0 0 1 763 678A36 36 0 0 1 704 638A282 282 0 0 0 704 322A36 36 0 0 1 763 282z"/><path fill="#00CC7D" d="M855 157A502 502 0 0 1 855 803A36 36 0 0 1 799 756A430 430 0 0 0 799 204A36 36 0 0 1 855 157z"/>')
