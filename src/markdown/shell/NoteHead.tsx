/*
 * Shows the title field of a note and, unless the user is a guest or space is short, its tags
 * below. Leaving the field commits the title through the note's session, Enter moves the focus to
 * the text, and saving goes through `saveAndNotify`. Until `noteView` exists, these three do
 * nothing.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isWritableNote } from '@/api/records'
import { NoteTagBar } from '@/editor/NoteTagBar'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { TitleField, type TitleHandle } from '@/ui/TitleField'
import type { MarkdownEditorInputs } from '../editorInputs'
import { type NoteView, saveAndNotify } from '../source/useNoteView'
import { updateFirstHeading } from './firstHeading'

interface NoteHeadProps {
  inputs: MarkdownEditorInputs
  title: TitleHandle
  noteView: NoteView | null
  /** Shows only the title while the on-screen keyboard is open. */
  isCompact: boolean
}

export function NoteHead({ inputs, title, noteView, isCompact }: NoteHeadProps) {
  const { note, editable, isGuest, onTagsChange, onTitleTyping } = inputs
  const { t } = useTranslation()
  // Keeps the title of the first render, because `note.title` may have changed by the time the
  // field is left.
  const [initialTitle] = useState(note.title)
  const commitTitle = () => {
    if (!noteView) return
    // Only a note first shown with the default title passes its new title on to the first heading.
    // One opened as `Plan` keeps its heading when renamed.
    const wasNamed = initialTitle !== t('notes.newMarkdownTitle')
    if (!wasNamed) updateFirstHeading(noteView.view, initialTitle, title.input.current?.value ?? '')
    noteView.session.commitTitle()
  }
  return (
    <>
      <TitleField
        field={title}
        title={note.title}
        editable={editable}
        onLeave={commitTitle}
        onTyping={onTitleTyping}
        onEnter={() => noteView?.view.focus()}
        onSave={() => noteView && saveAndNotify(noteView, t)}
      />
      {!isGuest && !isCompact && (
        <div className="mt-2">
          <NoteTagBar
            noteId={note.id}
            noteTags={note.tags ?? []}
            isInOtherSpace={!isInCurrentSpace(note)}
            editable={isWritableNote(note)}
            onTagsChange={onTagsChange}
          />
        </div>
      )}
    </>
  )
}
