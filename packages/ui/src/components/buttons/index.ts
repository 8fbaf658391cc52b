export { default as Badge } from './Badge.vue'
export { default as BadgeCount } from './BadgeCount.vue'
export { default as Button } from './Button.vue'
export { default as Separator } from './Separator.vue'
export { default as Spinner } from './Spinner.vue'
export { default as TextButton } from './TextButton.vue'
export {
  badgeVariants,
  buttonVariants,
  type BadgeVariant,
  type ButtonSize,
  type ButtonVariant,
} from './variants'
