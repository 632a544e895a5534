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

interface TypedTextOptions {
  taskId: string
  field: 'title' | 'description'
  stored: string
  name: string
  /** Whether the list still contains the task. */
  isListed: boolean
  /** Another user has deleted the task, including all saved text. */
  isDeleted: boolean
  /** `base`: the merge base. Resolves to false on failure. */
  save(change: TaskChange, base: TaskChange): Promise<boolean>
}

/** Milliseconds: a description is saved after each typing pause, and at least every `maxDelay`. */
const delay = 1000
const maxDelay = 4000
/** Drafts with a pending save, which a reopened field continues to use. */
const running = new Map<string, Typing>()

/**
 * Stores the text on this device with every keystroke, and saves it when the field loses focus or is closed. Changes
 * by other users are merged in at once. Descriptions are also saved during typing.
 */
export function useTaskTextDraft({ taskId, field, stored, name, isListed, isDeleted, save }: TypedTextOptions) {
  const area = useRef<HTMLTextAreaElement>(null)
  const latest = useLatest({ stored, isListed, save })
  const [typing] = useState(() => running.get(`${taskId} ${field}`) ?? new Typing(taskId, field, stored, name))
  const [text, setText] = useState(typing.text)

  const caret = useRef<{ text: string; from: number; to: number } | null>(null)
  useLayoutEffect(() => {
    const before = caret.current
    caret.current = null
    if (!before || !area.current) return
    area.current.setSelectionRange(placeAfter(before.from, before.text, text), placeAfter(before.to, before.text, text))
  }, [text])

  const actions = useMemo(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let typedSince = 0
    let isComposing = false
    let hasSaved = false
    /**
     * Keeps the caret in place when a remote change is merged. The field must be updated synchronously: otherwise the
     * next keystroke would be based on the old text and undo the change.
     */
    const show = () => {
      const { current: element } = area
      if (element && element.value !== typing.text && document.activeElement === element) {
        caret.current = { text: element.value, from: element.selectionStart, to: element.selectionEnd }
      }
      setText(typing.text)
    }
    const follow = () => {
      // Changing the text would interrupt an IME composition.
      if (!isComposing && latest.current.isListed && typing.follow(latest.current.stored)) show()
    }
    const send: TypedTextOptions['save'] = (change, base) => latest.current.save(change, base)
    const commit = async () => {
      clearTimeout(timer)
      typedSince = 0
      if (await typing.save(send)) hasSaved = true
      flushSync(follow)
    }
    return {
      follow,
      commit,
      /** Resolves to true if something was saved since the field got the focus. */
      leave: async (): Promise<boolean> => {
        await commit()
        const isNew = hasSaved
        hasSaved = false
        return isNew
      },
      change: (next: string) => {
        typing.type(next)
        setText(next)
        if (field === 'title') return
        clearTimeout(timer)
        typedSince ||= Date.now()
        const wait = Math.min(delay, typedSince + maxDelay - Date.now())
        timer = setTimeout(() => !isComposing && void commit(), Math.max(0, wait))
      },
      onCompositionStart: () => {
        isComposing = true
      },
      onCompositionEnd: () => {
        isComposing = false
        follow()
      },
    }
  }, [typing, field])

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the server's text changes
  useLayoutEffect(() => actions.follow(), [stored, actions])
  useEffect(
    () =>
      transferredTextDraft.subscribe(() => {
        const taken = transferredTextDraft.get()
        if (taken?.taskId !== taskId || taken.field !== field) return
        typing.giveUp()
        setText(typing.text)
      }),
    [typing, taskId, field],
  )
  useEffect(() => () => void actions.commit(), [actions])
  useEffect(() => {
    if (!isDeleted) return
    typing.forgetSaved()
    void actions.commit()
  }, [isDeleted, typing, actions])

  return { text, area, ...actions }
}

class Typing {
  text: string
  private base: string
  private seen: string
  private hasTyped = false
  /** Another save was requested while one was pending. */
  private isWanted = false
  /** A rejected text, which the list may still show for a moment. */
  private refused: string | undefined
  /** Identifies this field to the server, which detects text that it has already received. */
  private writer: string
  private step: string

  constructor(
    private readonly taskId: string,
    private readonly field: TypedTextOptions['field'],
    stored: string,
    private readonly name: string,
  ) {
    // Restores text that couldn't be saved earlier.
    const kept = readTaskTextDraft({ taskId, field })
    this.text = kept?.text ?? stored
    this.base = kept?.base ?? stored
    this.seen = this.base
    this.writer = kept?.writer ?? `${randomUuid()} 1`
    this.step = kept?.step ?? nextWriteStamp()
  }

  type(text: string): void {
    this.text = text
    this.step = nextWriteStamp()
    this.hasTyped = true
    this.keep()
  }

  /** Marks all text written here as unsaved. */
  forgetSaved(): void {
    if (this.hasTyped) this.base = ''
  }

  /** Discards the draft after its text was moved elsewhere. */
  giveUp(): void {
    this.text = this.base
    this.hasTyped = false
  }

  /** Merges the server's text. Returns true if the draft changed. */
  follow(stored: string): boolean {
    // During a save it is unknown whether `stored` includes the sent text; a value seen before is outdated.
    if (this.isUnderWay || stored === this.seen || stored === this.refused) return false
    this.seen = stored
    this.refused = undefined
    if (stored === this.base) return false
    const before = this.text
    const isUntouched = before === this.base
    this.text = isUntouched ? stored : mergeTexts(this.base, before, stored)
    if (this.text !== before) this.step = nextWriteStamp()
    this.base = stored
    // Needs a new writer id, because the text may become equal to one that was sent before.
    const [field = '', count = 0] = this.writer.split(' ')
    this.writer = `${field} ${Number(count) + 1}`
    this.keep()
    return this.text !== before
  }

  /** Resolves to true if the text was saved or queued. After a failure it stays in the field. */
  async save(send: TypedTextOptions['save']): Promise<boolean> {
    const { field, text, base, writer, step } = this
    this.isWanted = this.isUnderWay
    if (this.isWanted || text === base) return false
    if (this.field === 'title' && !text.trim()) {
      this.type(base)
      return false
    }
    running.set(this.place, this)
    const sent = field === 'description' ? text : text.trim()
    const isSaved = await send(toTaskChange({ field, text: sent, writer, step }), { [field]: base }).finally(() =>
      running.delete(this.place),
    )
    if (isSaved) this.base = text
    this.refused = isSaved ? undefined : sent
    this.keep()
    if (this.isWanted) await this.save(send)
    return isSaved
  }

  private get isUnderWay(): boolean {
    return running.get(this.place) === this
  }

  private get place(): string {
    return `${this.taskId} ${this.field}`
  }

  private keep(): void {
    const { taskId, field, name, text, base, writer, step } = this
    if (text === base) dropTaskTextDraft({ taskId, field })
    else saveTaskTextDraft({ taskId, field, name, text, base, writer, step })
  }
}

function placeAfter(place: number, before: string, after: string): number {
  const changes = textChanges(before, after).reverse()
  return changes.reduce((at, { from, to, insert }) => {
    if (to > place || (from === to && from === place)) return at
    return at + insert.length - (to - from)
  }, place)
}
