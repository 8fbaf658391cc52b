import { TriangleAlert } from '@lucide/vue'
import { ErrorIcon, InfoIcon, withUiStroke } from '../icons'

export const tones = {
  neutral: {
    icon: InfoIcon,
    colour: 'text-muted-foreground',
    frame: { default: 'bg-hover', sm: 'border-border bg-hover' },
    hover: { default: 'hover:bg-selected', sm: 'hover:border-faint-foreground' },
  },
  warning: {
    icon: /* @__PURE__ */ withUiStroke(TriangleAlert),
    colour: 'text-warning-strong',
    frame: { default: 'bg-warning/11', sm: 'border-warning/30 bg-warning/8' },
    hover: { default: 'hover:bg-warning/17', sm: 'hover:border-warning/70' },
  },
  destructive: {
    icon: ErrorIcon,
    colour: 'text-destructive',
    frame: { default: 'bg-destructive/7', sm: 'border-destructive/22 bg-destructive/4' },
    hover: { default: 'hover:bg-destructive/12', sm: 'hover:border-destructive/55' },
  },
}

export const sizes = {
  default: {
    first: 'text-control',
    second: 'text-label',
    icon: "[&_svg:not([class*='size-'])]:size-4",
    frame: 'rounded-xl px-4 py-3',
  },
  sm: {
    first: 'text-label',
    second: 'text-body',
    icon: "[&_svg:not([class*='size-'])]:size-3.5",
    frame: 'rounded-menu-shell border px-3 py-2',
  },
}

export type BannerTone = keyof typeof tones
export type BannerSize = keyof typeof sizes
