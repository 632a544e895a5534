import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isWritableNote } from '@/api/records'
import { NoteTagBar } from '@/editor/NoteTagBar'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { TitleField, type TitleHandle } from '@/ui/TitleField'
import type { MarkdownEditorInputs } from '../editorInputs'
import { type NoteView, saveAndNotify } from '../source/useNoteView'
import { nameFirstHeading } from './firstHeading'

interface NoteHeadProps {
  inputs: MarkdownEditorInputs
  title: TitleHandle
  current: NoteView | null
  /** Shows only the title while the on-screen keyboard is open. */
  isCompact: boolean
}

export function NoteHead({ inputs, title, current, isCompact }: NoteHeadProps) {
  const { note, editable, isGuest, onTagsChange, onTitleTyping } = inputs
  const { t } = useTranslation()
  const [firstTitle] = useState(note.title)
  const leaveTitle = () => {
    if (!current) return
    const isNamed = firstTitle !== t('notes.newMarkdownTitle')
    if (!isNamed) nameFirstHeading(current.view, firstTitle, title.input.current?.value ?? '')
    current.session.commitTitle()
  }
  return (
    <>
      <TitleField
        field={title}
        title={note.title}
        editable={editable}
        onLeave={leaveTitle}
        onTyping={onTitleTyping}
        onEnter={() => current?.view.focus()}
        onSave={() => current && saveAndNotify(current, t)}
      />
      {!isGuest && !isCompact && (
        <div className="mt-2">
          <NoteTagBar
            noteId={note.id}
            noteTags={note.tags ?? []}
            isElsewhere={!isInCurrentSpace(note)}
            editable={isWritableNote(note)}
            onTagsChange={onTagsChange}
          />
        </div>
      )}
    </>
  )
}
