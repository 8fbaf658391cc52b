// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const ExaColor = /* @__PURE__ */ logo('ExaColor', '0 0 24 24', undefined, '<path fill="#1F40ED" fill-rule="evenodd" clip-rule="evenodd" d="M3 0h19v1.791L13.892 12 22 22.209V24H3V0zm9.62 10.348l6.589-8.557H6.03l6.59 8.557zM5.138 3.935v7.17h5.52l-5.52-7.17zm5.52 8.96h-5.52v7.17l5.52-7.17zM6.03 22.21l6.59-8.557 6.589 8.557H6.03z"/>')
