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
 * What stands around the page's `fetch` and around the members of `api`, from the inside out: the last layer sees a call
 * first. By its flag, shells and other copies of this code know that a layer is there.
 */

/** Around `fetch`. */
const fetchLayers: readonly (() => void)[] = [
  installUgreenCredentialedFetch, // __sornaUgreenCredentialedFetchInstalled
  installAndroidNativeHttp, // __sornaAndroidNativeHttpBridgeInstalled
  installAcceptLanguageHeader, // __SORNA_INTERFACE_LANGUAGE__
  installMobileStartupBootstrap, // __sornaMobileStartupBridgeInstalled
  installMobileWebStartupBootstrap, // __sornaMobileWebStartupBridgeInstalled
  installAttachmentAccessBridge, // __SORNA_NOTE_ATTACHMENT_ACCESS_BRIDGE_V1__
  installTwoFactorChallengeObserver, // __SORNA_TWO_FACTOR_CHALLENGE_OBSERVER__
]

/**
 * Around members of `api`. Nearest to each stands its own line in `src/api/client.ts`, which may have an addition around it.
 * `startApi` has put next to that, for tasks and habits, what also works without the server (`src/tasks/offline/install.ts`).
 */
const memberLayers: readonly (() => void)[] = [
  /**
   * `updateNote`, from the inside out: __SORNA_NOTE_SYNC_SAFETY_V1__, __SORNA_NOTE_UPDATE_RESPONSE_GUARD_V1__,
   * __SORNA_NOTE_UPDATE_SERIAL_QUEUE_V1__, __sornaKnowledgeTreeTitleSyncBridgeInstalled. The last one also reads the titles
   * that `getNote`, `getNotes`, `search` and `createNote` answer.
   */
  installSaveChain,
  installTaskUpdateSafety, // `createTask`, `updateTask`: __SORNA_TASK_UPDATE_SAFETY_BRIDGE_V1__
]

/** The last one watches saves leave, by `fetch`, and only where somebody measures them: __SORNA_ISSUE_210_SIGNOFF__. */
export const middlewareInstallers: readonly (() => void)[] = [
  ...fetchLayers,
  ...memberLayers,
  installSaveSignoffRecorder,
]
