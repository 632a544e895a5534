import { mergeTexts } from '@/lib/threeWayMerge'
import type { TitleHandle } from '@/ui/TitleField'
import type { EditorUpdate } from './saveContract'

export interface TitleDraftField {
  /** null while no field is shown. */
  read(): string | null
  write(title: string): void
  isComposing(): boolean
}

export interface UnfinishedWord {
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
      if (input.current) writeKeepingCaret(input.current, title)
    },
    isComposing: () => isComposing.current,
  }
}

function writeKeepingCaret(area: HTMLTextAreaElement, title: string): void {
  const { value, selectionStart, selectionEnd } = area
  area.value = title
  if (document.activeElement !== area) return
  area.setSelectionRange(mapTextOffset(value, selectionStart, title), mapTextOffset(value, selectionEnd, title))
}

export function mapTextOffset(text: string, offset: number, next: string): number {
  const [before, after] = [text.slice(0, offset), text.slice(offset)]
  const hasSameStart = next.startsWith(before)
  if (hasSameStart && /\S$/.test(before) && !/^\S/.test(next.slice(offset))) return offset
  if (next.endsWith(after)) return next.length - after.length
  if (hasSameStart) return offset
  const word = /\S*\s*$/.exec(before)?.[0] ?? ''
  const found = next.lastIndexOf(word)
  return found === -1 ? next.length : found + word.length
}

/** The edited title of a note. Remote changes are merged into the field; each title is sent with its merge base. */
export class TitleDraft {
  /** Merge base of the field: the note's title, or the title emitted last. */
  private base: string
  /** A new title of the note that isn't merged into the field yet. */
  private remoteTitle: string | null = null
  /** The last, unfinished word, if another user has added the same one. When completed, it is a different word. */
  private unfinishedWord: UnfinishedWord | null = null

  constructor(
    private readonly field: TitleDraftField,
    private noteTitle: string,
  ) {
    this.base = noteTitle
  }

  applyNoteTitle(title: string): void {
    if (title === this.noteTitle) return
    this.noteTitle = title
    this.remoteTitle = title
    this.mergeRemoteTitle()
  }

  /** Merges the new title into the field. Postponed during an IME composition until the text is next read. */
  private mergeRemoteTitle(): void {
    const { remoteTitle, base, field } = this
    if (remoteTitle === null || field.isComposing()) return
    const typed = field.read() ?? base
    const mergeBase = this.getMergeBase(typed)
    const merged = typed === base ? remoteTitle : mergeTexts(mergeBase, typed, remoteTitle)
    if (typed !== base) this.unfinishedWord = findUnfinishedWord(typed, remoteTitle, mergeBase)
    // Keeps the trailing space before the next word.
    const title = typed !== base && /\s$/.test(typed) && !/\s$/.test(merged) ? `${merged} ` : merged
    if (title !== typed) field.write(title)
    this.base = remoteTitle
    this.remoteTitle = null
  }

  private getMergeBase(title: string): string {
    return titleMergeBase(title, this.base, this.unfinishedWord)
  }

  /** The current title. Uses the note's title while the field is empty or has an IME composition. */
  get text(): string {
    this.mergeRemoteTitle()
    return (!this.field.isComposing() && this.field.read()) || this.noteTitle
  }

  /** Returns the title to send with the text. It becomes the merge base of later edits. */
  takeUpdate(): Pick<EditorUpdate, 'title' | '_baseTitle'> {
    const { text } = this
    const base = this.getMergeBase(text)
    this.unfinishedWord = null
    if (text === this.noteTitle) return { title: text, _baseTitle: text }
    this.base = text
    return { title: text, _baseTitle: base }
  }

  /** Returns a changed title with its merge base. An empty one counts only when the field was left. */
  takeChange({ isLeft = false } = {}): Pick<EditorUpdate, 'title' | '_baseTitle'> | null {
    this.mergeRemoteTitle()
    const title = this.field.read()
    const base = this.getMergeBase(title ?? '')
    if (isLeft) this.unfinishedWord = null
    if (title === null || title === this.base || (!title && !isLeft) || this.field.isComposing()) return null
    this.unfinishedWord = null
    this.base = title
    return { title, _baseTitle: base }
  }
}

export function findUnfinishedWord(typed: string, remoteTitle: string, base: string): UnfinishedWord | null {
  const word = /\S+$/.exec(typed)?.[0] ?? ''
  const isShared = splitWords(remoteTitle).includes(word) && !splitWords(base).includes(word)
  return isShared ? { word, base } : null
}

const splitWords = (title: string) => title.split(/\s+/)

/** The merge base of an edited title. If the unfinished word was completed, it is no longer the other user's word. */
export function titleMergeBase(title: string, base: string, unfinishedWord: UnfinishedWord | null): string {
  const words = splitWords(title)
  const isCompleted =
    unfinishedWord && !words.includes(unfinishedWord.word) && words.some((word) => word.startsWith(unfinishedWord.word))
  return isCompleted ? unfinishedWord.base : base
}
