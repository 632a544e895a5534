import { Plus } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { CalendarExportTarget, NewCalendarExportTarget } from '@/api/routes/habits'
import type { TextIn } from '@/i18n'
import { codeOf, messageOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { useFreshLoad } from '../panels/useFreshLoad'
import { CalendarExportTargetForm, type TargetFields } from './CalendarExportTargetForm'
import { CalendarExportTargetRow } from './CalendarExportTargetRow'
import '../texts'

const emptyTarget: TargetFields = {
  name: '',
  enabled: true,
  endpoint: '',
  region: 'auto',
  bucket: '',
  accessKeyId: '',
  secretAccessKey: '',
  pathPrefix: 'sorna-calendar',
  publicBaseUrl: '',
  usePathStyle: true,
}

interface OpenForm {
  fields: TargetFields
  /** null: a new target. A snapshot from when the form was opened, because the list reloads behind it. */
  original: CalendarExportTarget | null
}

/** Copies of the calendar in object storages, for calendars that can't reach this server. */
export function CalendarExportTargetsDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const [targets, setTargets] = useState<readonly CalendarExportTarget[]>([])
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [form, setForm] = useState<OpenForm | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [busyId, setBusyId] = useState<string | null>(null)
  const { loadFresh } = useFreshLoad()

  const load = useCallback(async () => {
    try {
      const answer = await loadFresh(() => api.calendarExportTargets.list())
      if (!answer) return
      setTargets(answer.value.targets)
      setState('ready')
      return answer.value.targets
    } catch (error) {
      console.error('[tasks] failed to load the export targets:', error)
      setState('failed')
    }
  }, [loadFresh])

  useEffect(() => void load(), [load])

  const showError = (error: unknown, fallbackKey: TextIn<'calendarCopies'>) =>
    toast.error(messageOf(error, t(`calendarCopies.${fallbackKey}`)))

  const save = async () => {
    if (!form) return
    const { fields, original } = form
    if (!fields.endpoint || !fields.bucket || !fields.accessKeyId || !fields.publicBaseUrl) {
      toast.error(t('calendarCopies.required'))
      return
    }
    if (!original && !fields.secretAccessKey) {
      toast.error(t('calendarCopies.secretRequired'))
      return
    }
    setSaving(true)
    try {
      const body = bodyOf(fields)
      if (original) {
        const { secretAccessKey: _, ...before } = bodyOf(fieldsOf(original))
        const base = { ...before, connection: original.connection }
        warnIfFileRemains(await api.calendarExportTargets.update(original.id, body, base))
      } else {
        const { feed } = await api.taskCalendarFeed.get()
        if (!feed) {
          toast.error(t('calendarCopies.feedFirst'))
          setSaving(false)
          return
        }
        await api.calendarExportTargets.create({ ...body, feedId: feed.id })
      }
      toast.success(t(original ? 'calendarCopies.updated' : 'calendarCopies.created'))
      setForm(null)
      await load()
    } catch (error) {
      showError(error, 'failed')
      if (original && codeOf(error) === 'CONNECTION_CHANGED') await showTheirs(fields, original)
    }
    setSaving(false)
  }

  /** Another device has changed storage, account or secret in the meantime. Other typed fields are kept. */
  const showTheirs = async (fields: TargetFields, original: CalendarExportTarget) => {
    const theirs = (await load())?.find(({ id }) => id === original.id)
    if (!theirs) return
    const { endpoint, region, bucket, accessKeyId } = theirs
    const typed = mergeChange({ ...fields, base: fieldsOf(original) })
    const merged = { ...fieldsOf(theirs), ...typed, endpoint, region, bucket, accessKeyId, secretAccessKey: '' }
    setForm({ original: theirs, fields: merged })
  }

  /** Warns if the storage refused to delete the old file, which then stays public. */
  const warnIfFileRemains = (answer: object): void => {
    if ('fileRemains' in answer) toast.error(t('calendarCopies.fileRemains'))
  }

  const runAction = async (
    target: CalendarExportTarget,
    action: () => Promise<void>,
    fallbackKey: TextIn<'calendarCopies'>,
  ) => {
    setBusyId(target.id)
    try {
      await action()
    } catch (error) {
      showError(error, fallbackKey)
    }
    setBusyId(null)
    await load()
  }

  const remove = async (target: CalendarExportTarget) => {
    if (!(await showConfirmDialog({ title: t('calendarCopies.confirmRemove'), danger: true }))) return
    await runAction(
      target,
      async () => {
        warnIfFileRemains(await api.calendarExportTargets.delete(target.id))
        toast.success(t('calendarCopies.removed'))
      },
      'removeFailed',
    )
  }

  const test = (target: CalendarExportTarget) =>
    runAction(
      target,
      async () => {
        const { ok, error } = await api.calendarExportTargets.test(target.id)
        if (!ok) throw new Error(error)
        toast.success(t('calendarCopies.tested'))
      },
      'testFailed',
    )

  const exportNow = (target: CalendarExportTarget) =>
    runAction(
      target,
      async () => {
        const { success, error } = await api.calendarExportTargets.exportNow(target.id)
        if (!success) throw new Error(error)
        toast.success(t('calendarCopies.exported'))
      },
      'exportFailed',
    )
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('calendarCopies.title')}
      description={t('calendarCopies.intro')}
      footer={
        <Button icon={<Plus />} onClick={() => setForm({ original: null, fields: emptyTarget })}>
          {t('calendarCopies.add')}
        </Button>
      }
    >
      {state === 'loading' && (
        <div className="grid h-32 place-items-center text-tertiary">
          <Spinner label={t('calendarCopies.loading')} />
        </div>
      )}
      {state === 'failed' && (
        <EmptyState
          failed
          title={t('calendarCopies.loadFailed')}
          action={
            <Button size="sm" variant="outline" onClick={load}>
              {t('calendarCopies.retry')}
            </Button>
          }
        />
      )}
      {state === 'ready' && targets.length === 0 && (
        <EmptyState title={t('calendarCopies.none')} description={t('calendarCopies.noneHint')} />
      )}
      <ul className="divide-y divide-line">
        {targets.map((target) => (
          <li key={target.id}>
            <CalendarExportTargetRow
              target={target}
              loading={busyId === target.id}
              onEdit={() => setForm({ original: target, fields: fieldsOf(target) })}
              onDelete={() => void remove(target)}
              onTest={() => void test(target)}
              onExportNow={() => void exportNow(target)}
              onCopyUrl={async (url) => {
                if (await copyTextToClipboard(url)) toast.success(t('common.copied'))
                else toast.error(t('calendarCopies.copyFailed'))
              }}
            />
          </li>
        ))}
      </ul>
      <p className="pt-3 text-sm text-tertiary">{t('calendarCopies.outro')}</p>
      {form && (
        <CalendarExportTargetForm
          form={form.fields}
          setForm={(fields) => setForm({ ...form, fields })}
          isEdit={form.original !== null}
          busy={isSaving}
          onSubmit={save}
          onClose={() => setForm(null)}
        />
      )}
    </Dialog>
  )
}

function fieldsOf(target: CalendarExportTarget): TargetFields {
  const { name, enabled, endpoint, region, bucket, accessKeyId, pathPrefix, publicBaseUrl, usePathStyle } = target
  const storage = { endpoint, region, bucket, accessKeyId, secretAccessKey: '', usePathStyle }
  return { name, enabled, ...storage, pathPrefix, publicBaseUrl }
}

function bodyOf({ usePathStyle, ...fields }: TargetFields): Omit<NewCalendarExportTarget, 'feedId'> {
  return { ...fields, forcePathStyle: usePathStyle }
}
