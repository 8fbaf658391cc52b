/*
 * Pins down which classes survive when cn joins a component's own with those of its caller, above
 * all for the kit's own names.
 */
import { expect, it } from 'vitest'
import { cn } from './index'

// Size and colour both begin with "text-" yet do not clash, nor does a hover class with a plain
// one.
it.each([
  [['text-control text-foreground', 'text-body'], 'text-foreground text-body'],
  [['text-caption', 'text-muted-foreground'], 'text-caption text-muted-foreground'],
  [['text-heading', 'text-sm'], 'text-sm'],
  [['size-4 animate-spin', 'size-6'], 'animate-spin size-6'],
  [['shadow-dropdown', 'shadow-none'], 'shadow-none'],
  [['rounded-menu-shell z-overlay', 'rounded-none z-10'], 'rounded-none z-10'],
  [['hover:text-body', 'text-label'], 'hover:text-body text-label'],
  [[['a', ['b']], { c: true, d: false }, false, null, undefined], 'a b c'],
  [[], ''],
])('lets the later class win: %j', (inputs, result) => {
  expect(cn(...inputs)).toBe(result)
})
