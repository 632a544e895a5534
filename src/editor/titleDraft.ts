import { mergeTexts } from '@/lib/threeWayMerge'
import type { TitleHandle } from '@/ui/TitleField'
import type { EditorUpdate } from './saveContract'

/** The title field, as far as it is on screen. */
export interface TitleDraftField {
  /** null while no field is shown. */
  read(): string | null
  write(title: string): void
  /** An input method is at work: the text isn't done yet. */
  isComposing(): boolean
}

export interface HalfWord {
  word: string
  /** The title without it. */
  base: string
}

export const createTitleHandle = (): TitleHandle => ({ input: { current: null }, isComposing: { current: false } })

export function titleDraftField({ input, isComposing }: TitleHandle): TitleDraftField {
  return {
    read() {
      const title = input.current?.value ?? null
      // Blanks alone are no title.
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

/** Where a place in a text lies once others have added words to it. */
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
 * What stands in the title field of a note. When others rename the note, it takes their words in at once, beside those that
 * are being typed. A title never leaves without the one that it grew from: else it would take away what came since.
 */
export class TitleDraft {
  /** What the field's text grew from: the note's title, or what was handed over last. */
  private base: string
  /** Another title of the note, which the field lacks. */
  private news: string | null = null
  /** The last word, still being typed when others came with the very same. Gone on with, it is another one. */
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

  /** Text under an input method is left alone, and catches up when somebody asks for it. */
  private takeNews(): void {
    const { news, base, field } = this
    if (news === null || field.isComposing()) return
    const typed = field.read() ?? base
    const grownFrom = this.baseOf(typed)
    const joined = typed === base ? news : mergeTexts(grownFrom, typed, news)
    if (typed !== base) this.half = findHalfWord(typed, news, grownFrom)
    // The next word has been begun.
    const title = typed !== base && /\s$/.test(typed) && !/\s$/.test(joined) ? `${joined} ` : joined
    if (title !== typed) field.write(title)
    this.base = news
    this.news = null
  }

  private baseOf(title: string): string {
    return titleMergeBase(title, this.base, this.half)
  }

  /** An emptied field, and a word that isn't done yet, are no title. */
  get text(): string {
    this.takeNews()
    return (!this.field.isComposing() && this.field.read()) || this.ofNote
  }

  /** With a text that is handed over. */
  take(): Pick<EditorUpdate, 'title' | '_baseTitle'> {
    const { text } = this
    const base = this.baseOf(text)
    this.half = null
    if (text === this.ofNote) return { title: text, _baseTitle: text }
    this.base = text
    return { title: text, _baseTitle: base }
  }

  /** What was typed in the field alone; null if there is nothing new. An emptied title counts once its writer has left it. */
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

/** The last word of a title that is being typed, if others have added the very same. */
export function findHalfWord(typed: string, others: string, base: string): HalfWord | null {
  const word = /\S+$/.exec(typed)?.[0] ?? ''
  const isShared = splitWords(others).includes(word) && !splitWords(base).includes(word)
  return isShared ? { word, base } : null
}

const splitWords = (title: string) => title.split(/\s+/)

/** What a title has grown from: gone on with, half a word is another one than that of others. */
export function titleMergeBase(title: string, base: string, half: HalfWord | null): string {
  const words = splitWords(title)
  const isOther = half && !words.includes(half.word) && words.some((word) => word.startsWith(half.word))
  return isOther ? half.base : base
}
