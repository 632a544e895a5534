import { Check, Inbox } from 'lucide-react'
import { useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TaskPriority } from '@/api/routes/tasks'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import type { TextKey } from '@/i18n'
import { isComposing } from '@/lib/isComposing'
import { randomUuid } from '@/lib/randomUuid'
import { wait } from '@/lib/wait'
import { isOtherPageOpen, openUnsentStore, type UnsentRecord } from '@/offline'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { type CaptureSource, notifyTaskInboxChanged } from '@/shell/taskCapture'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, Field } from '@/ui/Field'
import { IconText } from '@/ui/IconText'
import { Input } from '@/ui/Input'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Textarea } from '@/ui/Textarea'
import { refusalText, useShownSpace } from '@/workspace/workspaces'
import { PriorityFlag, taskPriorities } from '../rows/marks'
import { type Captured, captureToTaskInbox } from './inbox'
import { parseQuickCapture } from './parser'
import { globalSource, maxTitleLength, titleFrom } from './selectedText'
import '../texts'

interface UnsentCapture {
  /** The space in which the text was typed; it is never shown in another one. Missing in older records. */
  workspaceId?: string
  title: string
  description: string
  priority: TaskPriority
  source: CaptureSource
  /** The content that was sent last, and its idempotency key. */
  attempt: { content: string; clientKey: string }
}

interface TaskCaptureDialogProps {
  source: CaptureSource
  /** The text was selected earlier; the title is preselected so that typing replaces it. */
  isOld: boolean
  onClose(): void
}

/** Labels for sources without a title. */
const sourceLabels: Partial<Record<string, TextKey>> = {
  note: 'tasks.capture.currentNote',
  diary: 'tasks.capture.currentDiary',
  selection: 'tasks.capture.pageSelection',
}

const store = openUnsentStore<UnsentCapture>('task-captures')
/** Milliseconds to wait for the server before the dialog closes. The task is already listed in the inbox by then. */
const patience = 1000

