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
  status: DesktopUpdateStatus | null
  runningVersion: string
  dialog: 'available' | 'downloaded' | 'installing' | 'error' | null
  /** The download is shown as a small button. */
  isMinimized: boolean
  /** A command of the user is running. */
  isBusy: boolean
  /** Set if the installer of the release doesn't exist. */
  missingAsset: DesktopUpdateStatus | null
  lastCheck: string
  checksByItself: boolean
  installsOnQuit: boolean
}

export type DesktopUpdater = ReturnType<typeof createDesktopUpdater>

const keys = {
  checksByItself: 'sorna-desktop-update-auto-check',
  installsOnQuit: 'sorna-desktop-update-install-on-quit',
  lastCheck: 'sorna-desktop-update-last-check',
} as const

/** Milliseconds after the start of the program. */
const firstCheckDelay = 5500

export function createDesktopUpdater() {
  const dismissed = new Set<string>()
  const state = createObservableValue<UpdaterState>({
    status: null,
    runningVersion: '',
    dialog: null,
    isMinimized: false,
    isBusy: false,
    missingAsset: null,
    lastCheck: readLocalStorage(keys.lastCheck) ?? '',
    checksByItself: (readLocalStorage(keys.checksByItself) ?? 'true') === 'true',
    installsOnQuit: readLocalStorage(keys.installsOnQuit) === 'true',
  })
  let isAskedFor = false
  let hasFlushed = false
  let isArrangingQuit = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function apply(status: DesktopUpdateStatus): void {
    const phase = getDesktopUpdatePhase(status)
    state.change({ status, ...noticeOf(status) })
    if (['checking', 'up-to-date', 'update-available', 'error'].includes(phase)) {
      const lastCheck = status.checkedAt || new Date().toISOString()
      writeLocalStorage(keys.lastCheck, lastCheck)
      state.change({ lastCheck })
    }
    const version = status.version?.trim()
    if (phase === 'update-available' && version && !dismissed.has(version)) {
      state.change({ isMinimized: false, dialog: 'available' })
    } else if (phase === 'downloading' && state.get().dialog !== 'error') state.change({ dialog: null })
    else if (phase === 'downloaded') {
      state.change({ isMinimized: false, dialog: 'downloaded' })
      arrangeInstallOnQuit()
    } else if (phase === 'installing') {
      if (!hasFlushed) announce('sorna:before-desktop-update', { reason: 'desktop-update-install' })
      hasFlushed = true
      state.change({ dialog: 'installing' })
    } else if (phase === 'error') {
      const isTold = status.errorStage === 'download' || status.errorStage === 'install' || isAskedFor
      if (isTold) state.change({ dialog: 'error' })
    } else if (phase === 'up-to-date' && state.get().dialog === 'available') state.change({ dialog: null })
    if (phase === 'checking') return
    isAskedFor = false
    state.change({ isBusy: false })
  }

  function noticeOf(status: DesktopUpdateStatus): Partial<UpdaterState> {
    if (getDesktopUpdatePhase(status) !== 'error') return { missingAsset: null }
    return isMissingUpdateAsset(status) ? { missingAsset: status } : {}
  }

  /** The shell installs a downloaded update on quit if it receives another check. */
  function arrangeInstallOnQuit(): void {
    const { status, installsOnQuit } = state.get()
    const isDownloaded = getDesktopUpdatePhase(status) === 'downloaded'
    if (!installsOnQuit || !isDownloaded || status?.installOnQuit || isArrangingQuit) return
    isArrangingQuit = true
    checkDesktopUpdates()
      .catch(() => {}) // the dialog still offers it
      .finally(() => {
        isArrangingQuit = false
      })
  }

  function planCheck(): void {
    clearTimeout(timer)
    if (isDesktopPortable() || !state.get().checksByItself) return
    timer = setTimeout(async () => {
      const answer = await checkDesktopUpdates().catch(() => null)
      if (answer?.state) apply(answer.state)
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
      const stopListening = onDesktopUpdaterStatus(apply)
      planCheck()
      return () => {
        stopListening()
        clearTimeout(timer)
      }
    },
    /** Also starts the download if a new version is known. */
    async checkNow() {
      isAskedFor = true
      state.change({ isBusy: true })
      const fail = (message?: string) => apply({ phase: 'error', status: 'error', message, errorStage: 'check' })
      try {
        const { ok, reason, state: status } = await checkDesktopUpdates()
        if (status) apply(status)
        else if (!ok) fail(reason)
      } catch (error) {
        fail(messageOf(error))
      }
    },
    remindLater() {
      const version = state.get().status?.version?.trim()
      if (version) dismissed.add(version)
      state.change({ dialog: null })
    },
    async installOnQuit() {
      isAskedFor = true
      state.change({ isBusy: true })
      try {
        const { ok, state: status } = await checkDesktopUpdates()
        if (status) apply(status)
        if (ok || status) state.change({ dialog: null })
      } catch {
        // The dialog stays open for another attempt.
      }
      state.change({ isBusy: false })
    },
    async installNow() {
      hasFlushed = false
      state.change({ isBusy: true })
      if (!(await saveBeforeLeaving())) {
        state.change({ isBusy: false })
        return
      }
      try {
        await quitAndInstallDesktopUpdate()
      } catch (error) {
        const failure = { phase: 'error', status: 'error', errorStage: 'install', message: messageOf(error) } as const
        apply({ ...state.get().status, ...failure })
      }
    },
    closeDialog: () => state.change({ dialog: null }),
    closeNotice: () => state.change({ missingAsset: null }),
    minimize: (isMinimized: boolean) => state.change({ isMinimized }),
    setChecksByItself(checksByItself: boolean) {
      writeLocalStorage(keys.checksByItself, String(checksByItself))
      state.change({ checksByItself })
      planCheck()
    },
    setInstallsOnQuit(installsOnQuit: boolean) {
      writeLocalStorage(keys.installsOnQuit, String(installsOnQuit))
      state.change({ installsOnQuit })
      arrangeInstallOnQuit()
    },
  }
}

export const desktopUpdater = createDesktopUpdater()
