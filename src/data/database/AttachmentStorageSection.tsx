/*
 * Shows where attachments are stored and lets an administrator edit, test or reset the settings of
 * an S3 bucket. Everything shown comes from load, which sets status, config and base together;
 * until it has succeeded once, nothing is rendered. Edits go into config and secret, and save
 * sends them with base, so that saveConnection can resolve conflicts with other users. After each
 * change on the server, reload brings the section up to date. A separate check looks for stored
 * files in the bucket and lists a few of the problems.
 */
import { CloudCog } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type {
  AttachmentStorageChange,
  AttachmentStorageConfig,
  AttachmentStorageStatus,
  RemoteStorageCheck,
} from '@/api/routes/admin'
import { showConfirmDialog } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { TextField } from '@/ui/Field'
import { saveConnection } from '../connectionForm'
import { formatDataSize } from '../formatDataSize'
import { Block, Notice } from '../parts'
import { useServerWork } from '../useServerWork'
import { useSudo } from '../useSudo'
import '../texts'

/**
 * Applies to missing files and errors separately, so a check lists at most ten paths.
 */
const maxListed = 5

export function AttachmentStorageSection() {
  const { t } = useTranslation()
  const [status, setStatus] = useState<AttachmentStorageStatus | null>(null)
  const [config, setConfig] = useState<AttachmentStorageConfig | null>(null)
  /** The stored settings, as merge base of the form. */
  const [base, setBase] = useState<AttachmentStorageConfig | null>(null)
  // Kept apart from config, because the server reports just whether a key is set, not the key
  // itself.
  const [secret, setSecret] = useState('')
  const { running, message, run } = useServerWork<'save' | 'test' | 'reset' | 'check'>()
  const [check, setCheck] = useState<RemoteStorageCheck | null>(null)
  const runWithSudo = useSudo({
    title: t('attachmentStorage.sudoTitle'),
    description: t('attachmentStorage.sudoText'),
    placeholder: t('attachmentStorage.sudoPlaceholder'),
    confirmText: t('attachmentStorage.sudoConfirm'),
  })

  // Sets nothing unless both requests succeed, so status and settings stay in step. A typed key is
  // dropped as well. saveConnection gets this function instead of reload, since it needs the
  // returned settings and must notice a failure.
  const load = useCallback(async () => {
    const storage = api.attachmentsAdmin
    const [state, settings] = await Promise.all([storage.getStorageStatus(), storage.getStorageConfig()])
    setStatus(state)
    setConfig(settings)
    setBase(settings)
    setSecret('')
    return settings
  }, [])

  /** On errors, the section stays hidden. */
  const reload = useCallback(
    () => load().catch((error) => console.warn('[data] the storage of files could not be read:', error)),
    [load],
  )

  // The void matters: an effect may return a cleanup function or nothing, but not a promise.
  useEffect(() => void reload(), [reload])
  // New hooks belong above this line, because React needs the same hooks in each render. Below it,
  // the three values are known to be set.
  if (!status || !config || !base) return null

  const change = (fields: Partial<AttachmentStorageConfig>) => setConfig({ ...config, ...fields })

  // For another server, the key must be entered again.
  const isSecretKept = config.secretAccessKeySet && config.endpoint === base.endpoint

  // Saves in both cases. The test call takes no settings, so it can just test what the server has
  // stored; that is why the form must be saved first.
  const save = (isTest: boolean) =>
    run(
      isTest ? 'test' : 'save',
      async () => {
        // Refuses before anything is sent if a stored key would be combined with a changed
        // endpoint. The endpoint is compared as a whole text, so even an added slash at the end
        // asks for the key again. Without a stored key, this check does not apply.
        if (config.secretAccessKeySet && !isSecretKept && !secret) {
          return { kind: 'error', text: t('attachmentStorage.secretOfOther') }
        }
        // Spreading an empty secret adds nothing, so secretAccessKey is absent unless a key was
        // typed.
        const settings = { ...toSettingsChange(config), ...(secret && { secretAccessKey: secret }) }
        // Built by the same function as the new settings, so that an empty region becomes 'auto'
        // on both sides and does not look like an edit.
        const mergeBase = { ...toSettingsChange(base), connection: base.connection }
        // The secret cannot be listed among the connection fields, as it is not part of config. In
        // a conflict, load empties it anyway, and the user enters it again after seeing the other
        // user's values.
        const saved = await saveConnection(
          runWithSudo((token) => api.attachmentsAdmin.putStorageConfig(settings, mergeBase, token)),
          { form: config, base, connection: ['endpoint', 'region', 'bucket', 'accessKeyId'], load, show: setConfig },
        )
        if (saved === 'cancelled') return null
        // A failed reload is just logged, so the successful save is still reported as such.
        await reload()
        if (!isTest) return { kind: 'success', text: t('attachmentStorage.saved') }
        const testResult = await runWithSudo((token) => api.attachmentsAdmin.testStorageConfig(token))
        // Cancelling at this point leaves the settings saved; just the test is skipped.
        if (testResult === 'cancelled') return null
        await reload()
        // A failed test arrives as a normal answer with ok set to false, not as an exception, so
        // it needs its own error message here.
        return testResult.ok
          ? { kind: 'success', text: t('attachmentStorage.tested') }
          : { kind: 'error', text: testResult.error || t('attachmentStorage.testFailed') }
      },
      t('attachmentStorage.saveFailed'),
    )

  const reset = async () => {
    const isAgreed = await showConfirmDialog({
      title: t('attachmentStorage.resetTitle'),
      description: t('attachmentStorage.resetText'),
      confirmText: t('attachmentStorage.reset'),
      danger: true,
    })
    if (!isAgreed) return
    await run(
      'reset',
      async () => {
        if ((await runWithSudo((token) => api.attachmentsAdmin.deleteStorageConfig(token))) === 'cancelled') return null
        // Replaces the form with whatever settings the server reports after the reset, so unsaved
        // edits are lost.
        await reload()
        return { kind: 'success', text: t('attachmentStorage.wasReset') }
      },
      t('attachmentStorage.saveFailed'),
    )
  }

  const checkRemote = () =>
    run(
      'check',
      async () => {
        setCheck(await api.attachmentsAdmin.checkRemoteStorage(50))
        // Reads the status alone, since a full load would discard unsaved edits. The result of the
        // check is already set by then and stays visible even if this request fails.
        setStatus(await api.attachmentsAdmin.getStorageStatus())
        return null
      },
      t('attachmentStorage.checkFailed'),
    )

  const { storage, db, local, failure } = status
  // Taken from the storage in use, not from the checkbox in the form, so ticking it changes
  // nothing here until the settings are saved.
  const isBucket = storage.driver === 's3'
  // Each label is also the React key of its row, so no two may be equal.
  const facts = [
    [t('attachmentStorage.mode'), t(isBucket ? 'attachmentStorage.bucketMode' : 'attachmentStorage.localMode')],
    ...(isBucket
      ? [
          ['Bucket', storage.bucket || '-'],
          ['Endpoint', storage.endpoint || '-'],
          ['Prefix', storage.prefix || '-'],
        ]
      : []),
    [t('attachmentStorage.inDatabase'), db.rows + t('attachmentStorage.unit') + formatDataSize(db.bytes)],
    [t('attachmentStorage.local'), local.files + t('attachmentStorage.unit') + formatDataSize(local.bytes)],
    [t('attachmentStorage.folder'), local.dir],
  ]
  // Any source other than 'settings' and 'env' falls back to 'usual', so the text key built from
  // it exists for unknown values too.
  const source = { settings: 'settings', env: 'env' }[config.source as string] ?? 'usual'
  return (
    <Block icon={<CloudCog />} title={t('attachmentStorage.title')} text={t('attachmentStorage.text')}>
      <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 text-sm">
        {facts.map(([label, value]) => (
          <div key={label} className="contents">
            <dt className="text-tertiary">{label}</dt>
            <dd className="min-w-0 tabular-nums wrap-anywhere">{value}</dd>
          </div>
        ))}
      </dl>
      {failure && <Notice message={{ kind: 'error', text: t('attachmentStorage.lastFailure', { reason: failure }) }} />}
      <details open={isBucket || undefined} className="group">
        <summary className="cursor-pointer text-secondary">
          {t('attachmentStorage.source') + t(`attachmentStorage.${source as 'settings' | 'env' | 'usual'}`)}
        </summary>
        <div className="mt-3 flex flex-col gap-3">
          <Checkbox
            checked={config.enabled}
            label={t('attachmentStorage.enable')}
            onCheckedChange={(enabled) => change({ enabled })}
          />
          <div className="grid gap-3 sm:grid-cols-2">
            <TextField
              label="Endpoint"
              placeholder="https://s3.example.com"
              value={config.endpoint}
              onChange={(endpoint) => change({ endpoint })}
            />
            <TextField
              label="Bucket"
              placeholder="bucket"
              value={config.bucket}
              onChange={(bucket) => change({ bucket })}
            />
            <TextField
              label="Region"
              placeholder="auto"
              value={config.region}
              onChange={(region) => change({ region })}
            />
            <TextField
              label="Prefix"
              placeholder="prefix"
              value={config.prefix}
              onChange={(prefix) => change({ prefix })}
            />
            <TextField
              label="Access Key ID"
              autoComplete="off"
              value={config.accessKeyId}
              onChange={(accessKeyId) => change({ accessKeyId })}
            />
            <TextField
              label="Secret Access Key"
              type="password"
              autoComplete="new-password"
              placeholder={isSecretKept ? t('attachmentStorage.secretKept') : ''}
              value={secret}
              onChange={setSecret}
            />
          </div>
          <div className="flex flex-wrap gap-2">
            <Button
              variant="outline"
              busy={running === 'save'}
              disabled={running !== null}
              onClick={() => void save(false)}
            >
              {t('attachmentStorage.save')}
            </Button>
            <Button
              variant="outline"
              busy={running === 'test'}
              disabled={running !== null}
              onClick={() => void save(true)}
            >
              {t('attachmentStorage.saveAndTest')}
            </Button>
            {config.source === 'settings' && (
              <Button variant="ghost" busy={running === 'reset'} disabled={running !== null} onClick={reset}>
                {t('attachmentStorage.reset')}
              </Button>
            )}
          </div>
        </div>
      </details>
      <Notice message={message} />
      {isBucket && (
        <div className="flex flex-wrap items-center gap-3">
          <p className="min-w-0 flex-1 basis-56">
            {t('attachmentStorage.remote')}{' '}
            <span className="text-sm text-tertiary">{t('attachmentStorage.remoteText')}</span>
          </p>
          <Button size="sm" variant="outline" busy={running === 'check'} onClick={checkRemote}>
            {t('attachmentStorage.check')}
          </Button>
        </div>
      )}
      {check && <CheckResult check={check} />}
    </Block>
  )
}

