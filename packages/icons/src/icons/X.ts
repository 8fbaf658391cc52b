// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const X = /* @__PURE__ */ logo('X', '0 0 24 24', 'currentColor', '<path d="M14.234 10.162L22.977 0h-2.072l-7.591 8.824L7.251 0H.258l9.168 13.343L.258 24H2.33l8.016-9.318L16.749 24h6.993zm-2.837 3.299l-.929-1.329L3.076 1.56h3.182l5.965 8.532l.929 1.329l7.754 11.09h-3.182z"/>')
