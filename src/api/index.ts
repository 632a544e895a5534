export { resolveAttachmentUrl } from './attachmentAccess'
export { api } from './client'
export { broadcastLogout } from './logout'
export {
  clearServerUrl,
  getBaseUrl,
  getServerUrl,
  isAndroidInvalidServerUrl,
  isNativeMobileShell,
  SERVER_URL_CHANGED_EVENT,
  setServerUrl,
} from './serverAddress'
export { broadcastAuthChanged, getCurrentWorkspace, setCurrentWorkspace } from './session'
export { withSudo } from './sudo'
