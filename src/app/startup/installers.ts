import { installAttachmentAccessBridge } from '@/api/attachmentFetchLayer'
import { installInterfaceLanguage } from '@/api/interfaceLanguage'
import { installMobileStartupBootstrap, installMobileWebStartupBootstrap } from '@/api/mobileBootstrap'
import { installAndroidNativeHttp } from '@/api/nativeHttpLayer'
import { installTwoFactorChallengeObserver } from '@/auth/twoFactorChallenge'
import { installUgreenCredentialedFetch } from '@/auth/ugreenAccess'
import { readChoice, writeChoice } from '@/lib/choices'
import { installSaveChain } from '@/offline'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { installTaskUpdateSafety } from '@/tasks/saveGuard'
import { followWriting } from '@/ui/returnFocus'
import { keepOpenedFiles } from '../layout/openedFiles'
import { installEditorPerfRunner, installSaveSignoffRecorder } from '../performance/install'

/** The layers around the page's `fetch`, innermost first: the last one sees a request first. */
const fetchLayers: readonly (() => void)[] = [
  installUgreenCredentialedFetch,
  installAndroidNativeHttp,
  installInterfaceLanguage,
  installMobileStartupBootstrap,
  installMobileWebStartupBootstrap,
  installAttachmentAccessBridge,
  installTwoFactorChallengeObserver,
]

/** What reaches across the whole client, in this order, each once and before the first render. */
export const installers: readonly (() => void)[] = [
  removeNamedServers,
  ...fetchLayers,
  installSaveChain,
  installTaskUpdateSafety,
  () => installEditorPerfRunner(),
  installSaveSignoffRecorder,
  chooseDefaultTheme,
  markDesktopPlatform,
  keepOpenedFiles,
  followWriting,
]

/** Few devices still have anything of them. */
function removeNamedServers(): void {
  const names = Object.keys({ ...localStorage, ...sessionStorage })
  if (!names.some((name) => /^sorna-.*(profile|cloud-login)/.test(name))) return
  import('@/auth/removedServerProfileCleanup').then((module) => module.removedServerProfileCleanup(), console.error)
}

function chooseDefaultTheme(): void {
  if (!readChoice('sorna-note-theme')) writeChoice('sorna-note-theme', 'light')
}

function markDesktopPlatform(): void {
  const bridge = getDesktopBridge()
  if (bridge?.isDesktop && typeof bridge.platform === 'string') {
    document.documentElement.dataset.desktopPlatform = bridge.platform
  }
}
