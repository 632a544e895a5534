/*
 * Keeps the state of desktop updates and turns the shell's reports into dialogs. Reports arrive
 * through the subscription made in `start` and as answers to checks; both go through
 * `applyStatus`, which alone decides what a phase means for the state. The commands of the user
 * set flags and call the shell, and their failures are fed back as error statuses of the same
 * kind. Three preferences and times outlast the page in local storage; the rest, dismissed
 * versions included, does not.
 */
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { createObservableValue } from '@/lib/observableValue'
import {
  checkDesktopUpdates,
  type DesktopUpdateStatus,
  getDesktopAppInfo,
  isDesktopPortable,
  onDesktopUpdaterStatus,
  quitAndInstallDesktopUpdate,
} from '@/platform/desktopBridge'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { getDesktopUpdatePhase, isMissingUpdateAsset } from './desktopStatus'

/*
 * State of desktop updates. The shell finds, downloads and installs them, and reports its progress. Downloads continue
 * while the settings are closed, so the state lives as long as the page.
 */

export interface UpdaterState {
  /**
   * The last report, or null before the first one.
   */
  status: DesktopUpdateStatus | null
  runningVersion: string
  dialog: 'available' | 'downloaded' | 'installing' | 'error' | null
  /** The download is shown as a small button. */
  isMinimized: boolean
  /** A command of the user is running. */
  isBusy: boolean
  /** Set if the installer of the release doesn't exist. */
  missingAsset: DesktopUpdateStatus | null
  /**
   * Empty if no check is known.
   */
  lastCheck: string
  checksAutomatically: boolean
  installsOnQuit: boolean
}

export type DesktopUpdater = ReturnType<typeof createDesktopUpdater>

/**
 * Renaming a key loses what users have stored under it.
 */
const keys = {
  checksAutomatically: 'sorna-desktop-update-auto-check',
  installsOnQuit: 'sorna-desktop-update-install-on-quit',
  lastCheck: 'sorna-desktop-update-last-check',
} as const

/** Milliseconds after the start of the program. */
const firstCheckDelay = 5500

