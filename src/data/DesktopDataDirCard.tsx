import { FolderCog } from 'lucide-react'
import { useEffect, useState } from 'react'
import { storeAuthToken } from '@/api/session'
import { useInlineTexts } from '@/i18n/inlineTexts'
import {
  canDesktop,
  chooseDesktopDataDir,
  type DesktopAppInfo,
  type DesktopDataDirInfo,
  getDesktopAppInfo,
  getDesktopDataDirInfo,
  getDesktopDiagnostics,
  isDesktopApp,
  migrateDesktopDataDir,
  openDesktopDataDir,
  resetDesktopLocalAuth,
} from '@/platform/desktopBridge'
import { showConfirmDialog } from '@/shell/feedback'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Button } from '@/ui/Button'
import { Block } from './parts'

const texts = {
  title: ['本地数据位置', 'Where this computer keeps the data'],
  files: ['数据库文件：sorna-note.db · 日志目录：', 'Database: sorna-note.db · Logs: '],
  lite: [
    '轻量模式数据存储在远端服务器，本机不保存完整数据库。',
    'In light mode the data lie on the server; this computer keeps no database.',
  ],
  custom: [' · 自定义目录', ' · chosen by you'],
  open: ['打开数据目录', 'Open the folder'],
  openFailed: ['打开数据目录失败', 'The folder could not be opened'],
  move: ['更改位置', 'Move'],
  signIn: ['恢复本地自动登录', 'Restore the automatic sign-in'],
  chooseFailed: ['选择目录失败：', 'This folder can’t be used: '],
  confirmTitle: ['迁移本地数据目录？', 'Move the data folder?'],
  confirmBefore: ['将把数据库、附件、备份和设置迁移到：', 'The database, files, backups and settings go to:'],
  confirmAfter: [
    '迁移会先停止本地后端并在完成后重启应用。迁移成功前请不要关闭应用。旧目录不会自动删除。',
    'The application stops meanwhile and starts again by itself. Please don’t close it before. The old folder stays.',
  ],
  confirm: ['迁移并重启', 'Move and restart'],
  cancel: ['取消', 'Cancel'],
  moving: ['正在迁移本地数据，请不要关闭应用…', 'Moving the data, please don’t close the application…'],
  moved: ['迁移完成，应用即将重启。', 'Done. The application is about to start again.'],
  moveFailed: ['迁移失败：', 'Moving failed: '],
  restartFailed: ['；后端恢复失败：', '; it did not start again: '],
  signedIn: ['本地自动登录已恢复，正在刷新。', 'You are signed in again. Reloading.'],
  signInFailed: ['恢复失败：', 'That failed: '],
  INVALID_PATH: ['请选择有效的绝对路径', 'please choose an absolute path'],
  TARGET_IS_CURRENT: ['新目录不能与当前目录相同', 'this is the current folder'],
  TARGET_INSIDE_CURRENT: ['新目录不能放在当前数据目录内部', 'it lies inside the current folder'],
  TARGET_IS_ROOT: ['不能选择磁盘根目录', 'this is the root of a disk'],
  TARGET_INSIDE_APP: ['不能选择应用安装目录', 'the application is installed there'],
  TARGET_NOT_DIRECTORY: ['目标路径不是文件夹', 'this is no folder'],
  TARGET_NOT_EMPTY: [
    '目标目录非空，请选择空目录或已有 sorna-note 数据目录',
    'it is not empty; choose an empty one, or a data folder of sorna-note',
  ],
  LITE_MODE: ['轻量模式不使用本机完整数据库', 'light mode has no database here'],
  CREATE_TARGET_FAILED: ['创建目标目录失败', 'it could not be made'],
} as const

/** In the desktop shell alone. The shell does the work; this card chooses, asks and tells. */
export function DesktopDataDirCard() {
  const { text } = useInlineTexts(texts)
  const [app, setApp] = useState<DesktopAppInfo | null>(null)
  const [place, setPlace] = useState<DesktopDataDirInfo | null>(null)
  const [running, setRunning] = useState<'move' | 'signIn' | null>(null)
  const [message, setMessage] = useState('')

  useEffect(() => {
    if (!isDesktopApp()) return
    const ignore = () => {} // an older shell: the card shows what there is
    getDesktopAppInfo().then((info) => setApp((known) => (info ? { ...info, ...known } : known)), ignore)
    getDesktopDiagnostics().then((info) => info && setApp((known) => ({ ...known, ...info })), ignore)
    getDesktopDataDirInfo().then((info) => info?.ok && setPlace(info), ignore)
  }, [])
  if (!app) return null

  const reasonOf = (code = 'unknown') => (code in texts ? text(code as keyof typeof texts) : code)
  const isFull = (place?.mode ?? app.mode) !== 'lite'

  const open = async () => {
    if (!(await openDesktopDataDir()).ok) setMessage(text('openFailed'))
  }

  const move = async () => {
    const choice = await chooseDesktopDataDir()
    if (choice.canceled) return
    if (!choice.ok || !choice.path) {
      setMessage(text('chooseFailed') + reasonOf(choice.error))
      return
    }
    const isAgreed = await showConfirmDialog({
      title: text('confirmTitle'),
      description: `${text('confirmBefore')}\n${choice.path}\n\n${text('confirmAfter')}`,
      confirmText: text('confirm'),
      cancelText: text('cancel'),
      danger: true,
    })
    if (!isAgreed || !(await saveBeforeLeaving())) return
    setRunning('move')
    setMessage(text('moving'))
    const { ok, error, restartError } = await migrateDesktopDataDir(choice.path)
    setRunning(null)
    const failure = text('moveFailed') + reasonOf(error) + (restartError ? text('restartFailed') + restartError : '')
    setMessage(ok ? text('moved') : failure)
  }

  const signIn = async () => {
    if (!(await saveBeforeLeaving())) return
    setRunning('signIn')
    setMessage('')
    const { ok, token, error, reason } = await resetDesktopLocalAuth()
    setRunning(null)
    if (!ok || !token) {
      setMessage(text('signInFailed') + (error ?? reason ?? 'unknown'))
      return
    }
    storeAuthToken(token)
    setMessage(text('signedIn'))
    setTimeout(() => window.location.reload(), 400)
  }

  return (
    <Block
      icon={<FolderCog />}
      title={text('title')}
      text={<span className="font-mono text-xs [overflow-wrap:anywhere]">{place?.currentPath ?? app.userData}</span>}
    >
      <p className="text-sm text-tertiary">
        {isFull ? text('files') + (app.logDir ?? '') : text('lite')}
        {place?.isCustom && text('custom')}
      </p>
      <div className="flex flex-wrap gap-2 empty:hidden">
        {canDesktop('openDataDir') && (
          <Button variant="outline" onClick={open}>
            {text('open')}
          </Button>
        )}
        {isFull && canDesktop('dataDir.choose', 'dataDir.migrate') && (
          <Button variant="outline" busy={running === 'move'} onClick={move}>
            {text('move')}
          </Button>
        )}
        {isFull && canDesktop('resetLocalAuth') && (
          <Button variant="outline" busy={running === 'signIn'} onClick={signIn}>
            {text('signIn')}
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
