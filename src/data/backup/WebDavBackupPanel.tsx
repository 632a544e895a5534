/*
 * Lets an administrator edit, test, save and clear the WebDAV connection for backups, and upload
 * one backup by hand. Server settings enter through showStored, which fills stored (what the
 * server last reported), form (what is being typed) and base (the settings the edits started
 * from). While form and base are the same object, nothing has been edited; refresh relies on this.
 * Saving sends form together with base, so that saveConnection can resolve a conflict with another
 * user. Each server action goes through run, and the calls that change, test or upload also go
 * through runWithSudo, whose answer may be 'cancelled'.
 */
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
import { useSudo } from '../useSudo'
import { Foldable } from './Foldable'
import '../texts'

/**
 * Each name is also part of a text key: runAction builds `webDavBackup.${action}Failed` from it,
 * so a new action needs such a text. 'refresh' stays out of this type because it reports failures
 * with another text.
 */
type Action = 'save' | 'test' | 'upload' | 'clear'
/**
 * Every setting is required here, so that the inputs always have a value. The added connection is
 * not editable; it travels with the form so that base can hand it back to the server when saving.
 */
type Form = Required<WebDavSettings> & Pick<WebDavConfig, 'connection'>

const originOf = (address: string) => (URL.canParse(address.trim()) ? new URL(address.trim()).origin : '')

const defaultFolder = 'sorna-note/backups'
/**
 * Both form and base start as this one object, so the form counts as unedited before the settings
 * have arrived.
 */
