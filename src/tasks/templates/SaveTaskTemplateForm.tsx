/*
 * Offers a button that turns into a small form for saving a task and its descendants as a
 * template. The form exists only while it is open, so each opening starts with empty fields. On
 * submit, buildTemplateItems flattens the task tree and the result goes to the server in one
 * request.
 */
import { Copy } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Task } from '@/api/routes/tasks'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { buildTemplateItems } from './items'
import '../texts'

/**
 * The whole task list is needed because descendants are found through their parentId, not through
 * the task itself.
 */
interface SaveTaskTemplateFormProps {
  task: Task
  allTasks: readonly Task[]
}

export function SaveTaskTemplateForm(props: SaveTaskTemplateFormProps) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  if (isOpen) return <TemplateForm {...props} onClose={() => setOpen(false)} />
  return (
    <Button size="sm" variant="ghost" icon={<Copy />} onClick={() => setOpen(true)} className="-ml-2">
      {t('tasks.templates.saveCurrent')}
    </Button>
  )
}

/**
 * Closing unmounts this component and discards what was typed.
 */
function TemplateForm({ task, allTasks, onClose }: SaveTaskTemplateFormProps & { onClose(): void }) {
  const { t } = useTranslation()
  const [name, setName] = useState('')
  const [description, setDescription] = useState('')
  const { isBusy, error, send } = useSending(t('tasks.templates.failed'))

  // If the request fails, the toast and onClose are skipped, so the form stays open with its text
  // for another try.
  const create = () =>
    send(async () => {
      // A description of only spaces is left out of the request altogether: spreading the empty
      // string adds no property.
      await api.createTaskTemplate({
        name: name.trim(),
        ...(description.trim() && { description: description.trim() }),
        items: buildTemplateItems(task, allTasks),
      })
      toast.success(t('tasks.templates.created'))
      onClose()
    })

  return (
    <form
      {...useFieldLayer(true, onClose)}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would reload the page.
        event.preventDefault()
        // Checked here too, not just on the button, so that no submit event can send a blank name
        // or start a second request.
        if (name.trim() && !isBusy) void create()
      }}
      className="space-y-2"
    >
      <h3 className="ui-caption">{t('tasks.templates.saveCurrent')}</h3>
      <Input
        autoFocus
        value={name}
        placeholder={t('tasks.templates.name')}
        aria-label={t('tasks.templates.name')}
        onChange={(event) => setName(event.target.value)}
      />
      <Input
        value={description}
        placeholder={t('tasks.templates.description')}
        aria-label={t('tasks.templates.description')}
        onChange={(event) => setDescription(event.target.value)}
      />
      <ErrorLine text={error} />
      <div className="flex justify-end gap-2">
        <Button size="sm" variant="ghost" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button size="sm" disabled={!name.trim()} busy={isBusy} type="submit">
          {t('tasks.templates.create')}
        </Button>
      </div>
    </form>
  )
}
