import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

export type { ClassValue }

// Without these names the resolver takes "text-label" for a colour and drops "text-foreground" beside it.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['caption', 'body', 'label', 'control', 'title', 'heading', 'display', 'reading'],
      radius: ['menu-shell'],
      shadow: ['raised', 'dropdown', 'modal'],
      ease: ['kit', 'out-expo'],
      animate: ['enter', 'exit', 'caret'],
    },
    classGroups: {
      z: ['z-overlay', 'z-toast'],
    },
  },
})

/** Joins class values; of two classes that set the same property the later one wins. */
export function cn(...inputs: ClassValue[]): string {
  return merge(clsx(inputs))
}
