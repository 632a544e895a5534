import { keepSignsInFields } from '@/editor/paste/fieldPaste'
import { readChoice, writeChoice } from '@/lib/choices'
import { getDesktopBridge } from '@/platform/desktopBridge'
import { followWriting } from '@/ui/returnFocus'
import { keepUndoInPlace } from '@/ui/undoInPlace'
import { keepOpenedFiles } from '../layout/openedFiles'
import { installEditorPerfRunner } from '../performance/install'
import { layers } from './layers'

/** What reaches across the whole client, in this order, each once and before the first render. */
export const installers: readonly (() => void)[] = [
  removeNamedServers,
  ...layers,
  () => installEditorPerfRunner(),
  chooseDefaultTheme,
  markDesktopPlatform,
  keepOpenedFiles,
  followWriting,
  keepUndoInPlace,
  keepSignsInFields,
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
