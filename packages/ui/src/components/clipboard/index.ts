export { copyWithExecCommand, useClipboard } from './useClipboard'
