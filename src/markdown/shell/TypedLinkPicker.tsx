/*
 * Connects the note picker to a link that is being typed in a CodeMirror view. Closing the picker
 * dismisses the typed link at its start position, while choosing a note replaces the typed text
 * with the formatted link.
 */
import type { EditorView } from '@codemirror/view'
import type { Note } from '@/api/records'
import { formatNoteLink } from '@/content/noteLink'
import { NoteLinkPicker } from '@/editor/nodes/links/NoteLinkPicker'
import { afterComposition } from '@/lib/afterComposition'
import { focusAfterClick } from '../commands/formatting'
import { dismissNoteLink, insertNoteLink, type TypedNoteLink } from '../source/linkTrigger'

interface TypedLinkPickerProps {
  view: EditorView
  link: TypedNoteLink
  note: Note
  onClose(): void
}

/** Shows notes for a typed `[[` and replaces it with the chosen link, even if the user has typed on since. */
export function TypedLinkPicker({ view, link, note, onClose }: TypedLinkPickerProps) {
  return (
    <NoteLinkPicker
      position={link.position}
      query={link.query}
      source={note}
      onClose={() => {
        view.dispatch({ effects: dismissNoteLink.of(link.from) })
        onClose()
      }}
      onSelect={(target, block, { alias, chosenQuery }) => {
        const text = formatNoteLink(target.id, block?.blockId ?? null, alias?.trim())
        if (chosenQuery !== undefined) {
          // Uses the query the choice was made with, not the current `link.query`, and inserts
          // only once `afterComposition` runs the callback.
          afterComposition(view, () => insertNoteLink(view, { from: link.from, query: chosenQuery }, text))
          return
        }
        // If nothing could be inserted, the picker stays open and the focus stays where it is.
        if (!insertNoteLink(view, link, text)) return
        onClose()
        focusAfterClick(view)
      }}
    />
  )
}
