/*
 * Lets the user type a task and sends it to the inbox, keeping the text in a local store until it
 * has been handed over. On opening, the fields come either from the selected text or from an
 * unsent draft of the same space. Typing stores the draft again under one record id. Saving parses
 * the title, stores the draft together with its idempotency key, and then waits briefly for the
 * server. A quick failure keeps the dialog open with its text; a late one puts the draft back into
 * the store.
 */
import { Check, Inbox } from 'lucide-react'
import { type ChangeEvent, useEffect, useMemo, useRef, useState } from 'react'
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
import { refusalText, useCurrentSpace } from '@/workspace/workspaces'
import { PriorityFlag, taskPriorities } from '../rows/statusAndPriority'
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
  /** The source's text is no longer selected, and may have nothing to do with the task. */
  isDeselected: boolean
  onClose(): void
}

/**
 * Used only when the source has no title. Types without an entry here get the text
 * 'tasks.capture.anywhere'.
 */
const sourceLabels: Partial<Record<string, TextKey>> = {
  note: 'tasks.capture.currentNote',
  diary: 'tasks.capture.currentDiary',
  selection: 'tasks.capture.pageSelection',
}

const store = openUnsentStore<UnsentCapture>('task-captures')
/** Milliseconds to wait for the server before the dialog closes. The task is already listed in the inbox by then. */
const maxWait = 1000

