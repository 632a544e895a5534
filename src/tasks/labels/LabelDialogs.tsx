/*
 * Provides two dialogs for task labels and the chip that shows a label. One dialog creates, edits
 * and deletes labels; the other searches tasks and switches their labels on and off. Both read
 * from the TaskMetadataStore they are given and send changes through it, so the lists they show
 * follow the store. LabelForm serves for new and existing labels alike, and differs by whether it
 * gets a label and onCancel.
 */
import clsx from 'clsx'
import { Check, Pencil, Trash2 } from 'lucide-react'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { TaskLabel } from '@/api/routes/taskLabels'
import { isComposing } from '@/lib/isComposing'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { continueTyping } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { isDone } from '../model/tree'
import { ColorSwatches } from '../projects/ProjectDialog'
import { projectColors } from '../projects/useTaskProjects'
import { titleText } from '../rows/titleParts'
import { contrastingTextClass } from './contrastingTextClass'
import type { TaskMetadataStore } from './useTaskMetadata'
import '../texts'

interface LabelsDialogProps {
  store: TaskMetadataStore
  /**
   * Called after a confirmed deletion has succeeded, so a declined or failed one leaves the
   * caller's state as it is.
   */
  onDeleted(id: string): void
  onClose(): void
}

/**
 * Limits the rows in AssignLabelsDialog, each of which has a chip for every label. The limit
 * applies after the search: of 250 matches the first 100 are shown, and a narrower search reaches
 * the others.
 */
const maxListed = 100

export function LabelsDialog({ store, onDeleted, onClose }: LabelsDialogProps) {
  const { t } = useTranslation()
  // A single id, so at most one label is edited at a time. Starting to edit another one closes the
  // first form and drops its unsaved text.
  const [editedId, setEditedId] = useState<string | null>(null)
  const newNameField = useRef<HTMLInputElement>(null)
  const { labels } = store.metadata
  // Closes the form when the edited label is no longer in the store's list. Its row, and the form
  // with it, has already vanished by then, so the message explains why.
  useEffect(() => {
    if (!editedId || labels.some(({ id }) => id === editedId)) return
    setEditedId(null)
    toast.info(t('tasks.smart.labelGone'))
  }, [editedId, labels, t])

  const remove = async ({ id, name }: TaskLabel) => {
    const isAgreed = await showConfirmDialog({
      title: t('tasks.smart.deleteLabel', { name }),
      description: t('tasks.smart.deleteLabelText'),
      confirmText: t('common.delete'),
      danger: true,
    })
    // The order matters: the request is sent after the user has agreed, and onDeleted follows
    // after the store reports success.
    if (isAgreed && (await store.attempt(() => api.taskMetadata.deleteLabel(id)))) onDeleted(id)
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('tasks.smart.manageLabels')}
      description={t('tasks.smart.hint')}
      initialFocus={newNameField}
    >
      <LabelForm
        inputRef={newNameField}
        action={t('tasks.smart.create')}
        onSave={(label) => store.attempt(() => api.taskMetadata.createLabel(label))}
      />
      <ul className="mt-4 divide-y divide-line">
        {labels.map((label) =>
          editedId === label.id ? (
            <li key={label.id} className="py-3">
              <LabelForm
                label={label}
                action={t('common.save')}
                onCancel={() => setEditedId(null)}
                onSave={async (fields, mergeBase) => {
                  const isSaved = await store.attempt(() => api.taskMetadata.updateLabel(label.id, fields, mergeBase))
                  // After a failure the form stays open with the entered text, so that the user
                  // can try again.
                  if (isSaved) setEditedId(null)
                  return isSaved
                }}
              />
            </li>
          ) : (
            <li key={label.id} className="flex h-10 items-center gap-2.5">
              <span style={{ backgroundColor: label.color }} className="size-2.5 rounded-full" />
              <span className="min-w-0 flex-1 truncate">{label.name}</span>
              <span className="text-sm text-tertiary">{t('tasks.visibleTaskCount', { count: label.taskCount })}</span>
              <IconButton label={t('common.rename')} onClick={() => setEditedId(label.id)}>
                <Pencil />
              </IconButton>
              <IconButton label={t('common.delete')} danger onClick={() => void remove(label)}>
                <Trash2 />
              </IconButton>
            </li>
          ),
        )}
      </ul>
    </Dialog>
  )
}

