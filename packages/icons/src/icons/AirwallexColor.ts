// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * The drawing is a function because the gradient needs one id in both `fill` and `<defs>`. Its
 * line runs from 0,0 to 36,24, the corners of the view box; `evenodd` turns the inner triangle
 * into a hole.
 */
export const AirwallexColor = /* @__PURE__ */ logo('AirwallexColor', '0 0 36 24', undefined, (id) => `<path fill="url(#${id}-airwallex)" fill-rule="evenodd" d="M1.87 18.87q-1.3-0.93-0.36-2.23l11.04-15.34q0.94-1.3 1.82 0.03l2 3.03q0.88 1.34 2.48 1.34l15.3 0q1.6 0 0.7 1.32l-10.69 15.54q-0.9 1.31-1.78-0.02l-8.19-12.4q-0.88-1.34-1.81-0.04l-6.82 9.46q-0.93 1.3-2.23 0.37z m18.96-7.75q-0.28-0.42 0.22-0.42l4.7 0q0.5 0 0.21 0.41l-2.33 3.4q-0.29 0.42-0.56 0z"/><defs><linearGradient id="${id}-airwallex" gradientUnits="userSpaceOnUse" x1="0" y1="0" x2="36" y2="24"><stop stop-color="#FF4244"/><stop offset="1" stop-color="#FF8E3C"/></linearGradient></defs>`)