/**
 * Picks the editable fields and leaves out what the server merely reports, such as source and
 * secretAccessKeySet. An empty region is sent as 'auto', the value that the field shows as its
 * placeholder.
 */
function toSettingsChange(config: AttachmentStorageConfig): AttachmentStorageChange {
  const { enabled, endpoint, bucket, accessKeyId, prefix } = config
  return { enabled, endpoint, region: config.region || 'auto', bucket, accessKeyId, prefix }
}

/**
 * Puts the summary and the problems into one notice, a line for each.
 */
function CheckResult({ check }: { check: RemoteStorageCheck }) {
  const { t } = useTranslation()
  const { checked, total, exists, missing, errors } = check
  const figures = t('attachmentStorage.figures', {
    checked,
    total,
    exists,
    missing: missing.length,
    errors: errors.length,
  })
  // The figures count all problems, while the lists are cut: 8 missing files and 2 errors give 1 +
  // 5 + 2 = 8 lines, with the full 8 still in the summary. A status is added in brackets if the
  // error has one.
  const lines = [
    figures,
    ...missing.slice(0, maxListed).map(({ path }) => t('attachmentStorage.missing', { path })),
    ...errors
      .slice(0, maxListed)
      .map(
        ({ path, status, error }) => `${t('attachmentStorage.error')}${path}${status ? ` (${status})` : ''} ${error}`,
      ),
  ]
  return <Notice message={{ kind: check.ok ? 'success' : 'error', text: lines.join('\n') }} />
}
