/*
 * Shows where the desktop application keeps its data and offers to open the folder, move it or
 * sign in again locally. On mounting, three independent questions go to the desktop shell, and the
 * card appears once one of the first two has been answered. The buttons depend on the functions
 * the shell has and on whether there is a local database. Moving and signing in both save open
 * work first and share one running state and one message line.
 */
import { FolderCog } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { storeAuthToken } from '@/api/session'
import { hasText } from '@/i18n'
import {
  chooseDesktopDataDir,
  type DesktopAppInfo,
  type DesktopDataDirInfo,
  getDesktopAppInfo,
  getDesktopDataDirInfo,
  getDesktopDiagnostics,
  hasDesktopFeatures,
  isDesktopApp,
  migrateDesktopDataDir,
  openDesktopDataDir,
  resetDesktopLocalAuth,
} from '@/platform/desktopBridge'
import { showConfirmDialog } from '@/shell/feedback'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Button } from '@/ui/Button'
import { Block } from './parts'
import './texts'

/** Shows and changes the data folder of the desktop application. Hidden in browsers. */
export function DesktopDataDirCard() {
  const { t } = useTranslation()
  const [app, setApp] = useState<DesktopAppInfo | null>(null)
  const [dataDir, setDataDir] = useState<DesktopDataDirInfo | null>(null)
  // Names the action in progress, so that only its own button shows as busy.
  const [running, setRunning] = useState<'move' | 'signIn' | null>(null)
  const [message, setMessage] = useState('')

  useEffect(() => {
    if (!isDesktopApp()) return
    const ignore = () => {} // Older shells lack some functions.
    // The two answers may come in either order. Here the existing fields win and in the next line
    // the new ones do, so the diagnostics take precedence both ways.
    getDesktopAppInfo().then((info) => setApp((before) => (info ? { ...info, ...before } : before)), ignore)
    getDesktopDiagnostics().then((info) => info && setApp((before) => ({ ...before, ...info })), ignore)
    // An answer that isn't ok is dropped. The card then shows the path and mode from the
    // application info instead.
    getDesktopDataDirInfo().then((info) => info?.ok && setDataDir(info), ignore)
  }, [])

  // The folder info alone doesn't bring up the card, because the text below falls back on fields
  // of app.
  if (!app) return null

  // A code without a translation is shown as it is, so an unfamiliar error still tells the user
  // something. A missing code becomes 'unknown'.
  const describeError = (code = 'unknown') => {
    const key = `dataFolder.${code}`
    return hasText(key) ? t(key) : code
  }

  // The mode of the folder info wins over that of the application. Any mode but 'lite', also a
  // missing one, counts as having a local database.
  const hasLocalDatabase = (dataDir?.mode ?? app.mode) !== 'lite'

  const open = async () => {
    if (!(await openDesktopDataDir()).ok) setMessage(t('dataFolder.openFailed'))
  }

  const move = async () => {
    const choice = await chooseDesktopDataDir()
    // Cancelling leaves no message. Only a failed choice, or one without a path, is reported.
    if (choice.canceled) return
    if (!choice.ok || !choice.path) {
      setMessage(t('dataFolder.chooseFailed', { reason: describeError(choice.error) }))
      return
    }
    const isAgreed = await showConfirmDialog({
      title: t('dataFolder.confirmTitle'),
      description: `${t('dataFolder.confirmBefore')}\n${choice.path}\n\n${t('dataFolder.confirmAfter')}`,
      confirmText: t('dataFolder.confirm'),
      danger: true,
    })
    // Saving comes after the user has agreed and before anything is moved. If it doesn't succeed,
    // the folder stays where it is.
    if (!isAgreed || !(await saveBeforeLeaving())) return
    setRunning('move')
    setMessage(t('dataFolder.moving'))
    const { ok, error, restartError } = await migrateDesktopDataDir(choice.path)
    setRunning(null)
    // Put together in every case, but shown only if the move failed. A failed restart adds its own
    // sentence.
    const failure =
      t('dataFolder.moveFailed') +
      describeError(error) +
      (restartError ? t('dataFolder.restartFailed', { restartError }) : '')
    setMessage(ok ? t('dataFolder.moved') : failure)
  }

  const signIn = async () => {
    if (!(await saveBeforeLeaving())) return
    setRunning('signIn')
    setMessage('')
    const { ok, token, error, reason } = await resetDesktopLocalAuth()
    setRunning(null)
    // Success without a token is treated as a failure, since there would be nothing to sign in
    // with.
    if (!ok || !token) {
      setMessage(t('dataFolder.signInFailed', { reason: error ?? reason ?? 'unknown' }))
      return
    }
    // Has to happen before the reload, so that the token is in place when the page starts again.
    storeAuthToken(token)
    setMessage(t('dataFolder.signedIn'))
    // The delay of 0.4 seconds leaves the message on the screen for a moment.
    setTimeout(() => location.reload(), 400)
  }
  return (
    <Block
      icon={<FolderCog />}
      title={t('dataFolder.title')}
      text={<span className="font-mono text-xs wrap-anywhere">{dataDir?.currentPath ?? app.userData}</span>}
    >
      <p className="text-sm text-tertiary">
        {hasLocalDatabase ? t('dataFolder.files', { folder: app.logDir ?? '' }) : t('dataFolder.lite')}
        {dataDir?.isCustom && t('dataFolder.custom')}
      </p>
      <div className="flex flex-wrap gap-2 empty:hidden">
        {hasDesktopFeatures('openDataDir') && (
          <Button variant="outline" onClick={open}>
            {t('dataFolder.open')}
          </Button>
        )}
        {hasLocalDatabase && hasDesktopFeatures('dataDir.choose', 'dataDir.migrate') && (
          <Button variant="outline" busy={running === 'move'} onClick={move}>
            {t('dataFolder.move')}
          </Button>
        )}
        {hasLocalDatabase && hasDesktopFeatures('resetLocalAuth') && (
          <Button variant="outline" busy={running === 'signIn'} onClick={signIn}>
            {t('dataFolder.signIn')}
          </Button>
        )}
      </div>
      {message && (
        <p role="status" className="text-accent-strong text-sm">
          {message}
        </p>
      )}
    </Block>
  )
}
