// Written by scripts/generate.ts from the catalogue and its artwork.
import { logo } from '../logo'

export const Yandex = /* @__PURE__ */ logo('Yandex', '0 0 1024 1024', undefined, '<circle fill="#FC3F1D" cx="512" cy="512" r="512"/><path fill="#FFFFFF" d="M631.3 510.3l126.2-290.3h-104.8l-126.1 290.3h104.7z m-67.1 309.7v-101.8c0-77-9.6-99.3-38.3-163.3l-152.1-334.9h-107.3l194.3 428.4v171.6h103.4z"/>')
