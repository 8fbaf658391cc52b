// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * The path has no `fill` of its own, so it inherits `currentColor` from the root. A `fill` passed
 * by the caller replaces that and recolours the whole logo.
 */
export const Perplexity = /* @__PURE__ */ logo('Perplexity', '0 0 24 24', 'currentColor', '<path d="M19.785 0v7.272H22.5V17.62h-2.935V24l-7.037-6.194v6.145h-1.091v-6.152L4.392 24v-6.465H1.5V7.188h2.884V0l7.053 6.494V.19h1.09v6.49L19.786 0zm-7.257 9.044v7.319l5.946 5.234V14.44l-5.946-5.397zm-1.099-.08l-5.946 5.398v7.235l5.946-5.234V8.965zm8.136 7.58h1.844V8.349H13.46l6.105 5.54v2.655zm-8.982-8.28H2.59v8.195h1.8v-2.576l6.192-5.62zM5.475 2.476v4.71h5.115l-5.115-4.71zm13.219 0l-5.115 4.71h5.115v-4.71z"/>')
