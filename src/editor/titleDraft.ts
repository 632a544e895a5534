import { mergeTexts } from '@/lib/threeWayMerge'
import type { TitleHandle } from '@/ui/TitleField'
import type { EditorUpdate } from './saveContract'

export interface TitleDraftField {
  /** null while no field is shown. */
  read(): string | null
  write(title: string): void
  /** An IME composition is active: the text is unfinished. */
  isComposing(): boolean
}

export interface HalfWord {
  word: string
  /** The merge base, without this word. */
  base: string
}

export const createTitleHandle = (): TitleHandle => ({ input: { current: null }, isComposing: { current: false } })

export function titleDraftField({ input, isComposing }: TitleHandle): TitleDraftField {
  return {
    read() {
      const title = input.current?.value ?? null
      // A title of spaces counts as empty.
      return title?.trim() === '' ? '' : title
    },
    write(title) {
      if (input.current) writeAroundCaret(input.current, title)
    },
    isComposing: () => isComposing.current,
  }
}

function writeAroundCaret(area: HTMLTextAreaElement, title: string): void {
  const { value, selectionStart, selectionEnd } = area
  area.value = title
  if (document.activeElement !== area) return
  area.setSelectionRange(mapTextOffset(value, selectionStart, title), mapTextOffset(value, selectionEnd, title))
}

/** Maps an offset in a text to the same position in its new version. */
export function mapTextOffset(text: string, at: number, next: string): number {
  const [before, behind] = [text.slice(0, at), text.slice(at)]
  const isStill = next.startsWith(before)
  if (isStill && /\S$/.test(before) && !/^\S/.test(next.slice(at))) return at
  if (next.endsWith(behind)) return next.length - behind.length
  if (isStill) return at
  const word = /\S*\s*$/.exec(before)?.[0] ?? ''
  const found = next.lastIndexOf(word)
  return found === -1 ? next.length : found + word.length
}

/**
 * The edited title of a note. Remote changes of the title are merged into the field while the user types. Every title
 * is sent with its merge base, so that it doesn't overwrite newer changes.
 */
export class TitleDraft {
  /** Merge base of the field: the note's title, or the title emitted last. */
  private base: string
  /** A new title of the note that isn't merged into the field yet. */
  private news: string | null = null
  /** The last, unfinished word, if another user has added the same one. When completed, it is a different word. */
  private half: HalfWord | null = null

  constructor(
    private readonly field: TitleDraftField,
    private ofNote: string,
  ) {
    this.base = ofNote
  }

  noteChanged(title: string): void {
    if (title === this.ofNote) return
    this.ofNote = title
    this.news = title
    this.takeNews()
  }

  /** Merges the new title into the field. Postponed during an IME composition until the text is next read. */
  private takeNews(): void {
    const { news, base, field } = this
    if (news === null || field.isComposing()) return
    const typed = field.read() ?? base
    const grownFrom = this.baseOf(typed)
    const joined = typed === base ? news : mergeTexts(grownFrom, typed, news)
    if (typed !== base) this.half = findHalfWord(typed, news, grownFrom)
    // Keeps the trailing space before the next word.
    const title = typed !== base && /\s$/.test(typed) && !/\s$/.test(joined) ? `${joined} ` : joined
    if (title !== typed) field.write(title)
    this.base = news
    this.news = null
  }

  private baseOf(title: string): string {
    return titleMergeBase(title, this.base, this.half)
  }

  /** The current title. Uses the note's title while the field is empty or has an IME composition. */
  get text(): string {
    this.takeNews()
    return (!this.field.isComposing() && this.field.read()) || this.ofNote
  }

  /** Returns the title and its merge base for an update with text. */
  take(): Pick<EditorUpdate, 'title' | '_baseTitle'> {
    const { text } = this
    const base = this.baseOf(text)
    this.half = null
    if (text === this.ofNote) return { title: text, _baseTitle: text }
    this.base = text
    return { title: text, _baseTitle: base }
  }

  /**
   * Returns a changed title with its merge base; null if unchanged. An empty title counts only when the field was left.
   */
  takeTyped({ isLeft = false } = {}): Pick<EditorUpdate, 'title' | '_baseTitle'> | null {
    this.takeNews()
    const title = this.field.read()
    const base = this.baseOf(title ?? '')
    if (isLeft) this.half = null
    if (title === null || title === this.base || (!title && !isLeft) || this.field.isComposing()) return null
    this.half = null
    this.base = title
    return { title, _baseTitle: base }
  }
}

/** The last word of the typed title, if another user has added the same word. */
export function findHalfWord(typed: string, others: string, base: string): HalfWord | null {
  const word = /\S+$/.exec(typed)?.[0] ?? ''
  const isShared = splitWords(others).includes(word) && !splitWords(base).includes(word)
  return isShared ? { word, base } : null
}

const splitWords = (title: string) => title.split(/\s+/)

/** The merge base of an edited title. If the unfinished word was completed, it is no longer the other user's word. */
export function titleMergeBase(title: string, base: string, half: HalfWord | null): string {
  const words = splitWords(title)
  const isOther = half && !words.includes(half.word) && words.some((word) => word.startsWith(half.word))
  return isOther ? half.base : base
}
