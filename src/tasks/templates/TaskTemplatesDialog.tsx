/*
 * Lists the task templates in a dialog, where one can be chosen, deleted or applied. The list is
 * fetched on mounting and again on retry. Choosing a template reveals the fields for project and
 * base date, and applying sends these along with the template's id. After success the owner is
 * told through onApplied and decides what happens next. Errors of all three requests go through
 * showError, which logs them and shows a toast.
 */
import clsx from 'clsx'
import { Trash2 } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TaskProject, TaskTemplate } from '@/api/routes/tasks'
import { dateKeyFromToday } from '@/lib/dateKeys'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconButton } from '@/ui/IconButton'
import { onFirstClick } from '@/ui/onFirstClick'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { refusalText, useMayWriteInSpace } from '@/workspace/workspaces'
import { DateField } from '../detail/DateField'
import { TaskEmptyState } from '../rows/TaskEmptyState'
import '../texts'

/**
 * The dialog is always rendered open, so the owner shows and hides it by mounting and unmounting.
 */
interface TaskTemplatesDialogProps {
  projects: readonly TaskProject[]
  onClose(): void
  onApplied(): void
}

export function TaskTemplatesDialog({ projects, onClose, onApplied }: TaskTemplatesDialogProps) {
  const { t } = useTranslation()
  // Null while loading, 'failed' after an error, otherwise the list. An empty array is a
  // successful answer and gets its own empty state, without a retry button.
  const [templates, setTemplates] = useState<readonly TaskTemplate[] | 'failed' | null>(null)
  const [chosenId, setChosenId] = useState<string | null>(null)
  // The empty string is the option without a project; it becomes null in the request.
  const [projectId, setProjectId] = useState('')
  // Computed once on mounting, as a date key. Clearing the field gives an empty value, which is
  // also sent as null.
  const [baseDate, setBaseDate] = useState(() => dateKeyFromToday())
  const [isBusy, setBusy] = useState(false)
  // Without this right the list can still be read, but the delete buttons are missing and the use
  // button is disabled.
  const mayWrite = useMayWriteInSpace()

  // Has to keep its identity between renders: load depends on it and the effect depends on load,
  // so a new function each time would fetch the list over and over.
  const showError = useCallback(
    (operation: string, error: unknown) => {
      console.error(`Failed to ${operation}:`, error)
      toast.error(refusalText(error, t('tasks.templates.failed')))
    },
    [t],
  )

  const load = useCallback(async () => {
    // Brings the spinner back on a retry, in place of the failure message.
    setTemplates(null)
    try {
      setTemplates(await api.getTaskTemplates())
    } catch (error) {
      showError('load templates', error)
      // Replaces the null, which would otherwise leave the spinner turning for good.
      setTemplates('failed')
    }
  }, [showError])

  // Void keeps the promise from being returned to React as a cleanup function.
  useEffect(() => void load(), [load])

  const remove = async (id: string) => {
    try {
      await api.deleteTaskTemplate(id)
      // Runs after the server has confirmed, so a failed deletion leaves the list intact. It works
      // on the state at that moment, because the list may have changed during the request, and
      // leaves the loading and failed states alone.
      setTemplates((before) => (Array.isArray(before) ? before.filter((one) => one.id !== id) : before))
      // An id that stayed chosen would keep the use button enabled for a template that is gone.
      if (chosenId === id) setChosenId(null)
    } catch (error) {
      showError('delete template', error)
    }
  }

  const apply = async () => {
    // Also narrows the type: the request needs a real id, not null.
    if (!chosenId) return
    setBusy(true)
    try {
      // Both fields use an empty string for no choice, and the request expresses that as null.
      await api.applyTaskTemplate(chosenId, { projectId: projectId || null, baseDate: baseDate || null })
      toast.success(t('tasks.toast.templateApplied'))
      onApplied()
    } catch (error) {
      showError('apply template', error)
      // Cleared only on failure, to allow another try. After success the button stays busy while
      // the owner reacts to onApplied, so the template isn't applied twice.
      setBusy(false)
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('tasks.templates.title')}
      footer={
        <>
          <Button variant="ghost" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={!chosenId || !mayWrite} busy={isBusy} onClick={apply}>
            {t('tasks.templates.use')}
          </Button>
        </>
      }
    >
      {templates === null && <Spinner label={t('common.loading')} className="mx-auto my-8 size-5" />}
      {templates === 'failed' && (
        <EmptyState
          failed
          title={t('tasks.templates.failed')}
          action={
            <Button size="sm" variant="outline" onClick={load}>
              {t('tasks.reminderCenter.retry')}
            </Button>
          }
        />
      )}
      {Array.isArray(templates) && templates.length === 0 && <TaskEmptyState type="no-templates" compact />}
      {Array.isArray(templates) && (
        <ul>
          {templates.map((template) => (
            <li
              key={template.id}
              className={clsx(
                'flex items-center gap-2 rounded-card pr-2',
                template.id === chosenId ? 'bg-active' : 'hover:bg-hover',
              )}
            >
              <button
                type="button"
                aria-pressed={template.id === chosenId}
                onClick={() => setChosenId(template.id)}
                className="min-w-0 flex-1 px-3 py-2 text-left"
              >
                <span className="font-medium">{template.name}</span>{' '}
                <span className="text-sm text-tertiary">
                  {t('tasks.templates.itemCount', { count: template.items.length })}
                </span>
                {template.description && (
                  <span className="block truncate text-sm text-tertiary">{template.description}</span>
                )}
              </button>
              {mayWrite && (
                <IconButton label={t('common.delete')} danger onClick={onFirstClick(() => remove(template.id))}>
                  <Trash2 />
                </IconButton>
              )}
            </li>
          ))}
        </ul>
      )}
      {chosenId && (
        <div className="mt-4 grid grid-cols-2 items-center gap-3">
          <span className="text-tertiary">{t('tasks.templates.selectProject')}</span>
          <Select
            aria-label={t('tasks.templates.selectProject')}
            value={projectId}
            options={[
              { value: '', label: t('tasks.templates.selectProject') },
              ...projects.map(({ id, icon, name }) => ({ value: id, label: `${icon} ${name}` })),
            ]}
            onValueChange={setProjectId}
          />
          <span className="text-tertiary">{t('tasks.templates.baseDate')}</span>
          <DateField type="date" label={t('tasks.templates.baseDate')} value={baseDate} onChange={setBaseDate} />
        </div>
      )}
    </Dialog>
  )
}
