/*
 * Draws the same settings row as StorageLocation, but asks canDesktop which shell functions exist.
 * The effect loads the path, `work` opens or moves the folder, and `busy` blocks both buttons
 * while one action runs. The two components share no state or helper of their own, so a change to
 * one does not reach the other.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import {
  canDesktop,
  chooseDesktopOfflineStorageDir,
  getDesktopOfflineStorageInfo,
  isDesktopApp,
  openDesktopOfflineStorageDir,
} from '@/platform/desktopBridge'
import { isNativeApp } from '@/platform/nativeApp'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { SettingsRow } from '../SettingsRow'
import './texts'

/** The folder of the offline copy. Only the desktop shell can show or change it. */
export function StoragePlace() {
  const { t } = useTranslation()
  const isDesktop = canDesktop('getOfflineStorageInfo')
  const [path, setPath] = useState<string | null>(null)
  // Names the running action instead of being a mere flag, so only its own button shows as busy
  // while both are disabled.
  const [busy, setBusy] = useState<'open' | 'move' | null>(null)
  useEffect(() => {
    if (!isDesktop) return
    getDesktopOfflineStorageInfo().then(
      (info) => info?.ok && info.path && setPath(info.path),
      () => {}, // not supported by older shells
    )
  }, [isDesktop])

  const work = async (action: 'open' | 'move') => {
    setBusy(action)
    try {
      const answer = await (action === 'open' ? openDesktopOfflineStorageDir() : chooseDesktopOfflineStorageDir())
      // A move that answers without `ok` or without a path keeps the old path on screen.
      if (action === 'move' && answer.ok && answer.path) setPath(answer.path)
    } catch (error) {
      console.error('[settings] place of offline data:', error)
      toast.error(t('offlineSync.failed'))
    }
    setBusy(null)
  }

  // Each button depends on its own feature, so a shell may offer one, both or none; with none the
  // row shows text only.
  const actions = [
    ...(canDesktop('openOfflineStorageDir') ? (['open'] as const) : []),
    ...(canDesktop('chooseOfflineStorageDir') ? (['move'] as const) : []),
  ]
  // The loading text belongs to shells that can report a path; apps and browsers get a fixed text
  // instead.
  const place = isDesktop
    ? (path ?? t('offlineSync.placeLoading'))
    : t(isNativeApp() || isDesktopApp() ? 'offlineSync.placeApp' : 'offlineSync.placeBrowser')
  return (
    <SettingsRow
      label={t('offlineSync.place')}
      hint={
        <>
          <span title={path ?? undefined} className="block break-all text-secondary">
            {place}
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
              busy={busy === action}
              disabled={busy !== null}
              onClick={() => void work(action)}
            >
              {t(`offlineSync.${action}`)}
            </Button>
          ))}
        </span>
      )}
    </SettingsRow>
  )
}
