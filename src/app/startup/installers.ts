/*
 * Lists the set-up steps of the page and defines the small ones that concern stored entries and
 * the desktop shell. The steps take no arguments and their results aren't awaited, so work that
 * one of them starts asynchronously may end after later steps have run.
 */
import { applyStoredCodeBlockTheme } from '@/editor/nodes/code/codeThemes'
import { installFieldPasteHandler } from '@/editor/paste/fieldPaste'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { confineUndoToFocusedField } from '@/ui/confineUndo'
import { ignoreSecondClicks } from '@/ui/ignoreSecondClicks'
import { ignoreWheelOnNumbers } from '@/ui/ignoreWheelOnNumbers'
import { trackLastTextField } from '@/ui/returnFocus'
import { tolerateTranslation } from '@/ui/tolerateTranslation'
import { bufferOpenedFiles } from '../layout/openedFiles'
import { installEditorPerfRunner } from '../performance/install'
import { middlewareInstallers } from './middleware'

/** Run once, in this order, before the first render. */
export const installers: readonly (() => void)[] = [
  removeOldServerProfiles,
  ...middlewareInstallers,
  () => installEditorPerfRunner(),
  chooseDefaultTheme,
  markDesktopPlatform,
  bufferOpenedFiles,
  ignoreSecondClicks,
  trackLastTextField,
  ignoreWheelOnNumbers,
  tolerateTranslation,
  confineUndoToFocusedField,
  installFieldPasteHandler,
  applyStoredCodeBlockTheme,
]

/** Only loads the clean-up code on devices that still have old server profiles. */
function removeOldServerProfiles(): void {
  // Spreading copies the stored entries of both storages into one object; only their names matter
  // here.
  const names = Object.keys({ ...localStorage, ...sessionStorage })
  // For example, `sorna-server-profile` matches and `sorna-token` doesn't.
  if (!names.some((name) => /^sorna-.*(profile|cloud-login)/.test(name))) return
  import('@/auth/removedServerProfileCleanup').then((module) => module.removedServerProfileCleanup(), console.error)
}

/**
 * Stores the default only if there is no value yet, so a theme chosen earlier is kept.
 */
function chooseDefaultTheme(): void {
  if (!readLocalStorage('sorna-note-theme')) writeLocalStorage('sorna-note-theme', 'light')
}

function markDesktopPlatform(): void {
  const bridge = getDesktopBridge()
  if (bridge?.isDesktop && typeof bridge.platform === 'string') {
    // Appears as the attribute `data-desktop-platform` on the root element, where style sheets can
    // select it.
    document.documentElement.dataset.desktopPlatform = bridge.platform
  }
}
