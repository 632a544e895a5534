/*
 * Shows where the offline copy is stored, with buttons to open or move that folder where the
 * desktop shell offers them. The path is requested only if the shell has the info feature, and no
 * button appears until a path has arrived. Both buttons share one action state, so a second action
 * cannot be started while one runs.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  chooseDesktopOfflineStorageDir,
  getDesktopOfflineStorageInfo,
  hasDesktopFeatures,
  isDesktopApp,
  openDesktopOfflineStorageDir,
} from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { SettingsRow } from '../SettingsRow'
import './texts'

/** The folder of the offline copy. Only the desktop shell can show or change it. */
export function StorageLocation() {
  const { t } = useTranslation()
  const isDesktop = hasDesktopFeatures('getOfflineStorageInfo')
  const [path, setPath] = useState<string | null>(null)
  const [runningAction, setRunningAction] = useState<'open' | 'move' | null>(null)
  useEffect(() => {
    // Elsewhere the path stays null, which also hides the buttons.
    if (!isDesktop) return
    getDesktopOfflineStorageInfo().then(
      (info) => info?.ok && info.path && setPath(info.path),
      () => {}, // not supported by older shells
    )
  }, [isDesktop])

  const runAction = async (action: 'open' | 'move') => {
    setRunningAction(action)
    try {
      const answer = await (action === 'open' ? openDesktopOfflineStorageDir() : chooseDesktopOfflineStorageDir())
      // Only moving can change the path. An answer without `ok` or without a path leaves the shown
      // one as it was.
      if (action === 'move' && answer.ok && answer.path) setPath(answer.path)
    } catch (error) {
      console.error('[settings] place of offline data:', error)
      toast.error(t('offlineSync.failed'))
    }
    // Reached after a failure as well, as the catch does not rethrow; otherwise both buttons would
    // stay disabled.
    setRunningAction(null)
  }

  const actions = [
    ...(hasDesktopFeatures('openOfflineStorageDir') ? (['open'] as const) : []),
    ...(hasDesktopFeatures('chooseOfflineStorageDir') ? (['move'] as const) : []),
  ]
  // A desktop app without the info feature gets the same general text as a native app.
  const locationText = isDesktop
    ? (path ?? t('offlineSync.placeLoading'))
    : t(isNativeApp() || isDesktopApp() ? 'offlineSync.placeApp' : 'offlineSync.placeBrowser')
  return (
    <SettingsRow
      label={t('offlineSync.place')}
      hint={
        <>
          <span title={path ?? undefined} className="block break-all text-secondary">
            {locationText}
          </span>
          {t('offlineSync.placeNote')}
        </>
      }
    >
      {path && actions.length > 0 && (
        <span className="flex shrink-0 gap-2">
          {actions.map((action) => (
            <Button
              key={action}
              size="sm"
              variant="outline"
              busy={runningAction === action}
              disabled={runningAction !== null}
              onClick={() => void runAction(action)}
            >
              {t(`offlineSync.${action}`)}
            </Button>
          ))}
        </span>
      )}
    </SettingsRow>
  )
}
