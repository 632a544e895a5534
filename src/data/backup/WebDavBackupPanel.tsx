import { CloudUpload, RefreshCw } from 'lucide-react'
import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { BackupEntry, WebDavConfig, WebDavSettings } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { formatArchiveSize } from '@/lib/formatBytes'
import { formatDayAndTime } from '@/lib/formatDate'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { TextField } from '@/ui/Field'
import { Select } from '@/ui/Select'
import { saveConnection } from '../connectionForm'
import { type Message, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import { useSudoWrites } from '../useSudoWrites'
import { Foldable } from './Foldable'
import '../texts'

type Action = 'save' | 'test' | 'upload' | 'clear'
type Form = Required<WebDavSettings> & Pick<WebDavConfig, 'connection'>

const serverOf = (address: string) => (URL.canParse(address.trim()) ? new URL(address.trim()).origin : '')

const usualFolder = 'sorna-note/backups'
const emptyForm: Form = {
  enabled: false,
  endpoint: '',
  username: '',
  password: '',
  remotePath: usualFolder,
  uploadOnAutoBackup: false,
  connection: '',
}

interface WebDavBackupPanelProps {
  backups: readonly BackupEntry[]
  /** Reloads the list of backups. */
  onRefresh(): Promise<void>
}

/** Settings of the WebDAV server for backups, and manual uploads to it. */
export function WebDavBackupPanel({ backups, onRefresh }: WebDavBackupPanelProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(true)
  const [stored, setStored] = useState<WebDavConfig | null>(null)
  const [form, setForm] = useState(emptyForm)
  /** The stored settings, as merge base of the form. */
  const [base, setBase] = useState(emptyForm)
  const [chosen, setChosen] = useState('')
  const { running, message, setMessage, run } = useServerWork<Action | 'refresh'>()
  const write = useSudoWrites({
    title: t('webDavBackup.sudoTitle'),
    description: t('webDavBackup.sudoText'),
    placeholder: t('webDavBackup.sudoPlaceholder'),
    confirmText: t('webDavBackup.sudoConfirm'),
    danger: true,
  })

  const take = useCallback((config: WebDavConfig) => {
    setStored(config)
    const { enabled, endpoint, username, remotePath, uploadOnAutoBackup, connection } = config
    const remote = remotePath || usualFolder
    const filled = { enabled, endpoint, username, password: '', remotePath: remote, uploadOnAutoBackup, connection }
    setForm(filled)
    setBase(filled)
    return filled
  }, [])

  const tellFailure = useEffectEvent((error: unknown) =>
    setMessage({ kind: 'error', text: messageOf(error, t('dataFailure.unknown')) }),
  )

  useEffect(() => {
    api.backup.webDav.get().then(take, (error) => tellFailure(error))
  }, [take])

  useEffect(() => {
    setChosen((before) => (backups.some(({ filename }) => filename === before) ? before : (backups[0]?.filename ?? '')))
  }, [backups])

  const change = (fields: Partial<Form>) => setForm({ ...form, ...fields })

  // For another server, the password must be entered again.
  const isKept = !!stored?.passwordSet && serverOf(form.endpoint) === serverOf(base.endpoint)

  const fault = () => {
    const endpoint = form.endpoint.trim()
    if (endpoint === '') return t('webDavBackup.noAddress')
    if (!/^https?:\/\//i.test(endpoint)) return t('webDavBackup.badAddress')
    return form.username.trim() && !form.password && !isKept ? t('webDavBackup.noPassword') : ''
  }

  /** Runs one action at a time, with its own progress and error messages. */
  const act = (action: Action, begin: string, work: () => Promise<Message | null>) =>
    run(
      action,
      () => {
        setMessage(begin ? { kind: 'info', text: begin } : message)
        return work()
      },
      (error) => t(`webDavBackup.${action}Failed`) + error,
    )

  const checked = (work: () => void) => {
    const found = fault()
    if (found) setMessage({ kind: 'error', text: found })
    else work()
  }

  const save = () =>
    act('save', t('webDavBackup.saving'), async () => {
      const before = { ...settingsIn(base), connection: base.connection }
      const saved = await saveConnection(
        write((token) => api.backup.webDav.put(settingsIn(form), before, token)),
        {
          form,
          base,
          connection: ['endpoint', 'username', 'password'],
          load: async () => take(await api.backup.webDav.get()),
          show: setForm,
        },
      )
      if (saved === 'cancelled') return null
      take(saved)
      return { kind: 'success', text: t('webDavBackup.saved') }
    })

  /** Keeps unsaved edits of the form. */
  const refresh = () =>
    run(
      'refresh',
      async () => {
        const [config] = await Promise.all([api.backup.webDav.get(), onRefresh()])
        if (form === base) take(config)
        else setStored(config)
        return null
      },
      t('dataFailure.loading'),
    )

  /** Tests the settings in the form without saving them. */
  const test = () =>
    act('test', t('webDavBackup.testing'), async () => {
      const done = await write((token) => api.backup.webDav.test(settingsIn(form), token))
      if (done === 'cancelled') return null
      setStored(await api.backup.webDav.get())
      return { kind: 'success', text: done.message }
    })

  const upload = async () => {
    const backup = backups.find(({ filename }) => filename === chosen)
    if (!backup) return
    const isAgreed = await showConfirmDialog({
      title: t('webDavBackup.uploadTitle'),
      description: `${t('webDavBackup.file')}${chosen}\n${t('webDavBackup.size')}${formatArchiveSize(backup.size)}\n\n${t('webDavBackup.uploadText')}`,
      confirmText: t('webDavBackup.uploadConfirm'),
    })
    if (!isAgreed) return
    await act('upload', t('webDavBackup.uploading', { name: chosen }), async () => {
      const done = await write((token) => api.backup.webDav.upload(chosen, token))
      if (done === 'cancelled') return null
      toast.success(done.message, 5000)
      setStored(await api.backup.webDav.get())
      return { kind: 'success', text: done.message }
    })
  }

  const clear = async () => {
    const isAgreed = await showConfirmDialog({
      title: t('webDavBackup.clearTitle'),
      description: t('webDavBackup.clearText'),
      confirmText: t('webDavBackup.clear'),
      danger: true,
    })
    if (!isAgreed) return
    await act('clear', '', async () => {
      const cleared = await write((token) => api.backup.webDav.clear(token))
      if (cleared === 'cancelled') return message
      take(cleared)
      return { kind: 'success', text: t('webDavBackup.cleared') }
    })
  }

  const isBusy = running !== null
  return (
    <div data-sorna-backup-webdav-host>
      <Foldable
        icon={<CloudUpload />}
        title={t('webDavBackup.title')}
        state={t(stored?.enabled ? 'webDavBackup.on' : 'webDavBackup.off')}
        open={isOpen}
        onOpenChange={setOpen}
      >
        <p className="text-sm text-tertiary">{t('webDavBackup.intro')}</p>
        <div className="flex items-center justify-between gap-3">
          <Checkbox
            checked={form.enabled}
            label={t('webDavBackup.enable')}
            onCheckedChange={(enabled) => change({ enabled })}
          />
          <Button
            size="sm"
            variant="ghost"
            icon={<RefreshCw />}
            busy={running === 'refresh'}
            disabled={isBusy}
            onClick={refresh}
          >
            {t('webDavBackup.refresh')}
          </Button>
        </div>
        <div className="grid gap-3 sm:grid-cols-2">
          <TextField
            label={t('webDavBackup.address')}
            placeholder="https://cloud.example.com/remote.php/dav/files/user/"
            value={form.endpoint}
            onChange={(endpoint) => change({ endpoint })}
          />
          <TextField
            label={t('webDavBackup.folder')}
            placeholder={usualFolder}
            value={form.remotePath}
            onChange={(remotePath) => change({ remotePath })}
          />
          <TextField
            label={t('webDavBackup.username')}
            placeholder={t('webDavBackup.usernamePlaceholder')}
            autoComplete="username"
            value={form.username}
            onChange={(username) => change({ username })}
          />
          <TextField
            label={t('webDavBackup.password')}
            type="password"
            autoComplete="new-password"
            placeholder={t(isKept ? 'webDavBackup.passwordKept' : 'webDavBackup.passwordPlaceholder')}
            value={form.password}
            onChange={(password) => change({ password })}
          />
        </div>
        {/^http:\/\//i.test(form.endpoint.trim()) && (
          <Notice message={{ kind: 'error', text: t('webDavBackup.plainHttp') }} />
        )}
        <div>
          <Checkbox
            checked={form.uploadOnAutoBackup}
            label={t('webDavBackup.auto')}
            onCheckedChange={(uploadOnAutoBackup) => change({ uploadOnAutoBackup })}
          />
          <p className="mt-1 pl-6 text-sm text-tertiary">{t('webDavBackup.autoHint')}</p>
        </div>
        <div className="flex flex-wrap gap-2">
          <Button variant="outline" busy={running === 'save'} disabled={isBusy} onClick={() => checked(save)}>
            {t('webDavBackup.save')}
          </Button>
          <Button variant="outline" busy={running === 'test'} disabled={isBusy} onClick={() => checked(test)}>
            {t('webDavBackup.test')}
          </Button>
          {stored?.configured && (
            <Button variant="ghost" busy={running === 'clear'} disabled={isBusy} onClick={clear}>
              {t('webDavBackup.clear')}
            </Button>
          )}
        </div>
        {stored?.configured && <Status config={stored} />}
        <div className="flex flex-wrap items-end gap-2">
          <div className="min-w-0 flex-1 basis-64">
            <p className="mb-1 text-secondary">{t('webDavBackup.byHand')}</p>
            <Select
              aria-label={t('webDavBackup.byHand')}
              value={chosen}
              disabled={isBusy || backups.length === 0}
              placeholder={t('webDavBackup.noBackups')}
              options={
                backups.length === 0
                  ? [{ value: '', label: t('webDavBackup.noBackups') }]
                  : backups.map(({ filename, size }) => ({
                      value: filename,
                      label: `${filename} · ${formatArchiveSize(size)}`,
                    }))
              }
              onValueChange={setChosen}
            />
          </div>
          <Button
            variant="outline"
            busy={running === 'upload'}
            disabled={isBusy || !stored?.enabled || chosen === ''}
            title={stored?.enabled ? undefined : t('webDavBackup.enableFirst')}
            onClick={upload}
          >
            {t('webDavBackup.upload')}
          </Button>
        </div>
        <Notice message={message} />
      </Foldable>
    </div>
  )
}

function settingsIn({ enabled, uploadOnAutoBackup, ...form }: Form): WebDavSettings {
  return {
    enabled,
    endpoint: form.endpoint.trim(),
    username: form.username.trim(),
    password: form.password || undefined,
    remotePath: form.remotePath.trim(),
    uploadOnAutoBackup,
  }
}

function Status({ config: { remoteDirectory, status } }: { config: WebDavConfig }) {
  const { t } = useTranslation()
  const time = (at: string | null) => formatDayAndTime(at) || t('webDavBackup.never')
  const verdict =
    status.lastTestOk === undefined ? '' : ` · ${t(status.lastTestOk ? 'webDavBackup.ok' : 'webDavBackup.failed')}`
  const facts = [
    [t('webDavBackup.directory'), remoteDirectory || '-'],
    [t('webDavBackup.lastTest'), time(status.lastTestAt) + verdict],
    [t('webDavBackup.lastUpload'), time(status.lastUploadAt)],
    [t('webDavBackup.lastFile'), status.lastFilename || '-'],
    ...(status.lastError ? [[t('webDavBackup.lastError'), status.lastError]] : []),
  ]
  return (
    <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm">
      {facts.map(([label, value]) => (
        <div key={label} className="contents">
          <dt className="text-tertiary">{label}</dt>
          <dd className="min-w-0 wrap-anywhere">{value}</dd>
        </div>
      ))}
    </dl>
  )
}