type LabelFields = Pick<TaskLabel, 'name' | 'color'>

interface LabelFormProps {
  label?: TaskLabel
  inputRef?: RefObject<HTMLInputElement | null>
  action: string
  /**
   * The second argument holds the fields as they were when the form opened, which an update sends
   * along as its merge base. The promise should resolve to false on failure instead of rejecting,
   * because the form becomes usable again after the await.
   */
  onSave(label: LabelFields, mergeBase: LabelFields): Promise<boolean>
  onCancel?(): void
}

function LabelForm({ label, inputRef, action, onSave, onCancel }: LabelFormProps) {
  const { t } = useTranslation()
  // A snapshot, because the list reloads behind the form.
  const [initialFields] = useState<LabelFields>({ name: label?.name ?? '', color: label?.color ?? projectColors[0] })
  // The name and colour start from the snapshot and are independent afterwards, so a reloaded list
  // doesn't overwrite what the user is typing.
  const [name, setName] = useState(initialFields.name)
  const [color, setColor] = useState(initialFields.color)
  // A ref in addition to isBusy, because it changes immediately. A second Enter before the next
  // render would still see the old state.
  const isSaving = useRef(false)
  const [isBusy, setBusy] = useState(false)
  const localRef = useRef<HTMLInputElement>(null)
  // The form for new labels uses the dialog's ref, so that the dialog can focus it on opening. A
  // form for an existing label gets none and uses its own.
  const field = inputRef ?? localRef
  // The form for new labels has no onCancel and passes false here.
  const layer = useFieldLayer(onCancel !== undefined, () => onCancel?.())
  // Selects the name when an existing label is edited.
  const isExisting = label !== undefined
  useEffect(() => {
    if (isExisting) localRef.current?.select()
  }, [isExisting])

  const save = async () => {
    // Pressing Enter twice must not create two labels.
    if (!name.trim() || isSaving.current) return
    isSaving.current = true
    setBusy(true)
    continueTyping(field.current)
    // Text typed during the save is kept as the next label's name.
    if ((await onSave({ name, color }, initialFields)) && !label) setName((now) => (now === name ? '' : now))
    // Reset after failures too, so that saving can be repeated.
    isSaving.current = false
    setBusy(false)
  }
  return (
    <div {...layer} className="space-y-3">
      <div className="flex gap-2">
        <Input
          ref={field}
          value={name}
          placeholder={t('tasks.smart.labelName')}
          aria-label={t('tasks.smart.labelName')}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => void (event.key === 'Enter' && !isComposing(event.nativeEvent) && save())}
        />
        {onCancel && (
          <Button variant="ghost" onClick={onCancel}>
            {t('common.cancel')}
          </Button>
        )}
        <Button disabled={!name.trim()} busy={isBusy} onClick={save}>
          {action}
        </Button>
      </div>
      <ColorSwatches label={t('tasks.projectColor')} value={color} onChange={setColor} />
    </div>
  )
}

interface AssignLabelsDialogProps {
  store: TaskMetadataStore
  search?: string
  onManage(): void
  onClose(): void
}

/**
 * The search prop sets just the initial text. Changing it while the dialog is open has no effect
 * on the field.
 */
