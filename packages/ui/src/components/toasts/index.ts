export {
  toast,
  toasts,
  type ToastAction,
  type ToastOptions,
  type ToastRecord,
  type ToastTextAction,
  type ToastVariant,
} from './store'
export { default as Toaster } from './Toaster.vue'