export function createDesktopUpdater() {
  const dismissedVersions = new Set<string>()
  // With nothing stored, automatic checks are on and installing on quit is off.
  const state = createObservableValue<UpdaterState>({
    status: null,
    runningVersion: '',
    dialog: null,
    isMinimized: false,
    isBusy: false,
    missingAsset: null,
    lastCheck: readLocalStorage(keys.lastCheck) ?? '',
    checksAutomatically: (readLocalStorage(keys.checksAutomatically) ?? 'true') === 'true',
    installsOnQuit: readLocalStorage(keys.installsOnQuit) === 'true',
  })
  // Lets a failed check open the error dialog. It holds until the next status other than
  // `checking`.
  let isRequestedByUser = false
  let hasAnnouncedInstall = false
  let isRequestingInstall = false
  let checkTimer: ReturnType<typeof setTimeout> | undefined

  // The status is stored before the phase is handled, because `requestInstallOnQuit` reads it from
  // the state.
  function applyStatus(status: DesktopUpdateStatus): void {
    const phase = getDesktopUpdatePhase(status)
    state.change({ status, ...getMissingAssetChange(status) })
    // These phases show that a check took place; progress of a download or an installation leaves
    // the time alone.
    if (['checking', 'up-to-date', 'update-available', 'error'].includes(phase)) {
      const lastCheck = status.checkedAt || new Date().toISOString()
      writeLocalStorage(keys.lastCheck, lastCheck)
      state.change({ lastCheck })
    }
    const version = status.version?.trim()
    if (phase === 'update-available' && version && !dismissedVersions.has(version)) {
      state.change({ isMinimized: false, dialog: 'available' })
    } else if (phase === 'downloading' && state.get().dialog !== 'error') state.change({ dialog: null })
    else if (phase === 'downloaded') {
      state.change({ isMinimized: false, dialog: 'downloaded' })
      requestInstallOnQuit()
    } else if (phase === 'installing') {
      // `preparing-install` and `installing` are the same phase, so the flag keeps the second
      // report from announcing again.
      if (!hasAnnouncedInstall) announce('sorna:before-desktop-update', { reason: 'desktop-update-install' })
      hasAnnouncedInstall = true
      state.change({ dialog: 'installing' })
    } else if (phase === 'error') {
      // Failures of a download or an installation are always shown, those of a check only if the
      // user has started it.
      const isErrorShown = status.errorStage === 'download' || status.errorStage === 'install' || isRequestedByUser
      if (isErrorShown) state.change({ dialog: 'error' })
    } else if (phase === 'up-to-date' && state.get().dialog === 'available') state.change({ dialog: null })
    // `checking` is only an interim report: the updater stays busy and remembers the user's
    // request until the outcome arrives.
    if (phase === 'checking') return
    isRequestedByUser = false
    state.change({ isBusy: false })
  }

  function getMissingAssetChange(status: DesktopUpdateStatus): Partial<UpdaterState> {
    if (getDesktopUpdatePhase(status) !== 'error') return { missingAsset: null }
    // Another error leaves an existing notice in place; a phase other than `error` removes it.
    return isMissingUpdateAsset(status) ? { missingAsset: status } : {}
  }

  /** The shell installs a downloaded update on quit if it receives another check. */
  function requestInstallOnQuit(): void {
    const { status, installsOnQuit } = state.get()
    const isDownloaded = getDesktopUpdatePhase(status) === 'downloaded'
    // Skipped if the shell has already confirmed it or a request is under way. Without this,
    // repeated `downloaded` reports would each send a check.
    if (!installsOnQuit || !isDownloaded || status?.installOnQuit || isRequestingInstall) return
    isRequestingInstall = true
    checkDesktopUpdates()
      .catch(() => {}) // the dialog still offers it
      .finally(() => {
        isRequestingInstall = false
      })
  }

  function scheduleCheck(): void {
    // Replaces a waiting check, so there is at most one. It runs once and doesn't repeat.
    clearTimeout(checkTimer)
    if (isDesktopPortable() || !state.get().checksAutomatically) return
    checkTimer = setTimeout(async () => {
      // A failed call is dropped silently, since the user hasn't asked for this check.
      const answer = await checkDesktopUpdates().catch(() => null)
      if (answer?.state) applyStatus(answer.state)
    }, firstCheckDelay)
  }

  return {
    get: state.get,
    subscribe: state.subscribe,
    /** Returns the function that stops it. */
    start() {
      void getDesktopAppInfo()
        .catch(() => null)
        .then((info) => info?.version && state.change({ runningVersion: info.version }))
      const stopListening = onDesktopUpdaterStatus(applyStatus)
      scheduleCheck()
      return () => {
        stopListening()
        clearTimeout(checkTimer)
      }
    },
    /** Also starts the download if a new version is known. */
    async checkNow() {
      isRequestedByUser = true
      state.change({ isBusy: true })
      // Stage `check` together with the flag set above makes the dialog appear.
      const fail = (message?: string) => applyStatus({ phase: 'error', status: 'error', message, errorStage: 'check' })
      try {
        const { ok, reason, state: status } = await checkDesktopUpdates()
        if (status) applyStatus(status)
        else if (!ok) fail(reason)
      } catch (error) {
        fail(messageOf(error))
      }
    },
    remindLater() {
      // Trimmed as in `applyStatus`, or the version wouldn't be recognised there.
      const version = state.get().status?.version?.trim()
      if (version) dismissedVersions.add(version)
      state.change({ dialog: null })
    },
    async installOnQuit() {
      isRequestedByUser = true
      state.change({ isBusy: true })
      try {
        const { ok, state: status } = await checkDesktopUpdates()
        if (status) applyStatus(status)
        // Has to follow `applyStatus`, which opens the dialog again for a downloaded update.
        if (ok || status) state.change({ dialog: null })
      } catch {
        // The dialog stays open for another attempt.
      }
      state.change({ isBusy: false })
    },
    async installNow() {
      // A new attempt may be announced again, even after an earlier one failed.
      hasAnnouncedInstall = false
      state.change({ isBusy: true })
      // Nothing is installed unless saving succeeds; the dialog stays as it was.
      if (!(await saveBeforeLeaving())) {
        state.change({ isBusy: false })
        return
      }
      try {
        await quitAndInstallDesktopUpdate()
      } catch (error) {
        const failure = { phase: 'error', status: 'error', errorStage: 'install', message: messageOf(error) } as const
        // The failure is spread last to override the old phase, while the version and the other
        // fields are kept for display.
        applyStatus({ ...state.get().status, ...failure })
      }
    },
    // Unlike `remindLater`, this doesn't dismiss the version: the next report of it opens the
    // dialog again.
    closeDialog: () => state.change({ dialog: null }),
    closeMissingAssetNotice: () => state.change({ missingAsset: null }),
    minimize: (isMinimized: boolean) => state.change({ isMinimized }),
    setChecksAutomatically(checksAutomatically: boolean) {
      writeLocalStorage(keys.checksAutomatically, String(checksAutomatically))
      state.change({ checksAutomatically })
      // Reads the state changed above: turning checks on plans one after the delay, turning them
      // off cancels a waiting one.
      scheduleCheck()
    },
    setInstallsOnQuit(installsOnQuit: boolean) {
      writeLocalStorage(keys.installsOnQuit, String(installsOnQuit))
      state.change({ installsOnQuit })
      // Takes effect at once for an update that is already downloaded.
      requestInstallOnQuit()
    },
  }
}

/**
 * The one instance shared by the page. It reads the stored preferences on import but neither
 * listens nor checks by itself until `start` is called.
 */
export const desktopUpdater = createDesktopUpdater()
