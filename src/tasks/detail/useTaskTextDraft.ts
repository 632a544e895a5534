import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { TaskChange } from '@/api/routes/tasks'
import { nextWriteStamp } from '@/api/writeStamps'
import { randomUuid } from '@/lib/randomUuid'
import { textChanges } from '@/lib/textChanges'
import { mergeTexts } from '@/lib/threeWayMerge'
import { useLatest } from '@/lib/useLatest'
import {
  dropTaskTextDraft,
  readTaskTextDraft,
  saveTaskTextDraft,
  toTaskChange,
  transferredTextDraft,
} from '../offline/taskTextDrafts'

interface TextDraftOptions {
  taskId: string
  field: 'title' | 'description'
  stored: string
  title: string
  /** Whether the list still contains the task. */
  isListed: boolean
  isDeleted: boolean
  /** `base`: the merge base. Resolves to false on failure. */
  save(change: TaskChange, base: TaskChange): Promise<boolean>
}

/** Milliseconds: a description is saved after each typing pause, and at least every `maxDelay` between two words. */
const delay = 1000
const maxDelay = 4000
/** Drafts with a pending save, which a reopened field continues to use. */
const saving = new Map<string, Draft>()

/**
 * Stores the text on this device with every keystroke, and saves it when the field loses focus or is closed. Changes
 * by other users are merged in at once. Descriptions are also saved during typing.
 */
export function useTaskTextDraft({ taskId, field, stored, title, isListed, isDeleted, save }: TextDraftOptions) {
  const textarea = useRef<HTMLTextAreaElement>(null)
  const latest = useLatest({ stored, isListed, save })
  const [draft] = useState(() => saving.get(`${taskId} ${field}`) ?? new Draft(taskId, field, stored, title))
  const [text, setText] = useState(draft.text)

  const caret = useRef<{ text: string; from: number; to: number } | null>(null)
  useLayoutEffect(() => {
    const before = caret.current
    caret.current = null
    if (!before || !textarea.current) return
    textarea.current.setSelectionRange(
      mapPosition(before.from, before.text, text),
      mapPosition(before.to, before.text, text),
    )
  }, [text])

  const actions = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let typedSince = 0
    let isComposing = false
    let hasSaved = false
    /** Shows merged text and keeps the caret. Call synchronously, or the next keystroke undoes the merge. */
    const show = () => {
      const { current: element } = textarea
      if (element && element.value !== draft.text && document.activeElement === element) {
        caret.current = { text: element.value, from: element.selectionStart, to: element.selectionEnd }
      }
      setText(draft.text)
    }
    const mergeServerText = () => {
      // Changing the text would interrupt an IME composition.
      if (!isComposing && latest.current.isListed && draft.mergeServerText(latest.current.stored)) show()
    }
    const send: TextDraftOptions['save'] = (change, base) => latest.current.save(change, base)
    const commit = async () => {
      clearTimeout(timer)
      typedSince = 0
      if (await draft.save(send)) hasSaved = true
      flushSync(mergeServerText)
    }
    const commitLater = () => {
      clearTimeout(timer)
      typedSince ||= Date.now()
      // Some input methods keep the last word open until the next one.
      const wait = isComposing ? maxDelay : Math.min(delay, typedSince + maxDelay - Date.now())
      timer = setTimeout(() => void commit(), Math.max(0, wait))
    }
    return {
      mergeServerText,
      commit,
      /** Resolves to true if something was saved since the field got the focus. */
      commitOnBlur: async (): Promise<boolean> => {
        await commit()
        const wasSaved = hasSaved
        hasSaved = false
        return wasSaved
      },
      change: (next: string) => {
        draft.type(next)
        setText(next)
        if (field === 'description') commitLater()
      },
      onCompositionStart: () => {
        isComposing = true
      },
      onCompositionEnd: () => {
        isComposing = false
        mergeServerText()
        if (typedSince) commitLater()
      },
    }
  }, [draft, field])

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the server's text changes
  useLayoutEffect(() => actions.mergeServerText(), [stored, actions])
  useEffect(
    () =>
      transferredTextDraft.subscribe(() => {
        const transferred = transferredTextDraft.get()
        if (transferred?.taskId !== taskId || transferred.field !== field) return
        draft.discard()
        setText(draft.text)
      }),
    [draft, taskId, field],
  )
  useEffect(() => () => void actions.commit(), [actions])
  useEffect(() => {
    if (!isDeleted) return
    draft.markUnsaved()
    void actions.commit()
  }, [isDeleted, draft, actions])

  return { text, textarea, ...actions }
}

