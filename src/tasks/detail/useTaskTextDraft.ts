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
  /** What the task is called. */
  name: string
  /** Whether the list still has the task. */
  isListed: boolean
  /** Others have deleted it, and with it all that was saved. */
  isGone: boolean
  /** `base`: what the text was made of. false: it failed. */
  save(change: TaskChange, base: TaskChange): Promise<boolean>
}

/** A description leaves at each pause, and every few seconds without one. */
const delay = 1000
const maxDelay = 4000
/** Whoever comes back to a field before its text has arrived goes on with the same one. */
const underWay = new Map<string, Typing>()

/**
 * A text that is kept with every key, and saved whenever somebody leaves it: for another field, another task, another
 * screen, or for good. What others write in it shows at once. A description is saved while it is typed, too.
 */
export function useTaskTextDraft({ taskId, field, stored, name, isListed, isGone, save }: TypedTextOptions) {
  const area = useRef<HTMLTextAreaElement>(null)
  const latest = useLatest({ stored, isListed, save })
  const [typing] = useState(() => underWay.get(`${taskId} ${field}`) ?? new Typing(taskId, field, stored, name))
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
     * Others' words don't carry the caret away. They have to be in the field before this task ends: the next key makes
     * its text of what stands there, and would take them away again.
     */
    const show = () => {
      const { current: element } = area
      if (element && element.value !== typing.text && document.activeElement === element) {
        caret.current = { text: element.value, from: element.selectionStart, to: element.selectionEnd }
      }
      setText(typing.text)
    }
    const follow = () => {
      // A word that is still being composed would fall apart.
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
      /** true: something was saved since somebody came to the field. */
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

  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever the server's text is another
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
    if (!isGone) return
    typing.forgetSaved()
    void actions.commit()
  }, [isGone, typing, actions])

  return { text, area, ...actions }
}

/** What is typed, beside the text that it was made of. */
class Typing {
  text: string
  private base: string
  private seen: string
  private hasTyped = false
  /** Somebody wanted to save while the last text was under way. */
  private isWanted = false
  /** What was refused still stands in the list for a moment. */
  private refused: string | undefined
  private writer: string
  /** When this text was written. */
  private step: string

  constructor(
    private readonly taskId: string,
    private readonly field: TypedTextOptions['field'],
    stored: string,
    private readonly name: string,
  ) {
    // What could not be saved the last time is there again.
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

  /** All that was written here is to be saved anew. */
  forgetSaved(): void {
    if (this.hasTyped) this.base = ''
  }

  /** The words have found another place. */
  giveUp(): void {
    this.text = this.base
    this.hasTyped = false
  }

  /** true: the text is another one by that. */
  follow(stored: string): boolean {
    // What is on its way may be part of it already, or not yet; and what was seen before is no answer to it.
    if (this.isUnderWay || stored === this.seen || stored === this.refused) return false
    this.seen = stored
    this.refused = undefined
    if (stored === this.base) return false
    const before = this.text
    const isUntouched = before === this.base
    this.text = isUntouched ? stored : mergeTexts(this.base, before, stored)
    if (this.text !== before) this.step = nextWriteStamp()
    this.base = stored
    // It may say again what it said before.
    const [field = '', count = 0] = this.writer.split(' ')
    this.writer = `${field} ${Number(count) + 1}`
    this.keep()
    return this.text !== before
  }

  /** true: the server, or the queue, has something new. What failed stays in the field. */
  async save(send: TypedTextOptions['save']): Promise<boolean> {
    const { field, text, base, writer, step } = this
    this.isWanted = this.isUnderWay
    if (this.isWanted || text === base) return false
    if (this.field === 'title' && !text.trim()) {
      this.type(base)
      return false
    }
    underWay.set(this.place, this)
    const sent = field === 'description' ? text : text.trim()
    const isSaved = await send(toTaskChange({ field, text: sent, writer, step }), { [field]: base }).finally(() =>
      underWay.delete(this.place),
    )
    if (isSaved) this.base = text
    this.refused = isSaved ? undefined : sent
    this.keep()
    if (this.isWanted) await this.save(send)
    return isSaved
  }

  private get isUnderWay(): boolean {
    return underWay.get(this.place) === this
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
