/*
 * Asks a model to split a task into subtasks, lets the user choose and edit them, and creates the
 * chosen ones as children of the task. The list is a persisted draft stored per task: `generate`
 * fills it, `change` edits one entry, and `create` takes out each entry once its subtask exists.
 * `busy` tells which of the two requests is running, and the controls that could interfere are
 * hidden or disabled by it.
 */
import clsx from 'clsx'
import { Sparkles, X } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText } from '@/ai/failure'
import { api } from '@/api'
import type { SuggestedSubtask, Task, TaskPriority } from '@/api/routes/tasks'
import { resolvedLanguage } from '@/i18n'
import { usePersistedDraft } from '@/offline'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { Select } from '@/ui/Select'
import { taskPriorities } from '../rows/statusAndPriority'
import { DateField } from './DateField'
import '../texts'

interface Suggestion extends SuggestedSubtask {
  /**
   * New suggestions start selected. A deselected one stays in the list, dimmed, and is skipped by
   * `create`.
   */
  selected: boolean
  /** The user has edited the suggestion: it is kept when new ones are generated. */
  isOwn?: boolean
}

/** Subtasks suggested by a model. Selected ones are created; the list is kept until then or until it is closed. */
export function TaskAiBreakdown({ task, onCreated }: { task: Task; onCreated(): void }) {
  const { t } = useTranslation()
  // Storing null drops the draft, which also hides the section.
  const [storedSuggestions, storeSuggestions] = usePersistedDraft<readonly Suggestion[]>('task-suggestions', task.id)
  const [busy, setBusy] = useState<'asking' | 'creating' | null>(null)
  const [error, setError] = useState('')
  const suggestions = storedSuggestions ?? []
  // Kept apart from the length of the list: the model may return nothing while edited suggestions
  // from an earlier round are still shown.
  const [hasNoSuggestions, setNoSuggestions] = useState(false)
  const count = suggestions.filter(({ selected }) => selected).length

  // Replaces the suggestions that the user hasn't edited with new ones. After a failure the stored
  // list is unchanged and appears again below the error.
  const generate = async () => {
    setBusy('asking')
    setError('')
    setNoSuggestions(false)
    try {
      const { subtasks = [] } = await api.aiBreakdownTask(task.id, resolvedLanguage())
      // Edited entries come first. With three stored entries, one of them edited, and four new
      // ones, the list has five. `suggestions` is the list from the time of the click; it can't be
      // edited in between, because it is hidden while `busy` is 'asking'.
      const all = [...suggestions.filter(({ isOwn }) => isOwn), ...subtasks.map((one) => ({ ...one, selected: true }))]
      storeSuggestions(all.length > 0 ? all : null)
      setNoSuggestions(subtasks.length === 0)
    } catch (error) {
      setError(aiFailureText(error, t('tasks.aiBreakdown.failed')))
    }
    setBusy(null)
  }

  // Creates the subtasks one at a time in the order of the list and stops at the first failure. If
  // A, B and C are selected and B fails, A exists and has left the list, while B and C remain for
  // the next click.
  const create = async () => {
    setBusy('creating')
    setError('')
    // `suggestions` keeps its value from this render during the whole loop, so the shrinking list
    // needs a variable of its own. Entries are compared by identity, which works because none is
    // copied here.
    let remaining = suggestions
    try {
      for (const suggestion of suggestions) {
        const { title, priority, dueDate, selected } = suggestion
        // Entries that are deselected or have a blank title aren't sent. They stay in the list if
        // a later request fails, but go with it after a complete run.
        if (!selected || !title.trim()) continue
        await api.createTask({
          title,
          priority,
          ...(dueDate && { dueDate }),
          parentId: task.id,
          ...(task.projectId && { projectId: task.projectId }),
          status: 'todo',
          isCompleted: 0,
        })
        // A retry after a failure must not create this subtask again.
        remaining = remaining.filter((one) => one !== suggestion)
        storeSuggestions(remaining)
      }
      // Also discards what was skipped: the list is finished once each request has succeeded.
      storeSuggestions(null)
    } catch (error) {
      setError(aiFailureText(error, t('tasks.aiBreakdown.failed')))
    }
    // Called after a failure too, since some subtasks may have been created before it.
    onCreated()
    setBusy(null)
  }

  // Suggestions have no id, so the position identifies them. Only the entry at that position is
  // copied with the changes; the others stay the same objects.
  const change = (position: number, changes: Partial<Suggestion>) =>
    storeSuggestions(suggestions.map((one, index) => (index === position ? { ...one, ...changes } : one)))
  // While subtasks are being created, the `fieldset` blocks edits: storing `remaining` would
  // overwrite them.
  return (
    <div className="flex flex-col gap-2">
      <Button
        size="sm"
        variant="ghost"
        icon={<Sparkles />}
        busy={busy === 'asking'}
        disabled={!task.title.trim() || busy !== null}
        onClick={generate}
        className="-ml-2.5 self-start"
      >
        {t(busy === 'asking' ? 'tasks.aiBreakdown.generating' : 'tasks.aiBreakdown.button')}
      </Button>
      <ErrorLine text={error} />
      {hasNoSuggestions && (
        <p role="status" className="text-sm text-tertiary">
          {t('tasks.aiBreakdown.noSuggestions')}
        </p>
      )}
      {busy !== 'asking' && suggestions.length > 0 && (
        <section aria-label={t('tasks.aiBreakdown.title')} className="rounded-card border border-line">
          <header className="flex items-center py-1 pr-1 pl-3">
            <h3 className="ui-caption flex-1">{t('tasks.aiBreakdown.title')}</h3>
            <IconButton label={t('common.close')} onClick={() => storeSuggestions(null)}>
              <X />
            </IconButton>
          </header>
          <fieldset disabled={busy === 'creating'} className="min-w-0">
            <ul className="max-h-[300px] divide-y divide-line overflow-y-auto border-line border-y">
              {suggestions.map((suggestion, position) => (
                <li
                  // biome-ignore lint/suspicious/noArrayIndexKey: items are only removed while no field is being edited
                  key={position}
                  className={clsx('flex gap-2.5 px-3 py-2', !suggestion.selected && 'opacity-50')}
                >
                  <Checkbox
                    aria-label={suggestion.title}
                    checked={suggestion.selected}
                    onCheckedChange={(selected) => change(position, { selected })}
                    className="mt-1.5"
                  />
                  <div className="min-w-0 flex-1">
                    <Input
                      aria-label={t('tasks.taskTitle')}
                      value={suggestion.title}
                      onChange={(event) => change(position, { title: event.target.value, isOwn: true })}
                      className="h-7"
                    />
                    <div className="mt-1 flex items-center gap-3 text-sm">
                      <Select
                        aria-label={t('tasks.aiBreakdown.priority')}
                        value={String(suggestion.priority ?? 2)}
                        options={taskPriorities
                          .filter(({ value }) => value > 0)
                          .map(({ value, labelKey }) => ({ value: String(value), label: t(labelKey) }))}
                        onValueChange={(value) => change(position, { priority: Number(value) as TaskPriority })}
                        className="h-7! w-26! text-sm!"
                      />
                      <DateField
                        type="date"
                        label={t('tasks.aiBreakdown.dueDate')}
                        value={suggestion.dueDate ?? ''}
                        onChange={(dueDate) => change(position, { dueDate: dueDate || null })}
                      />
                    </div>
                    {suggestion.reason && <p className="mt-1 text-tertiary text-xs">{suggestion.reason}</p>}
                  </div>
                </li>
              ))}
            </ul>
          </fieldset>
          <div className="p-2">
            <Button size="sm" busy={busy === 'creating'} disabled={count === 0} onClick={create}>
              {t('tasks.aiBreakdown.createSelected')} ({count})
            </Button>
          </div>
        </section>
      )}
    </div>
  )
}
