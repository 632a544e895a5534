import { readChoice, writeChoice } from '@/lib/choices'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { createListeners } from '@/lib/listeners'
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
 * The desktop shell finds, downloads and installs updates of its program, and tells how far it is. Here stands what
 * becomes of it on the page, and what the user may choose. It lives as long as the page: a download goes on while the
 * settings are closed.
 */

export interface UpdaterState {
  status: DesktopUpdateStatus | null
  runningVersion: string
  dialog: 'available' | 'downloaded' | 'installing' | 'error' | null
  /** The download's progress shows as one small button. */
  isMinimised: boolean
  /** The user's last press is being carried out. */
  isBusy: boolean
  /** The release names an installer that isn't there. */
  missingAsset: DesktopUpdateStatus | null
  lastCheck: string
  checksByItself: boolean
  installsOnQuit: boolean
}

const keys = {
  checksByItself: 'sorna-desktop-update-auto-check',
  installsOnQuit: 'sorna-desktop-update-install-on-quit',
  lastCheck: 'sorna-desktop-update-last-check',
} as const

/** The start of the program is not the time for it. */
const firstCheckAfter = 5500

export type DesktopUpdater = ReturnType<typeof createDesktopUpdater>

export function createDesktopUpdater() {
  const listeners = createListeners()
  const dismissed = new Set<string>()
  let state: UpdaterState = {
    status: null,
    runningVersion: '',
    dialog: null,
    isMinimised: false,
    isBusy: false,
    missingAsset: null,
    lastCheck: readChoice(keys.lastCheck) ?? '',
    checksByItself: (readChoice(keys.checksByItself) ?? 'true') === 'true',
    installsOnQuit: readChoice(keys.installsOnQuit) === 'true',
  }
  let isAskedFor = false
  let hasFlushed = false
  let isArrangingQuit = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function show(next: Partial<UpdaterState>): void {
    state = { ...state, ...next }
    listeners.tell()
  }

  function apply(status: DesktopUpdateStatus): void {
    const phase = getDesktopUpdatePhase(status)
    show({ status, ...noticeOf(status) })
    if (['checking', 'up-to-date', 'update-available', 'error'].includes(phase)) {
      const lastCheck = status.checkedAt || new Date().toISOString()
      writeChoice(keys.lastCheck, lastCheck)
      show({ lastCheck })
    }
    const version = status.version?.trim()
    if (phase === 'update-available' && version && !dismissed.has(version)) {
      show({ isMinimised: false, dialog: 'available' })
    } else if (phase === 'downloading' && state.dialog !== 'error') show({ dialog: null })
    else if (phase === 'downloaded') {
      show({ isMinimised: false, dialog: 'downloaded' })
      arrangeInstallOnQuit()
    } else if (phase === 'installing') {
      if (!hasFlushed) announce('sorna:before-desktop-update', { reason: 'desktop-update-install' })
      hasFlushed = true
      show({ dialog: 'installing' })
    } else if (phase === 'error') {
      const isTold = status.errorStage === 'download' || status.errorStage === 'install' || isAskedFor
      if (isTold) show({ dialog: 'error' })
    } else if (phase === 'up-to-date' && state.dialog === 'available') show({ dialog: null })
    if (phase === 'checking') return
    isAskedFor = false
    show({ isBusy: false })
  }

  function noticeOf(status: DesktopUpdateStatus): Partial<UpdaterState> {
    if (getDesktopUpdatePhase(status) !== 'error') return { missingAsset: null }
    return isMissingUpdateAsset(status) ? { missingAsset: status } : {}
  }

  /** The shell learns of the wish by being asked once more. */
  function arrangeInstallOnQuit(): void {
    const isDownloaded = getDesktopUpdatePhase(state.status) === 'downloaded'
    if (!state.installsOnQuit || !isDownloaded || state.status?.installOnQuit || isArrangingQuit) return
    isArrangingQuit = true
    checkDesktopUpdates()
      .catch(() => {}) // the dialog still offers it
      .finally(() => {
        isArrangingQuit = false
      })
  }

  function planCheck(): void {
    clearTimeout(timer)
    if (isDesktopPortable() || !state.checksByItself) return
    timer = setTimeout(async () => {
      const answer = await checkDesktopUpdates().catch(() => null)
      if (answer?.state) apply(answer.state)
    }, firstCheckAfter)
  }

  return {
    get: () => state,
    subscribe(listener: () => void) {
      return listeners.add(listener)
    },
    /** Gives the way to stop. */
    start() {
      void getDesktopAppInfo()
        .catch(() => null)
        .then((info) => info?.version && show({ runningVersion: info.version }))
      const stopListening = onDesktopUpdaterStatus(apply)
      planCheck()
      return () => {
        stopListening()
        clearTimeout(timer)
      }
    },
    /** Also "go on": with a new version known, the shell downloads it. */
    async checkNow() {
      isAskedFor = true
      show({ isBusy: true })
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
      const version = state.status?.version?.trim()
      if (version) dismissed.add(version)
      show({ dialog: null })
    },
    async installOnQuit() {
      isAskedFor = true
      show({ isBusy: true })
      try {
        const { ok, state: status } = await checkDesktopUpdates()
        if (status) apply(status)
        if (ok || status) show({ dialog: null })
      } catch {
        // The dialog stays, and can be answered again.
      }
      show({ isBusy: false })
    },
    async installNow() {
      hasFlushed = false
      show({ isBusy: true })
      if (!(await saveBeforeLeaving())) {
        show({ isBusy: false })
        return
      }
      try {
        await quitAndInstallDesktopUpdate()
      } catch (error) {
        const failure = { phase: 'error', status: 'error', errorStage: 'install', message: messageOf(error) } as const
        apply({ ...state.status, ...failure })
      }
    },
    closeDialog: () => show({ dialog: null }),
    closeNotice: () => show({ missingAsset: null }),
    minimise: (isMinimised: boolean) => show({ isMinimised }),
    setChecksByItself(checksByItself: boolean) {
      writeChoice(keys.checksByItself, String(checksByItself))
      show({ checksByItself })
      planCheck()
    },
    setInstallsOnQuit(installsOnQuit: boolean) {
      writeChoice(keys.installsOnQuit, String(installsOnQuit))
      show({ installsOnQuit })
      arrangeInstallOnQuit()
    },
  }
}

export const desktopUpdater = createDesktopUpdater()
