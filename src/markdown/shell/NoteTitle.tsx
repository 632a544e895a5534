/*
 * Renders a note's title as an uncontrolled input and turns Enter, the save shortcut and leaving
 * the field into calls to the parent. The parent owns both refs in `field`, so it can read the
 * text and see whether a composition is running.
 */
import type { KeyboardEvent, RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import type { Note } from '@/api/records'

export interface TitleField {
  input: RefObject<HTMLInputElement | null>
  /**
   * True while an input method is composing, for example Chinese characters. As a ref, it changes
   * without a new render.
   */
  isComposing: RefObject<boolean>
}

export interface NoteTitleProps {
  field: TitleField
  note: Note
  editable: boolean
  onLeave(): void
  onEnter(): void
  onSave(): void
}

/** The field keeps its own text: the note's title is written into it only when nobody is typing there. */
export function NoteTitle({ field, note, editable, onLeave, onEnter, onSave }: NoteTitleProps) {
  const { t } = useTranslation()
  const handleKey = (event: KeyboardEvent) => {
    // During a composition, Enter confirms the characters and must not leave the title.
    if (event.nativeEvent.isComposing || field.isComposing.current) return
    // Lower case, because Shift or Caps Lock makes the key `S`.
    const isSave = (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 's'
    if (event.key !== 'Enter' && !isSave) return
    // Keeps the browser from opening its own save dialog.
    event.preventDefault()
    if (isSave) onSave()
    else onEnter()
  }
  return (
    <input
      ref={field.input}
      defaultValue={note.title}
      placeholder={t('tiptap.titlePlaceholder')}
      aria-label={t('tiptap.titlePlaceholder')}
      readOnly={!editable}
      spellCheck={false}
      autoComplete="off"
      onKeyDown={handleKey}
      onCompositionStart={() => {
        field.isComposing.current = true
      }}
      onCompositionEnd={() => {
        field.isComposing.current = false
      }}
      onBlur={onLeave}
      className="w-full bg-transparent font-bold text-3xl text-pm-heading tracking-tight outline-none read-only:cursor-default max-md:text-2xl"
    />
  )
}
