// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * `userSpaceOnUse` ties the gradient to view box units, so the separate pieces of the path share
 * one sweep. The first stop has no offset and counts as 0; past the second the colour stays
 * `#0160FF`.
 */
export const StepfunColor = /* @__PURE__ */ logo('StepfunColor', '0 0 24 24', undefined, (id) => `<path fill="url(#${id}-stepfun)" d="M22.012 0h1.032v.927H24v.968h-.956V3.78h-1.032V1.896h-1.878v-.97h1.878V0zM2.6 12.371V1.87h.969v10.502h-.97zm10.423.66h10.95v.918h-6.208v9.579h-4.742V13.03zM5.629 3.333v12.356H0v4.51h10.386V8L20.859 8l-.003-4.668-15.227.001z"/><defs><linearGradient gradientUnits="userSpaceOnUse" id="${id}-stepfun" x1="1.646" x2="18.342" y1="1.916" y2="22.091"><stop stop-color="#01A9FF"/><stop offset="1" stop-color="#0160FF"/></linearGradient></defs>`)
