import type { Note } from '@/api/records'
import { getLastFocusedEditor, getMountedEditors, type MountedEditor } from '@/editor/focusedEditor'
import { loadOnce } from '@/lib/loadOnce'
import { wait } from '@/lib/wait'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { getLastTextField } from '@/ui/returnFocus'
import { getEditorKind } from '../editorMode'
import { openHiddenInput } from './hiddenInput'
import { type Caret, readCaret, type TitleCaret } from './readCaret'
import { openTypingBuffer } from './typingBuffer'

/* Moves the caret to the same position in the editor of a converted note, and keeps text typed in between. */

interface EditedNote {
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
const fastCheckDuration = 10_000
/** Loading is retried, since the server may be unreachable. */
const loadResumeTyping = loadOnce(() => import('./resumeTyping'))

/** Call before the editor is unmounted or made read-only, and the returned function right after: it buffers typing. */
export function captureCaret(session: EditedNote, focusedElement = document.activeElement): (() => void) | undefined {
  for (const editor of getMountedEditors()) {
    if (editor.noteId !== session.noteId || !focusedElement) continue
    const title = editor.title?.input.current
    if (title && title === focusedElement) {
      const { value, selectionEnd } = title
      return () => void bufferTyping(session, { value, at: selectionEnd })
    }
    if (editor.root.contains(focusedElement)) {
      return bufferFromEditor(session, editor)
    }
  }
}

/** Like `captureCaret`, but after a menu command: uses the caret of the editor that had the focus last. */
export function captureLastCaret(session: EditedNote): (() => void) | undefined {
  const editor = getLastFocusedEditor()
  const isEditorOfNote = editor?.noteId === session.noteId && !isTouchDevice()
  return (
    captureCaret(session) ??
    captureCaret(session, getLastTextField()) ??
    (isEditorOfNote ? bufferFromEditor(session, editor) : undefined)
  )
}

function bufferFromEditor(session: EditedNote, editor: MountedEditor): () => void {
  const caret = readCaret(editor)
  return () => void bufferTyping(session, caret)
}

async function bufferTyping(session: EditedNote, caret: Caret | TitleCaret): Promise<void> {
  const buffer = openTypingBuffer(session.noteId, caret)
  const hiddenInput = openHiddenInput(buffer.save)
  try {
    const startedAt = Date.now()
    while (session.isShown && session.isAttached && (hiddenInput.hasFocus() || hiddenInput.read())) {
      await wait(Date.now() - startedAt > fastCheckDuration ? lateCheckDelay : checkDelay)
      const loaded = await loadResumeTyping().catch(() => null)
      const editor = hiddenInput.isComposing() ? undefined : findWritableEditor(session)
      if (loaded && editor) {
        loaded.resumeTyping(editor, caret, hiddenInput)
        buffer.discard()
        return
      }
    }
  } finally {
    hiddenInput.close()
    buffer.close()
  }
}

/** Skips the read-only mirror of the note in the other pane. */
function findWritableEditor({ noteId, note, flags }: EditedNote): MountedEditor | undefined {
  if (flags.isConverting) return
  const kind = getEditorKind(note) === 'markdown' ? 'markdown' : 'tiptap'
  return getMountedEditors().find((editor) => editor.noteId === noteId && editor.kind === kind && isWritable(editor))
}

const isWritable = ({ kind, view }: MountedEditor) => (kind === 'markdown' ? !view.state.readOnly : view.editable)

/** Don't replace the editor during IME composition: the composed text would be lost. */
export function isImeComposing(noteId: string): boolean {
  return getMountedEditors().some(
    ({ noteId: id, view, title }) => id === noteId && (view.composing || title?.isComposing.current),
  )
}

export async function waitForImeComposition(noteId: string): Promise<void> {
  // Editors apply the composed text shortly after the composition ends.
  for (let checks = isImeComposing(noteId) ? 3 : 0; checks > 0; checks = isImeComposing(noteId) ? 3 : checks - 1) {
    await wait(checkDelay)
  }
}