export function AssignLabelsDialog({ store, search: initialSearch = '', onManage, onClose }: AssignLabelsDialogProps) {
  const { t } = useTranslation()
  const [search, setSearch] = useState(initialSearch)
  const [busyId, setBusyId] = useState<string | null>(null)
  const searchField = useRef<HTMLInputElement>(null)
  const { metadata, tasks, setLabels } = store
  // Both sides are compared in lower case. An empty query is contained in every text, so all tasks
  // are found before the user types.
  const query = search.trim().toLocaleLowerCase()
  // The tasks are null while loading and "failed" after an error, and both give an empty list
  // here. The line break between title and description prevents matches across the two: "ab"
  // doesn't find a task with the title "a" and the description "b".
  const foundTasks = Array.isArray(tasks)
    ? tasks.filter((task) => `${task.title}\n${task.description ?? ''}`.toLocaleLowerCase().includes(query))
    : []
  return (
    <Dialog
      open
      onOpenChange={onClose}
      title={t('tasks.smart.assignLabels')}
      description={t('tasks.smart.hint')}
      initialFocus={searchField}
    >
      <Input
        ref={searchField}
        value={search}
        placeholder={t('tasks.smart.taskSearch')}
        aria-label={t('tasks.smart.taskSearch')}
        onChange={(event) => setSearch(event.target.value)}
      />
      {tasks === null && <Spinner label={t('common.loading')} className="mx-auto my-8 size-5" />}
      {tasks === 'failed' && <EmptyState failed title={t('tasks.smart.loadFailed')} />}
      {metadata.labels.length === 0 ? (
        <Button variant="outline" onClick={onManage} className="mt-4">
          {t('tasks.smart.newLabel')}
        </Button>
      ) : (
        foundTasks.slice(0, maxListed).map((task) => {
          // A task without labels may have no entry in the assignments.
          const assigned = metadata.assignments[task.id] ?? []
          return (
            <div key={task.id} className="border-line border-b py-2.5">
              <p className={clsx('truncate', isDone(task) && 'text-tertiary line-through')}>{titleText(task.title)}</p>
              <div className="mt-1.5 flex flex-wrap items-center gap-1.5">
                {metadata.labels.map(({ id, name, color }) => (
                  <LabelChip
                    key={id}
                    name={name}
                    color={color}
                    isChosen={assigned.includes(id)}
                    disabled={busyId !== null}
                    onPress={async () => {
                      // Disables the chips of all tasks until the change is stored, while the
                      // spinner appears just at this task. Otherwise a second press could start
                      // from the old list and undo the first change.
                      setBusyId(task.id)
                      const next = assigned.includes(id) ? assigned.filter((one) => one !== id) : [...assigned, id]
                      // Passes the previous list along with the new one. With x and y assigned,
                      // pressing x gives [y], and pressing z gives [x, y, z].
                      await setLabels(task.id, assigned, next)
                      setBusyId(null)
                    }}
                  />
                ))}
                {busyId === task.id && <Spinner className="size-3.5" />}
              </div>
            </div>
          )
        })
      )}
    </Dialog>
  )
}

interface LabelChipProps {
  name: string
  color: string
  isChosen: boolean
  disabled?: boolean
  onPress(): void
}

/**
 * Used here for assigning labels and in the filter panel for choosing them. A chosen chip is
 * filled with the label's colour, and its text class is derived from that colour to stay readable.
 * Otherwise the colour appears as a small dot. It is set as an inline style because it comes from
 * the data and has no class.
 */
export function LabelChip({ name, color, isChosen, disabled, onPress }: LabelChipProps) {
  return (
    <button
      type="button"
      aria-pressed={isChosen}
      disabled={disabled}
      onClick={onPress}
      style={isChosen ? { backgroundColor: color } : undefined}
      className={clsx(
        'inline-flex h-6 items-center gap-1.5 rounded-full border px-2.5 text-sm',
        isChosen ? ['border-transparent', contrastingTextClass(color)] : 'border-line text-secondary hover:bg-hover',
      )}
    >
      {isChosen ? (
        <Check className="size-3 stroke-3" />
      ) : (
        <span style={{ backgroundColor: color }} className="size-2 rounded-full" />
      )}
      {name}
    </button>
  )
}
