export { DialogHost, DialogView } from './DialogHost'
export {
  type DialogOptions,
  type PromptOptions,
  showChoiceDialog,
  showConfirmDialog,
  showPromptDialog,
} from './dialogs'
export { loadCode } from './loadCode'
export { getReadingTime } from './readingTime'
export { ToastStack } from './ToastStack'
export { subscribeToasts, type Toast, toast } from './toasts'
