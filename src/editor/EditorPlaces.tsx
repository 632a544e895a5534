import { useRichTextEditor } from './editorContext'
import { NoteTagBar } from './NoteTagBar'
import { FullToolbar, PhoneToolbar } from './ui/Toolbars'

/**
 * The places around a note's text, from top to bottom. What stands in them reads `useRichTextEditor`, so it takes no
 * inputs here. A presentation has no toolbars.
 */

/** Above the scrolling sheet: the toolbars. */
export function AboveSheet() {
  const { editable, isPhone, isToolbarExpanded } = useRichTextEditor()
  if (!editable) return null
  return (
    <>
      {isPhone && <PhoneToolbar />}
      {(!isPhone || isToolbarExpanded) && <FullToolbar />}
    </>
  )
}

/** Between the title and the text. */
export function BelowTitle() {
  const { note, isGuest, isCompact, onTagsChange } = useRichTextEditor()
  if (isGuest || isCompact) return null
  return (
    <div className="pb-5">
      <NoteTagBar noteId={note.id} noteTags={note.tags ?? []} onTagsChange={onTagsChange} />
    </div>
  )
}

/** Whatever floats over the text: bubble menus, the slash menu, pickers, dialogs. */
export function OverEditor() {
  return null
}
