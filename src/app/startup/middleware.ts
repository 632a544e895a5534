import { installAcceptLanguageHeader } from '@/api/acceptLanguage'
import { installAttachmentAccessBridge } from '@/api/attachmentFetchLayer'
import { installMobileStartupBootstrap, installMobileWebStartupBootstrap } from '@/api/mobileBootstrap'
import { installAndroidNativeHttp } from '@/api/nativeHttpLayer'
import { installTwoFactorChallengeObserver } from '@/auth/twoFactorChallenge'
import { installUgreenCredentialedFetch } from '@/auth/ugreenAccess'
import { installSaveChain } from '@/offline'
import { installTaskUpdateSafety } from '@/tasks/saveGuard'
import { installSaveSignoffRecorder } from '../performance/install'

/*
 * Middleware around the page's `fetch` and around members of `api`, from the inside out: the last one sees a call
 * first. The names in the comments are window flags that shells and other copies of this code check.
 */

const fetchLayers: readonly (() => void)[] = [
  installUgreenCredentialedFetch, // __sornaUgreenCredentialedFetchInstalled
  installAndroidNativeHttp, // __sornaAndroidNativeHttpBridgeInstalled
  installAcceptLanguageHeader, // __SORNA_INTERFACE_LANGUAGE__
  installMobileStartupBootstrap, // __sornaMobileStartupBridgeInstalled
  installMobileWebStartupBootstrap, // __sornaMobileWebStartupBridgeInstalled
  installAttachmentAccessBridge, // __SORNA_NOTE_ATTACHMENT_ACCESS_BRIDGE_V1__
  installTwoFactorChallengeObserver, // __SORNA_TWO_FACTOR_CHALLENGE_OBSERVER__
]

/** Around members of `api`. For tasks and habits, `startApi` has already added the offline layer. */
const memberLayers: readonly (() => void)[] = [
  /**
   * `updateNote`, from the inside out: __SORNA_NOTE_SYNC_SAFETY_V1__, __SORNA_NOTE_UPDATE_RESPONSE_GUARD_V1__,
   * __SORNA_NOTE_UPDATE_SERIAL_QUEUE_V1__, __sornaKnowledgeTreeTitleSyncBridgeInstalled. The last one also reads titles
   * from the responses of `getNote`, `getNotes`, `search` and `createNote`.
   */
  installSaveChain,
  installTaskUpdateSafety, // `createTask`, `updateTask`: __SORNA_TASK_UPDATE_SAFETY_BRIDGE_V1__
]

/** The last one records saves for performance tests, if enabled: __SORNA_ISSUE_210_SIGNOFF__. */
export const middlewareInstallers: readonly (() => void)[] = [
  ...fetchLayers,
  ...memberLayers,
  installSaveSignoffRecorder,
]
