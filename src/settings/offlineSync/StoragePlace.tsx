import { useEffect, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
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
import { offlineSyncTexts } from './texts'

/** Where the copy lies. Only the desktop shell can show that folder, or choose another. */
export function StoragePlace() {
  const { text } = useInlineTexts(offlineSyncTexts)
  const isDesktop = canDesktop('getOfflineStorageInfo')
  const [path, setPath] = useState<string | null>(null)
  const [busy, setBusy] = useState<'open' | 'move' | null>(null)
  useEffect(() => {
    if (!isDesktop) return
    getDesktopOfflineStorageInfo().then(
      (info) => info?.ok && info.path && setPath(info.path),
      () => {}, // an older shell: the place stays unknown
    )
  }, [isDesktop])

  const work = async (action: 'open' | 'move') => {
    setBusy(action)
    try {
      const answer = await (action === 'open' ? openDesktopOfflineStorageDir() : chooseDesktopOfflineStorageDir())
      if (action === 'move' && answer.ok && answer.path) setPath(answer.path)
    } catch {
      toast.error(text('failed'))
    } finally {
      setBusy(null)
    }
  }

  const actions = [
    ...(canDesktop('openOfflineStorageDir') ? (['open'] as const) : []),
    ...(canDesktop('chooseOfflineStorageDir') ? (['move'] as const) : []),
  ]
  const place = isDesktop
    ? (path ?? text('placeLoading'))
    : text(isNativeApp() || isDesktopApp() ? 'placeApp' : 'placeBrowser')
  return (
    <SettingsRow
      label={text('place')}
      hint={
        <>
          <span title={path ?? undefined} className="block break-all text-secondary">
            {place}
          </span>
          {text('placeNote')}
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
              onClick={() => work(action)}
            >
              {text(action)}
            </Button>
          ))}
        </span>
      )}
    </SettingsRow>
  )
}
