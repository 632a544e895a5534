export { resolveAttachmentUrl } from './attachmentAccess'
export { api } from './client'
export { diagnoseConnection, testServerConnection } from './connectionTest'
export { broadcastLogout } from './logout'
export { shouldTryNativeHttpFallback } from './nativeHttp'
export { fetchRegisterConfig, registerAccount } from './registration'
export {
  clearServerUrl,
  getBaseUrl,
  getServerUrl,
  initializeServerUrlFromRuntime,
  isAndroidInvalidServerUrl,
  isNativeMobileShell,
  SERVER_URL_CHANGED_EVENT,
  setServerUrl,
} from './serverAddress'
export { broadcastAuthChanged, clearCurrentWorkspace, getCurrentWorkspace, setCurrentWorkspace } from './session'
export { withSudo } from './sudo'