/** Captures a task quickly; project and schedule can be set later. */
export function TaskCaptureDialog({ source: initialSource, isDeselected, onClose }: TaskCaptureDialogProps) {
  const { t } = useTranslation()
  const selected = initialSource.text.trim()
  // Text that is still selected starts a new capture and leaves older drafts in the store. With no
  // selection, or one that has since been given up, an unsent draft is continued if there is one.
  // This sits in a state initializer because taking over a draft changes the store and must not
  // happen again on each render.
  const [unsent] = useState(() => (selected && !isDeselected ? undefined : takeOverUnsentCapture()))
  // A continued draft keeps its id, so that saving overwrites its record instead of adding a
  // second one.
  const [recordId] = useState(() => unsent?.id ?? randomUuid())
  const [source, setSource] = useState(unsent?.content.source ?? initialSource)
  const [title, setTitle] = useState(() => unsent?.content.title ?? titleFrom(selected))
  // The selection is repeated in the details only if the title can't hold it as it is: when it is
  // longer than maxTitleLength or has a line break. A short single line fills the title alone.
  const [description, setDescription] = useState(
    () => unsent?.content.description ?? (selected.length > maxTitleLength || /\n/.test(selected) ? selected : ''),
  )
  const [priority, setPriority] = useState<TaskPriority>(unsent?.content.priority ?? 2)
  const [staysOpen, setStaysOpen] = useState(false)
  // Fixed on opening, so that the draft stays with the space in which it was started.
  const [workspaceId] = useState(getCurrentWorkspace)
  const space = useCurrentSpace()
  const { isBusy: isSaving, error, send } = useSending()
  /** Keeps the idempotency key until the content changes, so that a retry creates no duplicate. */
  const attempt = useRef(unsent?.content.attempt ?? { content: '', clientKey: '' })
  const titleField = useRef<HTMLInputElement>(null)
  // The dialog selects the title, so that typing replaces it. One that was typed earlier is continued.
  useEffect(() => {
    if (!unsent) return
    const end = unsent.content.title.length
    const frame = requestAnimationFrame(() => titleField.current?.setSelectionRange(end, end))
    return () => cancelAnimationFrame(frame)
  }, [unsent])

  // Serves only the chips that show what was recognized. Saving parses the trimmed title again.
  const parsed = useMemo(() => parseQuickCapture(title), [title])
  const recognizedParts = parsed.recognizedRanges
    .map(({ start, end }) => title.slice(start, end).trim())
    .filter((part) => part !== '')

  // Callers pass the new values in `changes`, because the state variables still hold the old ones
  // until the next render. A draft whose title and details are both blank is deleted, so that
  // emptying the fields leaves nothing to continue later.
  const storeDraft = (changes: Partial<UnsentCapture> = {}): UnsentCapture => {
    const draft = { workspaceId, title, description, priority, source, attempt: attempt.current, ...changes }
    if (draft.title.trim() || draft.description.trim()) store.save(recordId, draft)
    else store.delete(recordId)
    return draft
  }

  const changeTitle = ({ target: { value: next }, nativeEvent }: ChangeEvent<HTMLInputElement>) => {
    setTitle(next)
    // True if the whole title was replaced or cleared. Typing "B" over a selected "Buy milk" gives
    // the value "B" and the inserted data "B"; adding "B" at the end gives "Buy milkB", which
    // differs from the data.
    const isReplaced = next === '' || next === (nativeEvent as InputEvent).data
    if (!isReplaced || !isDeselected || !source.text) {
      storeDraft({ title: next })
      return
    }
    // Typing over text that is no longer selected starts an unrelated task, so the link to the
    // source goes too. The details are cleared only while they still equal the source's text;
    // edited ones stay.
    const withoutText = { source: globalSource(), description: description === source.text ? '' : description }
    setSource(withoutText.source)
    setDescription(withoutText.description)
    storeDraft({ title: next, ...withoutText })
  }

  const save = async (typedTitle: string) => {
    const { taskPatch, cleanTitle, reminderOffsets } = parseQuickCapture(typedTitle)
    // The capture has no field for a repeat rule. A repeating task therefore keeps the full typed
    // title, including the words for the rule, and is sent without reminders.
    const repeats = taskPatch.repeatRule !== undefined
    const content = JSON.stringify([typedTitle, description, priority, source])
    // Pressing save again after a failure with nothing changed sends the same key; changing the
    // priority in between gives a new one. isPendingCapture in inbox.ts recognizes captures by the
    // prefix `capture:`.
    if (attempt.current.content !== content) attempt.current = { content, clientKey: `capture:${randomUuid()}` }
    // Must follow the choice of the key and precede sending, so that the stored draft contains the
    // key and a retry after reopening uses it again.
    const draft = storeDraft()
    try {
      const { dueDate, dueAt } = taskPatch
      const { text: excerpt, ...sourceFields } = source
      const capture = {
        title: (!repeats && cleanTitle) || typedTitle,
        description,
        priority,
        ...(dueDate && { dueDate }),
        ...(dueAt && { dueAt }),
        ...sourceFields,
        excerpt,
        clientKey: attempt.current.clientKey,
      }
      const notifyInbox = ({ task, count }: Captured) =>
        notifyTaskInboxChanged({ taskId: task?.id ?? capture.clientKey, count })
      const sending = captureToTaskInbox(capture, repeats ? [] : reminderOffsets)
      // An answer after 300 ms is used directly. With one that takes 1500 ms, the wait ends first,
      // at 1000 ms, and `answer` is empty. A failure within that second rejects here and goes to
      // the catch below, before the draft is deleted.
      const answer = await Promise.race([sending, wait(maxWait)])
      store.delete(recordId)
      // The same text again is another task.
      attempt.current = { content: '', clientKey: '' }
      if (answer) notifyInbox(answer)
      else {
        sending.then(notifyInbox, (error) => {
          // The draft was already deleted when the wait ended. It gets a new id because a dialog
          // that stayed open may by now have stored the next task under `recordId`. Its attempt is
          // still included, so a retry sends the same key.
          store.save(randomUuid(), draft)
          toast.error(refusalText(error, t('tasks.capture.failed')))
        })
      }
      toast.success(t('tasks.capture.saved'))
      if (!staysOpen) {
        onClose()
        return
      }
      // For the next task, only the text and its source are reset; the chosen priority stays.
      setTitle('')
      setDescription('')
      setSource(globalSource())
      titleField.current?.focus()
    } catch (error) {
      console.error('[TaskQuickCapture] capture failed', error)
      // Passed on to `send`, whose `error` is displayed below the fields.
      throw new Error(refusalText(error, t('tasks.capture.failed')))
    }
  }

  const submit = () => {
    const typedTitle = title.trim()
    // Enter in the title field also gets here, past the button's own disabled state, so blank
    // titles and a second save are stopped here.
    if (typedTitle && !isSaving) void send(() => save(typedTitle))
  }

  const sourceLabel = source.sourceTitle || t(sourceLabels[source.sourceType] ?? 'tasks.capture.anywhere')
  const chipClass = 'inline-flex items-center gap-1 rounded-full bg-accent-muted px-2 py-0.5 text-accent-strong text-sm'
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
          {space.hasOtherSpaces && (
            <span className="block text-primary">
              <IconText text={space.icon} /> {space.name}
            </span>
          )}
        </>
      }
      initialFocus={titleField}
      data-task-capture-dialog
      data-swipe-blocker
      footer={
        <>
          <Checkbox
            label={t('tasks.capture.keepOpen')}
            checked={staysOpen}
            onCheckedChange={setStaysOpen}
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
              ref={titleField}
              id={id}
              value={title}
              placeholder={t('tasks.capture.taskPlaceholder')}
              onChange={changeTitle}
              onKeyDown={(event) => {
                // While an input method is composing text, Enter confirms the composition and must
                // not save the task.
                if (event.key === 'Enter' && !isComposing(event.nativeEvent)) submit()
              }}
            />
          )}
        </Field>
        {(source.text || recognizedParts.length > 0) && (
          <p className="flex flex-wrap gap-1.5">
            {source.text && (
              <span className={chipClass}>
                <Check className="size-3" />
                {t('tasks.capture.selected')}
              </span>
            )}
            {recognizedParts.map((part) => (
              <span key={part} className={chipClass}>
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
                storeDraft({ description: event.target.value })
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
function takeOverUnsentCapture(): UnsentRecord<UnsentCapture> | undefined {
  const current = getCurrentWorkspace()
  // Spaces and open windows are filtered out first because takeOver claims a record, and a draft
  // that belongs elsewhere must not be claimed. findLast goes backwards and stops at the first
  // record it obtains, leaving older ones alone. Drafts without a space id count as personal.
  return store
    .list()
    .filter(
      ({ page, content: draft }) => !isOtherPageOpen(page) && (draft.workspaceId ?? personalWorkspace) === current,
    )
    .findLast((record) => store.takeOver(record))
}
