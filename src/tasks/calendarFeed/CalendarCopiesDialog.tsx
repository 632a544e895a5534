import { Plus } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { CalendarExportTarget, NewCalendarExportTarget } from '@/api/routes/habits'
import type { TextIn } from '@/i18n'
import { messageOf } from '@/lib/errors'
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

/** Copies of the calendar in object storages, for calendars that can't reach this server. */
export function CalendarCopiesDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const [targets, setTargets] = useState<readonly CalendarExportTarget[]>([])
  const [state, setState] = useState<'loading' | 'failed' | 'ready'>('loading')
  const [form, setForm] = useState<{ id: string | null; fields: TargetFields } | null>(null)
  const [isSaving, setSaving] = useState(false)
  const [busyId, setBusyId] = useState<string | null>(null)
  const { run } = useFreshLoad()

  const load = useCallback(async () => {
    try {
      const answer = await run(() => api.calendarExportTargets.list())
      if (!answer) return
      setTargets(answer.value.targets)
      setState('ready')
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
    const { id, fields } = form
    const { usePathStyle, ...rest } = fields
    if (!fields.endpoint || !fields.bucket || !fields.accessKeyId || !fields.publicBaseUrl) {
      toast.error(t('calendarCopies.required'))
      return
    }
    if (!id && !fields.secretAccessKey) {
      toast.error(t('calendarCopies.secretRequired'))
      return
    }
    setSaving(true)
    try {
      const body: Omit<NewCalendarExportTarget, 'feedId'> = { ...rest, forcePathStyle: usePathStyle }
      if (id) tellOfFile(await api.calendarExportTargets.update(id, body, 'not yet'))
      else {
        const { feed } = await api.taskCalendarFeed.get()
        if (!feed) {
          toast.error(t('calendarCopies.feedFirst'))
          setSaving(false)
          return
        }
        await api.calendarExportTargets.create({ ...body, feedId: feed.id })
      }
      toast.success(t(id ? 'calendarCopies.updated' : 'calendarCopies.created'))
      setForm(null)
      await load()
    } catch (error) {
      fail(error, 'failed')
    }
    setSaving(false)
  }

  /** A storage may refuse to give up the old file, which then stays public. */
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
        <Button icon={<Plus />} onClick={() => setForm({ id: null, fields: emptyTarget })}>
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
              onEdit={() => setForm({ id: target.id, fields: { ...target, secretAccessKey: '' } })}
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
          isEdit={form.id !== null}
          busy={isSaving}
          onSubmit={save}
          onClose={() => setForm(null)}
        />
      )}
    </Dialog>
  )
}
