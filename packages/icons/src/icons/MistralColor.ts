// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

/**
 * Five paths paint five rows, each about 3.43 units high. A row starts where the one above ends,
 * at 6.828, 10.258, 13.686 and 17.114, so moving one leaves a gap or an overlap.
 */
export const MistralColor = /* @__PURE__ */ logo('MistralColor', '0 0 24 24', undefined, '<path fill="gold" d="M3.428 3.4h3.429v3.428H3.428V3.4zm13.714 0h3.43v3.428h-3.43V3.4z"/><path fill="#FFAF00" d="M3.428 6.828h6.857v3.429H3.429V6.828zm10.286 0h6.857v3.429h-6.857V6.828z"/><path fill="#FF8205" d="M3.428 10.258h17.144v3.428H3.428v-3.428z"/><path fill="#FA500F" d="M3.428 13.686h3.429v3.428H3.428v-3.428zm6.858 0h3.429v3.428h-3.429v-3.428zm6.856 0h3.43v3.428h-3.43v-3.428z"/><path fill="#E10500" d="M0 17.114h10.286v3.429H0v-3.429zm13.714 0H24v3.429H13.714v-3.429z"/>')
