import type { Note } from '@/api/records'
import { lastFocusedEditor, type MountedEditor, mountedEditors } from '@/editor/focusedEditor'
import { loadOnce } from '@/lib/loadOnce'
import { wait } from '@/lib/wait'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { getLastTextField } from '@/ui/returnFocus'
import { getEditorKind } from '../editorMode'
import { openHiddenInput } from './hiddenInput'
import { type Caret, readCaret, type TitleCaret } from './readCaret'
import { openTypingBuffer } from './typingBuffer'

/*
 * Converting a note replaces its editor. The caret, in the text or the title, moves to the same position in the new
 * editor, and text typed in between is kept.
 */

interface WrittenNote {
  readonly noteId: string
  readonly note: Note
  readonly isShown: boolean
  /** A pane is mounted for this session. */
  readonly isAttached: boolean
  readonly flags: { readonly isConverting: boolean }
}

const checkDelay = 20
/** Offline, loading the new editor may take long. */
const lateCheckDelay = 500
const maxEarlyTime = 10_000
/** Loading is retried, since the server may be unreachable. */
const loadWriteOn = loadOnce(() => import('./resumeTyping'))

/**
 * Call before the editor is unmounted or made read-only. If the note has the focus, returns a function to call right
 * afterwards: it buffers typed text and restores the caret in the next editor.
 */
export function carryCaret(written: WrittenNote, place = document.activeElement): (() => void) | undefined {
  for (const editor of mountedEditors()) {
    if (editor.noteId !== written.noteId || !place) continue
    const title = editor.title?.input.current
    if (title && title === place) {
      const { value, selectionEnd } = title
      return () => void follow(written, { value, at: selectionEnd })
    }
    if (editor.root.contains(place)) {
      return followFrom(written, editor)
    }
  }
}

/** Like `carryCaret`, but after a menu command: uses the caret of the editor that had the focus last. */
export function recallCaret(written: WrittenNote): (() => void) | undefined {
  const editor = lastFocusedEditor()
  const isTheirs = editor?.noteId === written.noteId && !isTouchDevice()
  return (
    carryCaret(written) ??
    carryCaret(written, getLastTextField()) ??
    (isTheirs ? followFrom(written, editor) : undefined)
  )
}

function followFrom(written: WrittenNote, editor: MountedEditor): () => void {
  const caret = readCaret(editor)
  return () => void follow(written, caret)
}

async function follow(written: WrittenNote, caret: Caret | TitleCaret): Promise<void> {
  const kept = openTypingBuffer(written.noteId, caret)
  const standIn = openHiddenInput(kept.keep)
  try {
    const startedAt = Date.now()
    while (written.isShown && written.isAttached && (standIn.hasFocus() || standIn.read())) {
      await wait(Date.now() - startedAt > maxEarlyTime ? lateCheckDelay : checkDelay)
      const loaded = await loadWriteOn().catch(() => null)
      const editor = standIn.isComposing() ? undefined : findWritable(written)
      if (loaded && editor) {
        loaded.resumeTyping(editor, caret, standIn)
        kept.drop()
        return
      }
    }
  } finally {
    standIn.close()
    kept.end()
  }
}

/** Skips the read-only mirror of the note in the other pane. */
function findWritable({ noteId, note, flags }: WrittenNote): MountedEditor | undefined {
  if (flags.isConverting) return
  const kind = getEditorKind(note) === 'markdown' ? 'markdown' : 'tiptap'
  return mountedEditors().find((editor) => editor.noteId === noteId && editor.kind === kind && isWritable(editor))
}

const isWritable = ({ kind, view }: MountedEditor) => (kind === 'markdown' ? !view.state.readOnly : view.editable)

/** Don't replace the editor during IME composition: the composed text would be lost. */
export function isImeComposing(noteId: string): boolean {
  return mountedEditors().some(
    ({ noteId: id, view, title }) => id === noteId && (view.composing || title?.isComposing.current),
  )
}

export async function waitForImeComposition(noteId: string): Promise<void> {
  // Editors apply the composed text shortly after the composition ends.
  for (let rest = isImeComposing(noteId) ? 3 : 0; rest > 0; rest = isImeComposing(noteId) ? 3 : rest - 1) {
    await wait(checkDelay)
  }
}
