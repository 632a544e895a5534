export { DialogHost, DialogView } from './DialogHost'
export {
  type ChoiceOptions,
  type DialogChoice,
  type DialogOptions,
  type PromptOptions,
  showChoiceDialog,
  showConfirmDialog,
  showPromptDialog,
} from './dialogs'
export { loadCode } from './loadCode'
export { ToastStack } from './ToastStack'
export { subscribeToasts, type Toast, type ToastAction, type ToastType, toast } from './toasts'
