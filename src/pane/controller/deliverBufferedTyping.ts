/*
 * Replays typing that was stored without reaching an editor, and saves the result to the note on
 * the server. deliverBufferedTyping goes through the orphaned records under a window lock, and
 * deliver claims each one and removes it once its note is updated or gone. replayBufferedTyping
 * feeds the keys through resumeTyping into a small stand-alone editor that always works on
 * Markdown, and translates the outcome back into the note's format. The version stored with a
 * record before each request lets a later attempt recognize text that has already arrived.
 */
import { EditorState, type TransactionSpec } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import type { Note } from '@/api/records'
import { markdownToPlainText } from '@/content/markdownToPlainText'
import { buildConvertedNoteContent } from '@/content/noteConversion'
import { t } from '@/i18n'
import { statusOf } from '@/lib/errors'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { changeNoteText, discoverOtherPages, type UnsentRecord, type UnsentStore, withWindowLock } from '@/offline'
import { mergeWithConvertedNote } from '@/offline/merging/mergeWithConvertedNote'
import { type Caret, listMarker, type TitleCaret } from './readCaret'
import { resumeTyping } from './resumeTyping'

export interface BufferedTyping {
  noteId: string
  caret: Caret | TitleCaret
  /** See `read` in `hiddenInput.ts`. */
  typed: string
  /** The note's version when a request was sent whose outcome is unknown. */
  triedVersion?: number
}

type TypingStore = UnsentStore<BufferedTyping>

const retryDelay = 15_000
/**
 * Shared by all calls, so at most one retry is pending.
 */
let timer: ReturnType<typeof setTimeout> | undefined

/** Applies buffered typing that never reached an editor to its notes on the server. */
export async function deliverBufferedTyping(
  store: TypingStore,
  listOrphaned: () => UnsentRecord<BufferedTyping>[],
): Promise<void> {
  clearTimeout(timer)
  await discoverOtherPages()
  await withWindowLock('sorna-kept-keys', async () => {
    // The records are listed only after other pages were discovered and the lock is held, so the
    // list is up to date.
    for (const record of listOrphaned()) {
      if (await deliver(store, record)) continue
      // One record's failure doesn't stop the others. Several failures replace each other's timer
      // and lead to a single retry, which lists the records again.
      clearTimeout(timer)
      timer = setTimeout(() => void deliverBufferedTyping(store, listOrphaned), retryDelay)
    }
  })
}

/** Returns false if the record remains in the store. */
async function deliver(store: TypingStore, record: UnsentRecord<BufferedTyping>): Promise<boolean> {
  const { id, content: buffered } = record
  if (!store.takeOver(record)) return false
  try {
    await changeNoteText(buffered.noteId, (note) => {
      const text = replayBufferedTyping(note, buffered)
      // The version is saved before the text is returned for sending, so it is known even if the
      // answer gets lost. The replay above still uses the version of the earlier attempt, which it
      // needs for its comparison.
      store.save(id, { ...buffered, triedVersion: note.version })
      return text
    })
  } catch (error) {
    console.warn('[pane] what was typed without an editor still waits:', error)
    // Discard the record if its note no longer exists.
    if (statusOf(error) !== 404) return false
  }
  store.delete(id)
  return true
}

type TextChange = Partial<Pick<Note, 'title' | 'content' | 'contentText' | 'contentFormat'>>

/** Returns null if the note already contains the typed text. */
export function replayBufferedTyping(note: Note, { caret, typed, triedVersion }: BufferedTyping): TextChange | null {
  const { content, contentText, contentFormat } = note
  const isMarkdown = contentFormat === 'markdown'
  // CodeMirror joins lines with \n, so without normalizing, a note with other line endings would
  // look changed even if nothing was typed.
  const before = isMarkdown
    ? normalizeLineEndings(content)
    : buildConvertedNoteContent(content, contentText, 'markdown', contentFormat).content
  const title = document.createElement('textarea')
  title.value = note.title
  // In Markdown a single line break doesn't start a new paragraph, so for rich text Enter has to
  // insert a blank line.
  const source = createSourceEditor(before, isMarkdown ? '\n' : '\n\n')
  const field = { input: { current: title }, isComposing: { current: false } }
  const editor = {
    kind: 'markdown',
    root: source.contentDOM,
    noteId: note.id,
    title: field,
    view: source,
  } as const
  resumeTyping(editor, caret, { read: () => typed, hasFocus: () => false })
  // The replay must be complete when resumeTyping returns, because its result is read right here.
  const after = source.state.doc.toString()
  // The result is one more than the number of occurrences, which doesn't matter for the
  // comparison. With "e" typed, "feed on" and "feed one" both give 2, while "fre" gives 1 and
  // "free" gives 2.
  const countDoubled = (text: string) => text.split(typed + typed).length
  const isNewlyDoubled = countDoubled(`${title.value}\n${after}`) > countDoubled(`${note.title}\n${before}`)
  // Both conditions are needed: an unchanged version means the earlier request had no effect, and
  // a changed one may come from another user. Without a tried version the two sides are equal, so
  // a first attempt is never dropped.
  if ((triedVersion ?? note.version) !== note.version && isNewlyDoubled) return null
  // This is false for an unchanged title, and spreading false adds no property.
  const titleChange = title.value !== note.title && { title: title.value }
  if (after === before) return titleChange || null
  if (isMarkdown) {
    return {
      ...titleChange,
      content: after,
      contentText: markdownToPlainText(after, t('links.defaultLabel')),
      contentFormat,
    }
  }
  // Merges only the change, since Markdown can't represent the whole document.
  const editableNote = { ...note, isLocked: 0, isTrashed: 0 } as const
  const merged = mergeWithConvertedNote({ content: after }, editableNote, { base: before, sent: [] })
  // If the merge gives no result, the whole Markdown text is converted, and formatting that
  // Markdown can't express is lost.
  const text = merged ?? buildConvertedNoteContent(after, '', 'tiptap-json', 'markdown')
  return { ...titleChange, content: text.content, contentText: text.contentText, contentFormat: 'tiptap-json' }
}

/** A minimal editor for replaying typed text. `paragraph` is what Enter inserts. */
function createSourceEditor(doc: string, paragraph: string): EditorView {
  let state = EditorState.create({ doc })
  const contentDOM = document.createElement('div')
  const dispatch = (...changes: TransactionSpec[]) => {
    state = state.update(...changes).state
  }
  // This takes the place of a keymap: Backspace deletes, and any other key is treated as Enter. At
  // the start of the text, Backspace yields an empty change instead of a negative position.
  contentDOM.addEventListener('keydown', ({ key }) => {
    const { head } = state.selection.main
    if (key === 'Backspace') {
      dispatch({ changes: { from: Math.max(0, head - 1), to: head } })
      return
    }
    const marker = listMarker.exec(state.doc.lineAt(head).text)?.[0]
    // A list goes on with the next number and an open checkbox, so "3. [x]" is followed by "4. [
    // ]".
    const nextMarker = marker?.replace(/\d+/, (count) => String(Number(count) + 1)).replace(/\[[xX]\]/, '[ ]')
    dispatch(state.replaceSelection(nextMarker ? `\n${nextMarker} ` : paragraph))
  })
  return {
    contentDOM,
    dispatch,
    // Each dispatch replaces the state, so a plain property would keep returning the first one.
    get state() {
      return state
    },
  } as unknown as EditorView
}
