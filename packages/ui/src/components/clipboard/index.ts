export { default as CodePanel } from './CodePanel.vue'
export { default as CopyAnimatedCheckIcon } from './CopyAnimatedCheckIcon.vue'
export { default as CopyButton } from './CopyButton.vue'
export { copyWithExecCommand, useClipboard } from './useClipboard'