/** Captures a task quickly; project and schedule can be set later. */
export function TaskCaptureDialog({ source: opened, isOld, onClose }: TaskCaptureDialogProps) {
  const { t } = useTranslation()
  const selected = opened.text.trim()
  const [unsent] = useState(() => (selected && !isOld ? undefined : findUnsent()))
  const [keptAs] = useState(() => unsent?.id ?? randomUuid())
  const [source, setSource] = useState(unsent?.content.source ?? opened)
  const [title, setTitle] = useState(() => unsent?.content.title ?? titleFrom(selected))
  const [description, setDescription] = useState(
    () => unsent?.content.description ?? (selected.length > maxTitleLength || /\n/.test(selected) ? selected : ''),
  )
  const [priority, setPriority] = useState<TaskPriority>(unsent?.content.priority ?? 2)
  const [keepsOpen, setKeepsOpen] = useState(false)
  const [workspaceId] = useState(getCurrentWorkspace)
  const space = useShownSpace()
  const { isBusy: isSaving, error, send } = useSending()
  /** Keeps the idempotency key until the content changes, so that a retry creates no duplicate. */
  const attempt = useRef(unsent?.content.attempt ?? { content: '', clientKey: '' })
  const field = useRef<HTMLInputElement>(null)
  useEffect(() => {
    if (isOld && !unsent) field.current?.select()
  }, [isOld, unsent])

  const parse = useMemo(() => parseQuickCapture(title), [title])
  const understood = parse.recognizedRanges
    .map(({ start, end }) => title.slice(start, end).trim())
    .filter((part) => part !== '')

  const keep = (typed: { title?: string; description?: string } = {}): UnsentCapture => {
    const words = { workspaceId, title, description, priority, source, attempt: attempt.current, ...typed }
    if (words.title.trim() || words.description.trim()) store.save(keptAs, words)
    else store.delete(keptAs)
    return words
  }

  const save = async (typed: string) => {
    const { taskPatch, cleanTitle, reminderOffsets } = parseQuickCapture(typed)
    const repeats = taskPatch.repeatRule !== undefined
    const content = JSON.stringify([typed, description, priority, source])
    if (attempt.current.content !== content) attempt.current = { content, clientKey: `capture:${randomUuid()}` }
    const draft = keep()
    try {
      const { dueDate, dueAt } = taskPatch
      const { text: excerpt, ...from } = source
      const capture = {
        title: (!repeats && cleanTitle) || typed,
        description,
        priority,
        ...(dueDate && { dueDate }),
        ...(dueAt && { dueAt }),
        ...from,
        excerpt,
        clientKey: attempt.current.clientKey,
      }
      const notify = ({ task, count }: Captured) =>
        notifyTaskInboxChanged({ taskId: task?.id ?? capture.clientKey, count })
      const sending = captureToTaskInbox(capture, repeats ? [] : reminderOffsets)
      const answer = await Promise.race([sending, wait(patience)])
      store.delete(keptAs)
      if (answer) notify(answer)
      else {
        sending.then(notify, (error) => {
          store.save(randomUuid(), draft)
          toast.error(refusalText(error, t('tasks.capture.failed')))
        })
      }
      toast.success(t('tasks.capture.saved'))
      if (!keepsOpen) {
        onClose()
        return
      }
      setTitle('')
      setDescription('')
      setSource(globalSource())
      field.current?.focus()
    } catch (error) {
      console.error('[TaskQuickCapture] capture failed', error)
      throw new Error(refusalText(error, t('tasks.capture.failed')))
    }
  }

  const submit = () => {
    const typed = title.trim()
    if (typed && !isSaving) void send(() => save(typed))
  }

  const sourceLabel = source.sourceTitle || t(sourceLabels[source.sourceType] ?? 'tasks.capture.anywhere')
  const chip = 'inline-flex items-center gap-1 rounded-full bg-accent-muted px-2 py-0.5 text-accent-strong text-sm'
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={!isSaving}
      icon={<Inbox />}
      title={t('tasks.quickCaptureToInbox')}
      description={
        <>
          {t('tasks.capture.subtitle')}
          {space.hasOthers && (
            <span className="block text-primary">
              <IconText text={space.icon} /> {space.name}
            </span>
          )}
        </>
      }
      initialFocus={field}
      data-task-capture-dialog
      data-swipe-blocker
      footer={
        <>
          <Checkbox
            label={t('tasks.capture.keepOpen')}
            checked={keepsOpen}
            onCheckedChange={setKeepsOpen}
            className="mr-auto"
          />
          <kbd className="ui-key max-md:hidden">Ctrl/⌘ + Shift + A</kbd>
          <Button busy={isSaving} disabled={!title.trim()} onClick={submit}>
            {t('tasks.capture.save')}
          </Button>
        </>
      }
    >
      <div className="space-y-4">
        <Field label={t('tasks.capture.task')}>
          {(id) => (
            <Input
              ref={field}
              id={id}
              value={title}
              placeholder={t('tasks.capture.taskPlaceholder')}
              onChange={(event) => {
                setTitle(event.target.value)
                keep({ title: event.target.value })
              }}
              onKeyDown={(event) => {
                if (event.key === 'Enter' && !isComposing(event.nativeEvent)) submit()
              }}
            />
          )}
        </Field>
        {(source.text || understood.length > 0) && (
          <p className="flex flex-wrap gap-1.5">
            {source.text && (
              <span className={chip}>
                <Check className="size-3" />
                {t('tasks.capture.selected')}
              </span>
            )}
            {understood.map((part) => (
              <span key={part} className={chip}>
                {part}
              </span>
            ))}
          </p>
        )}
        <Field label={t('tasks.capture.details')}>
          {(id) => (
            <Textarea
              id={id}
              rows={5}
              value={description}
              placeholder={t('tasks.capture.detailsPlaceholder')}
              onChange={(event) => {
                setDescription(event.target.value)
                keep({ description: event.target.value })
              }}
            />
          )}
        </Field>
        <div className="grid grid-cols-[1fr_auto] items-end gap-4">
          <div className="min-w-0">
            <p className="text-secondary">{t('tasks.capture.source')}</p>
            <p title={sourceLabel} className="mt-1 truncate">
              {sourceLabel}
            </p>
          </div>
          <SegmentedChoice
            label={t('tasks.priority')}
            value={String(priority)}
            options={[...taskPriorities].reverse().map(({ value, labelKey }) => ({
              value: String(value),
              label: t(labelKey),
              icon: <PriorityFlag priority={value} />,
            }))}
            onChange={(value) => setPriority(Number(value) as TaskPriority)}
          />
        </div>
        <ErrorLine text={error} />
      </div>
    </Dialog>
  )
}

/** The latest unsent text of this space, unless another open window is editing it. */
function findUnsent(): UnsentRecord<UnsentCapture> | undefined {
  const current = getCurrentWorkspace()
  return store
    .list()
    .filter(
      ({ page, content: draft }) => !isOtherPageOpen(page) && (draft.workspaceId ?? personalWorkspace) === current,
    )
    .findLast((left) => store.takeOver(left))
}