/** The text of a field and its merge base. Outlives the field while a save is pending. */
class Draft {
  text: string
  private base: string
  private lastServerText: string
  private hasTyped = false
  /** Another save was requested while one was pending. */
  private isSaveRequested = false
  /** A rejected text, which the list may still show for a moment. */
  private rejectedText: string | undefined
  /** Identifies this field to the server, which detects text that it has already received. */
  private writer: string
  private writeStamp: string

  constructor(
    private readonly taskId: string,
    private readonly field: TextDraftOptions['field'],
    stored: string,
    private readonly title: string,
  ) {
    // Restores text that couldn't be saved earlier.
    const storedDraft = readTaskTextDraft({ taskId, field })
    this.text = storedDraft?.text ?? stored
    this.base = storedDraft?.base ?? stored
    this.lastServerText = this.base
    this.writer = storedDraft?.writer ?? `${randomUuid()} 1`
    this.writeStamp = storedDraft?.step ?? nextWriteStamp()
  }

  type(text: string): void {
    this.text = text
    this.writeStamp = nextWriteStamp()
    this.hasTyped = true
    this.persist()
  }

  /** Makes typed text differ from its merge base, so that the next `save` sends it again. */
  markUnsaved(): void {
    if (this.hasTyped) this.base = ''
  }

  /** Discards the draft after its text was moved elsewhere. */
  discard(): void {
    this.text = this.base
    this.hasTyped = false
  }

  /** Merges the server's text. Returns true if the draft changed. */
  mergeServerText(stored: string): boolean {
    // During a save it is unknown whether `stored` includes the sent text; a value seen before is outdated.
    if (this.isSaving || stored === this.lastServerText || stored === this.rejectedText) return false
    this.lastServerText = stored
    this.rejectedText = undefined
    if (stored === this.base) return false
    const before = this.text
    const isUntouched = before === this.base
    this.text = isUntouched ? stored : mergeTexts(this.base, before, stored)
    if (this.text !== before) this.writeStamp = nextWriteStamp()
    this.base = stored
    // Needs a new writer id, because the text may become equal to one that was sent before.
    const [id = '', count = 0] = this.writer.split(' ')
    this.writer = `${id} ${Number(count) + 1}`
    this.persist()
    return this.text !== before
  }

  /** Resolves to true if the text was saved or queued. After a failure it stays in the field. */
  async save(send: TextDraftOptions['save']): Promise<boolean> {
    const { field, text, base, writer, writeStamp } = this
    this.isSaveRequested = this.isSaving
    if (this.isSaveRequested || text === base) return false
    if (this.field === 'title' && !text.trim()) {
      this.type(base)
      return false
    }
    saving.set(this.key, this)
    const sent = field === 'description' ? text : text.trim()
    const isSaved = await send(toTaskChange({ field, text: sent, writer, step: writeStamp }), {
      [field]: base,
    }).finally(() => saving.delete(this.key))
    if (isSaved) this.base = text
    this.rejectedText = isSaved ? undefined : sent
    this.persist()
    if (this.isSaveRequested) await this.save(send)
    return isSaved
  }

  private get isSaving(): boolean {
    return saving.get(this.key) === this
  }

  private get key(): string {
    return `${this.taskId} ${this.field}`
  }

  private persist(): void {
    const { taskId, field, title, text, base, writer, writeStamp } = this
    if (text === base) dropTaskTextDraft({ taskId, field })
    else saveTaskTextDraft({ taskId, field, name: title, text, base, writer, step: writeStamp })
  }
}

function mapPosition(position: number, before: string, after: string): number {
  const changes = textChanges(before, after).reverse()
  return changes.reduce((mapped, { from, to, insert }) => {
    if (to > position || (from === to && from === position)) return mapped
    return mapped + insert.length - (to - from)
  }, position)
}
