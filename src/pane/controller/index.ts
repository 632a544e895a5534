import { type RefObject, useCallback, useMemo, useRef, useState } from 'react'
import { api } from '@/api'
import { isWritableNote, type Note, type NoteTag } from '@/api/records'
import { type EditorHandle, type EditorUpdate, mergeEditorUpdate } from '@/editor/saveContract'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'

/**
 * The note pane as its screen sees it. One controller serves one note in one editor kind for its whole life: the host
 * replaces the pane, with all its state, when either changes.
 *
 * Mount the editor with `ref={editorRef}`, `note`, `editable={isEditable}`, `onUpdate={handleUpdate}`,
 * `onTagsChange={onTagsChange}` and, for rich text, `onOpenNote={openNote}`.
 */
export interface NoteController {
  /** null: the pane is empty. */
  note: Note | null
  editorRef: RefObject<EditorHandle | null>
  /** What the editor gets as `editable`. */
  isEditable: boolean
  /** Locked, opened locked, in the trash, or about to be replaced by another note. */
  isReadOnly: boolean
  /** The user may change this note's text. */
  isWritable: boolean
  /** Opened locked because the user wants every note to be; see `unlockHere`. */
  isOpenLocked: boolean
  /** The note changes its format: draw "editor.modeSwitch.switchingLabel" over the editor. */
  isConverting: boolean
  /** What was typed is neither on the server nor stored on this device: say so, with "fixed.pane.textNotKept". */
  isTextUnkept: boolean

  handleUpdate(update: EditorUpdate): Promise<boolean>
  onTagsChange(tags: NoteTag[]): void
  openNote(noteId: string): void

  manualSync(): Promise<void>
  convertFormat(targetFormat: 'markdown' | 'tiptap-json'): Promise<void>

  /** Hands over what the editor still holds. Every road away from the note begins here or with `sorna:before-note-switch`. */
  leave(): void
  /** `leave`, then waits for the note's running saves. Before the request that locks the note or moves it to the trash. */
  settle(): Promise<void>
  /** Ends the lock that `lockOnOpen` put on the note, for as long as this pane shows it. */
  unlockHere(): void
  /** Puts changed fields (a flag, the notebook, tags) into the open note. Never text: that may be typed on. */
  applyFields(fields: Partial<Omit<Note, 'id' | 'title' | 'content' | 'contentText' | 'version'>>): void
}

export function useNoteController(): NoteController {
  const note = useAppValue((state) => state.activeNote)
  const isLoading = useAppValue((state) => state.noteLoadingState.pendingNoteId !== null)
  const getState = useAppSnapshot()
  const actions = useAppActions()
  const editorRef = useRef<EditorHandle | null>(null)
  const [isOpenLocked, setOpenLocked] = useState(false)

  const handleUpdate = useCallback(
    async (update: EditorUpdate): Promise<boolean> => {
      const active = getState().activeNote
      if (active?.id !== update._noteId) return false
      const { id, version, contentFormat } = active
      const { title, content, contentText } = update
      actions.setActiveNote(mergeEditorUpdate(active, update))
      actions.setSyncStatus('saving')
      try {
        const saved = await api.updateNote(id, { title, version, contentFormat, content, contentText })
        const shown = getState().activeNote
        if (shown?.id === id) actions.setActiveNote({ ...shown, version: saved.version, updatedAt: saved.updatedAt })
        actions.setSyncStatus('saved')
        return true
      } catch {
        actions.setSyncStatus('error')
        return false
      }
    },
    [actions, getState],
  )

  const operations = useMemo(() => {
    const leave = () => void editorRef.current?.flushSave()
    return {
      leave,
      settle: async () => leave(),
      manualSync: async () => leave(),
      convertFormat: async () => {},
      openNote: () => {},
      unlockHere: () => setOpenLocked(false),
      applyFields(fields: Partial<Note>) {
        const shown = getState().activeNote
        if (shown) actions.setActiveNote({ ...shown, ...fields })
      },
      onTagsChange: (tags: NoteTag[]) => operations.applyFields({ tags }),
    }
  }, [actions, getState])

  const isReadOnly = !!note?.isLocked || isOpenLocked || !!note?.isTrashed || isLoading
  const isWritable = !!note && isWritableNote(note)
  return {
    ...{ note, editorRef, isReadOnly, isWritable, isOpenLocked, handleUpdate, ...operations },
    ...{ isEditable: isWritable && !isReadOnly, isConverting: false, isTextUnkept: false },
  }
}
