import { createLucideIcon, type LucideIcon } from '@lucide/vue'

/** The kit's own drawings, on the same 24-unit canvas as the icon library's. */

export const Settings: LucideIcon = createLucideIcon('kit-settings', [
  [
    'path',
    {
      d:
        'M10.69 2.09a10 10 0 0 1 2.62 0l.42 2.41a7.7 7.7 0 0 1 2.35.97l2.01-1.4a10 10 0 0 1 1.84 1.84l-1.4 2.01a7.7 7.7 0 0 1 .97 2.35' +
        'l2.41.42a10 10 0 0 1 0 2.62l-2.41.42a7.7 7.7 0 0 1-.97 2.35l1.4 2.01a10 10 0 0 1-1.84 1.84l-2.01-1.4a7.7 7.7 0 0 1-2.35.97' +
        'l-.42 2.41a10 10 0 0 1-2.62 0l-.42-2.41a7.7 7.7 0 0 1-2.35-.97l-2.01 1.4a10 10 0 0 1-1.84-1.84l1.4-2.01a7.7 7.7 0 0 1-.97-2.35' +
        'l-2.41-.42a10 10 0 0 1 0-2.62l2.41-.42a7.7 7.7 0 0 1 .97-2.35l-1.4-2.01a10 10 0 0 1 1.84-1.84l2.01 1.4a7.7 7.7 0 0 1 2.35-.97z',
      key: 'cog',
    },
  ],
  ['circle', { cx: 12, cy: 12, r: 3, key: 'hole' }],
])

const tilted = 'rotate(45 12 12)'
export const Connector: LucideIcon = createLucideIcon('kit-connector', [
  ['path', { d: 'M9 1.5v5.5', transform: tilted, key: 'prong-left' }],
  ['path', { d: 'M15 1.5v5.5', transform: tilted, key: 'prong-right' }],
  ['path', { d: 'M6 7h12v4a6 6 0 0 1-12 0z', transform: tilted, key: 'body' }],
  ['path', { d: 'M12 17v5.5', transform: tilted, key: 'cable' }],
])

export const Update: LucideIcon = createLucideIcon('kit-update', [
  ['path', { d: 'M12 3v11.5', key: 'shaft' }],
  ['path', { d: 'm7.5 10 4.5 4.5 4.5-4.5', key: 'head' }],
  ['path', { d: 'M3 15v2.5A3.5 3.5 0 0 0 6.5 21h11a3.5 3.5 0 0 0 3.5-3.5V15', key: 'tray' }],
])

export const Cloud: LucideIcon = createLucideIcon('kit-cloud', [
  ['path', { d: 'M10 17H5a3 3 0 0 1-3-3V6a3 3 0 0 1 3-3h14a3 3 0 0 1 3 3v4.5', key: 'frame' }],
  ['path', { d: 'M10 17v4', key: 'post' }],
  ['path', { d: 'M7 21h3', key: 'foot' }],
  ['path', { d: 'M15.6 21a2.35 2.35 0 0 1-.2-4.69 3.1 3.1 0 0 1 5.9.75A2 2 0 0 1 21 21z', key: 'cloud' }],
])

export const Computer: LucideIcon = createLucideIcon('kit-computer', [
  ['rect', { x: 2, y: 3, width: 20, height: 14, rx: 3, key: 'frame' }],
  ['path', { d: 'M12 17v4', key: 'post' }],
  ['path', { d: 'M8.5 21h7', key: 'foot' }],
])

export const Shortcut: LucideIcon = createLucideIcon('kit-shortcut', [
  ['circle', { cx: 12, cy: 12, r: 9.5, key: 'circle' }],
  ['path', { d: 'm8.8 15.2 6-6', key: 'shaft' }],
  ['path', { d: 'M10 8.8h5.2V14', 'stroke-width': 2, key: 'head' }],
])

const upright = 'rotate(-45 12 12)'
export const Upgrade: LucideIcon = createLucideIcon('kit-upgrade', [
  ['circle', { cx: 12, cy: 12, r: 9.5, key: 'circle' }],
  ['path', { d: 'm8.8 15.2 6-6', transform: upright, key: 'shaft' }],
  ['path', { d: 'M10 8.8h5.2V14', 'stroke-width': 2, transform: upright, key: 'head' }],
])

export const Logout: LucideIcon = createLucideIcon('kit-logout', [
  ['path', { d: 'M13 3.5h4.5a3 3 0 0 1 3 3v11a3 3 0 0 1-3 3H13', key: 'door' }],
  ['path', { d: 'M14.5 12h-11', key: 'shaft' }],
  ['path', { d: 'm7.5 8-4 4 4 4', key: 'head' }],
])

const filled = { fill: 'currentColor', stroke: 'none' }
export const ErrorGlyph: LucideIcon = createLucideIcon('kit-error', [
  ['circle', { cx: 12, cy: 12, r: 10.29, key: 'circle' }],
  ['rect', { x: 11.055, y: 6.6, width: 1.89, height: 5.66, rx: 0.945, ...filled, key: 'bar' }],
  ['circle', { cx: 12, cy: 16.1, r: 1.11, ...filled, key: 'dot' }],
])