const emptyForm: Form = {
  enabled: false,
  endpoint: '',
  username: '',
  password: '',
  remotePath: defaultFolder,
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
  // Null until the first load succeeds. Until then there is no status list or clear button, and
  // uploads are disabled.
  const [stored, setStored] = useState<WebDavConfig | null>(null)
  const [form, setForm] = useState(emptyForm)
  /** The stored settings, as merge base of the form. */
  const [base, setBase] = useState(emptyForm)
  const [selectedFilename, setSelectedFilename] = useState('')
  const { running, message, setMessage, run } = useServerWork<Action | 'refresh'>()
  const runWithSudo = useSudo({
    title: t('webDavBackup.sudoTitle'),
    description: t('webDavBackup.sudoText'),
    placeholder: t('webDavBackup.sudoPlaceholder'),
    confirmText: t('webDavBackup.sudoConfirm'),
    danger: true,
  })

  // Puts the same object into form and base, which is what marks the form as unedited; two equal
  // copies would break the check in refresh. The password field is emptied because the config
  // merely tells whether a password is set. The result serves as the freshly loaded form in
  // saveConnection.
  const showStored = useCallback((config: WebDavConfig) => {
    setStored(config)
    const { enabled, endpoint, username, remotePath, uploadOnAutoBackup, connection } = config
    const remote = remotePath || defaultFolder
    const storedForm = { enabled, endpoint, username, password: '', remotePath: remote, uploadOnAutoBackup, connection }
    setForm(storedForm)
    setBase(storedForm)
    return storedForm
  }, [])

  // An effect event sees the current t without being a dependency of the effect below. With t as a
  // dependency, a change of language could load the settings again and overwrite unsaved edits.
  const showFailure = useEffectEvent((error: unknown) =>
    setMessage({ kind: 'error', text: messageOf(error, t('dataFailure.unknown')) }),
  )

  useEffect(() => {
    api.backup.webDav.get().then(showStored, (error) => showFailure(error))
  }, [showStored])

  useEffect(() => {
    // Keeps the selection while that backup still exists, and otherwise takes the first one. With
    // 'a' selected and a new list of 'b' and 'c', 'b' is selected; an empty list gives ''. The
    // updater form keeps selectedFilename out of the dependencies.
    setSelectedFilename((mergeBase) =>
      backups.some(({ filename }) => filename === mergeBase) ? mergeBase : (backups[0]?.filename ?? ''),
    )
  }, [backups])

  // Creates a new object each time, so typing a character and deleting it again still counts as an
  // edit.
  const change = (fields: Partial<Form>) => setForm({ ...form, ...fields })

  // For another server, the password must be entered again.
  const isPasswordKept = !!stored?.passwordSet && originOf(form.endpoint) === originOf(base.endpoint)

  // Returns the text of the first problem, or '' if the form may be sent.
  const validate = () => {
    const endpoint = form.endpoint.trim()
    if (endpoint === '') return t('webDavBackup.noAddress')
    if (!/^https?:\/\//i.test(endpoint)) return t('webDavBackup.badAddress')
    // A password is required just for a non-blank user name. With user 'ann', an empty password
    // field and an address of another origin than the stored one, isPasswordKept is false and the
    // save is refused; without a user name, it passes.
    return form.username.trim() && !form.password && !isPasswordKept ? t('webDavBackup.noPassword') : ''
  }

  /** Runs one action at a time, with its own progress and error messages. */
  const runAction = (action: Action, startMessage: string, work: () => Promise<Message | null>) =>
    run(
      action,
      () => {
        // An empty startMessage puts back the message of the current render, so clear can start
        // without replacing what the user sees.
        setMessage(startMessage ? { kind: 'info', text: startMessage } : message)
        return work()
      },
      (error) => t(`webDavBackup.${action}Failed`) + error,
    )

  const runIfValid = (work: () => void) => {
    const invalidReason = validate()
    if (invalidReason) setMessage({ kind: 'error', text: invalidReason })
    else work()
  }

  const save = () =>
    runAction('save', t('webDavBackup.saving'), async () => {
      // The settings the user started from, in the same normalized shape as the new ones. The
      // password in base is empty, so it is left out here.
      const mergeBase = { ...toSettings(base), connection: base.connection }
      const saved = await saveConnection(
        runWithSudo((token) => api.backup.webDav.put(toSettings(form), mergeBase, token)),
        {
          form,
          base,
          connection: ['endpoint', 'username', 'password'],
          // In a conflict, showStored first sets form and base to the other user's settings. Then
          // saveConnection calls show, and this later setForm wins: the user's other edits return
          // to the form while base stays at the new settings, ready for the next save.
          load: async () => showStored(await api.backup.webDav.get()),
          show: setForm,
        },
      )
      // Must come before showStored, since a cancelled prompt yields this string instead of a
      // config. The form keeps its edits.
      if (saved === 'cancelled') return null
      // Takes over the server's answer as the new base and empties the typed password.
      showStored(saved)
      return { kind: 'success', text: t('webDavBackup.saved') }
    })

  /** Keeps unsaved edits of the form. */
  const refresh = () =>
    run(
      'refresh',
      async () => {
        // Both requests run at the same time. If either fails, the settings shown here stay as
        // they were.
        const [config] = await Promise.all([api.backup.webDav.get(), onRefresh()])
        // Compares by identity: an untouched form may be replaced. With edits, just stored is
        // updated and base stays old, so that a later save is still merged against the settings
        // the edits began with.
        if (form === base) showStored(config)
        else setStored(config)
        return null
      },
      t('dataFailure.loading'),
    )

  /** Tests the settings in the form without saving them. */
  const test = () =>
    runAction('test', t('webDavBackup.testing'), async () => {
      const result = await runWithSudo((token) => api.backup.webDav.test(toSettings(form), token))
      if (result === 'cancelled') return null
      // Reads the status again to show the new test result. Calling showStored here would throw
      // away the unsaved settings that were just tested.
      setStored(await api.backup.webDav.get())
      return { kind: 'success', text: result.message }
    })

  const upload = async () => {
    const backup = backups.find(({ filename }) => filename === selectedFilename)
    // Covers an empty selection as well as a backup that is no longer in the list.
    if (!backup) return
    const isAgreed = await showConfirmDialog({
      title: t('webDavBackup.uploadTitle'),
      description: `${t('webDavBackup.file')}${selectedFilename}\n${t('webDavBackup.size')}${formatArchiveSize(backup.size)}\n\n${t('webDavBackup.uploadText')}`,
      confirmText: t('webDavBackup.uploadConfirm'),
    })
    if (!isAgreed) return
    await runAction('upload', t('webDavBackup.uploading', { name: selectedFilename }), async () => {
      const result = await runWithSudo((token) => api.backup.webDav.upload(selectedFilename, token))
      if (result === 'cancelled') return null
      toast.success(result.message, 5000)
      // Updates the last upload in the status list without touching edits in the form.
      setStored(await api.backup.webDav.get())
      return { kind: 'success', text: result.message }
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
    await runAction('clear', '', async () => {
      const cleared = await runWithSudo((token) => api.backup.webDav.clear(token))
      // Returning the earlier message, not null, keeps it visible when the prompt is cancelled.
      if (cleared === 'cancelled') return message
      // Resets the whole form to the cleared config, including any unsaved edits.
      showStored(cleared)
      return { kind: 'success', text: t('webDavBackup.cleared') }
    })
  }

  // One running action disables all buttons of the panel, while the text fields stay editable.
  const isBusy = running !== null
  return (
    <div data-sorna-backup-webdav-host>
      <Foldable
        icon={<CloudUpload />}
        title={t('webDavBackup.title')}
        extra={t(stored?.enabled ? 'webDavBackup.on' : 'webDavBackup.off')}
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
            placeholder={defaultFolder}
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
            placeholder={t(isPasswordKept ? 'webDavBackup.passwordKept' : 'webDavBackup.passwordPlaceholder')}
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
          <Button variant="outline" busy={running === 'save'} disabled={isBusy} onClick={() => runIfValid(save)}>
            {t('webDavBackup.save')}
          </Button>
          <Button variant="outline" busy={running === 'test'} disabled={isBusy} onClick={() => runIfValid(test)}>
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
              value={selectedFilename}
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
              onValueChange={setSelectedFilename}
            />
          </div>
          <Button
            variant="outline"
            busy={running === 'upload'}
            disabled={isBusy || !stored?.enabled || selectedFilename === ''}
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

/**
 * Turns the form into what the server accepts, leaving out connection. Address, user name and
 * folder are trimmed, but the password is sent exactly as typed. An empty password becomes
 * undefined, which means "not entered" rather than "set to empty".
 */
function toSettings({ enabled, uploadOnAutoBackup, ...form }: Form): WebDavSettings {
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
  // An empty result of the formatter, as for an event without a time, is shown as "never".
  const time = (at: string | null) => formatDayAndTime(at) || t('webDavBackup.never')
  // Has three cases: undefined adds nothing to the time, while true and false add a separator and
  // the outcome.
  const testResult =
    status.lastTestOk === undefined ? '' : ` · ${t(status.lastTestOk ? 'webDavBackup.ok' : 'webDavBackup.failed')}`
  // The labels double as React keys, so they must differ from each other. The error row exists
  // just while the server reports an error.
  const facts = [
    [t('webDavBackup.directory'), remoteDirectory || '-'],
    [t('webDavBackup.lastTest'), time(status.lastTestAt) + testResult],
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
