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
  opened: CalendarExportTarget | null
}

/** Copies of the calendar in object storages, for calendars that can't reach this server. */
export function CalendarExportTargetsDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const [targets, setTargets] = useState<readonly CalendarExportTarget[]>([])
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [form, setForm] = useState<OpenForm | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [busyId, setBusyId] = useState<string | null>(null)
  const { run } = useFreshLoad()

  const load = useCallback(async () => {
    try {
      const answer = await run(() => api.calendarExportTargets.list())
      if (!answer) return
      setTargets(answer.value.targets)
      setState('ready')
      return answer.value.targets
    } catch (error) {
      console.error('[tasks] failed to load the export targets:', error)
      setState('failed')
    }
  }, [run])

  useEffect(() => void load(), [load])

  const fail = (error: unknown, otherwise: TextIn<'calendarCopies'>) =>
    toast.error(messageOf(error, t(`calendarCopies.${otherwise}`)))

  const save = async () => {
    if (!form) return
    const { fields, opened } = form
    if (!fields.endpoint || !fields.bucket || !fields.accessKeyId || !fields.publicBaseUrl) {
      toast.error(t('calendarCopies.required'))
      return
    }
    if (!opened && !fields.secretAccessKey) {
      toast.error(t('calendarCopies.secretRequired'))
      return
    }
    setSaving(true)
    try {
      const body = bodyOf(fields)
      if (opened) {
        const { secretAccessKey: _, ...before } = bodyOf(fieldsOf(opened))
        const base = { ...before, connection: opened.connection }
        tellOfFile(await api.calendarExportTargets.update(opened.id, body, base))
      } else {
        const { feed } = await api.taskCalendarFeed.get()
        if (!feed) {
          toast.error(t('calendarCopies.feedFirst'))
          setSaving(false)
          return
        }
        await api.calendarExportTargets.create({ ...body, feedId: feed.id })
      }
      toast.success(t(opened ? 'calendarCopies.updated' : 'calendarCopies.created'))
      setForm(null)
      await load()
    } catch (error) {
      fail(error, 'failed')
      if (opened && codeOf(error) === 'CONNECTION_CHANGED') await showTheirs(fields, opened)
    }
    setSaving(false)
  }

  /** Another device has changed storage, account or secret in the meantime. Other typed fields are kept. */
  const showTheirs = async (fields: TargetFields, opened: CalendarExportTarget) => {
    const theirs = (await load())?.find(({ id }) => id === opened.id)
    if (!theirs) return
    const { endpoint, region, bucket, accessKeyId } = theirs
    const typed = mergeChange({ ...fields, base: fieldsOf(opened) })
    const joined = { ...fieldsOf(theirs), ...typed, endpoint, region, bucket, accessKeyId, secretAccessKey: '' }
    setForm({ opened: theirs, fields: joined })
  }

  /** Warns if the storage refused to delete the old file, which then stays public. */
  const tellOfFile = (answer: object): void => {
    if ('fileRemains' in answer) toast.error(t('calendarCopies.fileRemains'))
  }

  const act = async (target: CalendarExportTarget, action: () => Promise<void>, failure: TextIn<'calendarCopies'>) => {
    setBusyId(target.id)
    try {
      await action()
    } catch (error) {
      fail(error, failure)
    }
    setBusyId(null)
    await load()
  }

  const remove = async (target: CalendarExportTarget) => {
    if (!(await showConfirmDialog({ title: t('calendarCopies.confirmRemove'), danger: true }))) return
    await act(
      target,
      async () => {
        tellOfFile(await api.calendarExportTargets.delete(target.id))
        toast.success(t('calendarCopies.removed'))
      },
      'removeFailed',
    )
  }

  const test = (target: CalendarExportTarget) =>
    act(
      target,
      async () => {
        const { ok, error } = await api.calendarExportTargets.test(target.id)
        if (!ok) throw new Error(error)
        toast.success(t('calendarCopies.tested'))
      },
      'testFailed',
    )

  const exportNow = (target: CalendarExportTarget) =>
    act(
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
        <Button icon={<Plus />} onClick={() => setForm({ opened: null, fields: emptyTarget })}>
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
              onEdit={() => setForm({ opened: target, fields: fieldsOf(target) })}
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
          isEdit={form.opened !== null}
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
