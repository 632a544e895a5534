/*
 * Fills the places around a note's text: toolbars above the sheet, tags below the title, and all
 * that floats over the text. The components share the editor context, and the floating ones also
 * watch observable values of its `session`. Such a value opens a picture, the media sheet, the
 * assistant or the link picker, and closing resets it. What appears also depends on whether the
 * note is editable, the user is a guest and the layout is compact or a phone's.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { LazyAiAssistPanel } from '@/ai/LazyAiAssistPanel'
import { readNoteForAssistant } from '@/ai/text/passage'
import { isWritableNote } from '@/api/records'
import { useObservableValue } from '@/lib/observableValue'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { noteZoom, PictureViewer } from '@/ui/PictureViewer'
import { closeAiAssistant, insertAiResult } from './commands/aiAssistant'
import { insertNoteLinkFromPicker } from './commands/noteLinks'
import { useRichTextEditor } from './editorContext'
import { FormatPainterMode } from './formatPainter/FormatPainterButton'
import { isCommandOffered } from './guestWriting'
import { MediaSheet } from './media/MediaSheet'
import { NoteTagBar } from './NoteTagBar'
import { NoteLinkHoverPreview } from './nodes/links/NoteLinkHoverPreview'
import { NoteLinkPicker } from './nodes/links/NoteLinkPicker'
import { PictureEditor } from './pictureEditor/PictureEditor'
import { SlashMenuHost } from './slash/SlashMenuHost'
import { buildSlashCommandItems } from './slash/slashItems'
import { BubbleMenus } from './ui/BubbleMenus'
import { FullToolbar, PhoneToolbar } from './ui/Toolbars'
import { useToolbarKey } from './ui/useToolbarKey'
import { dismissNoteLinkPicker } from './viewState/noteLinkTrigger'

/*
 * The slots around a note's text, from top to bottom. Their components read `useRichTextEditor` and so need no props.
 * Presentations have no toolbars.
 */

/** Above the scrolling sheet: the toolbars. */
export function AboveSheet() {
  const { editable, isPhone, isToolbarExpanded } = useRichTextEditor()
  // Called before the early return, since React needs the same hooks in each render, even when
  // `editable` changes.
  useToolbarKey()
  if (!editable) return null
  // A phone keeps its own toolbar and gets the full one in addition while expanded. Elsewhere the
  // full one is shown whatever `isToolbarExpanded` says.
  return (
    <>
      {isPhone && <PhoneToolbar />}
      {(!isPhone || isToolbarExpanded) && <FullToolbar />}
    </>
  )
}

export function BelowTitle() {
  const { note, isGuest, isCompact, onTagsChange } = useRichTextEditor()
  if (isGuest || isCompact) return null
  return (
    <div className="pb-5">
      <NoteTagBar
        noteId={note.id}
        noteTags={note.tags ?? []}
        isElsewhere={!isInCurrentSpace(note)}
        editable={isWritableNote(note)}
        onTagsChange={onTagsChange}
      />
    </div>
  )
}

/** Everything that floats over the text: bubble menus, the slash menu, pickers, dialogs. */
export function OverEditor() {
  const { t } = useTranslation()
  const { editor, editable, isGuest, note } = useRichTextEditor()
  const isElsewhere = !isInCurrentSpace(note)
  // Memoized so that the slash menu gets the same array until the language, the guest state or the
  // space of the note changes.
  const slashItems = useMemo(
    () => buildSlashCommandItems(t).filter(({ id }) => isCommandOffered(id, isGuest, isElsewhere)),
    [t, isGuest, isElsewhere],
  )
  return (
    <>
      <FormatPainterMode />
      <ShownPicture />
      {/* Stays mounted while the note is locked, to keep the chosen files. */}
      <MediaChoice />
      {editable && (
        <>
          <BubbleMenus />
          <PictureEditor />
          <SlashMenuHost items={slashItems} />
          {!isGuest && <NoteLinks />}
          {!isGuest && <AiAssistant />}
        </>
      )}
      {!isGuest && <NoteLinkHoverPreview root={editor.view.dom} />}
    </>
  )
}

function ShownPicture() {
  const { shownPicture } = useRichTextEditor().session
  // Empty while no picture is shown, so setting it to null closes the viewer.
  const picture = useObservableValue(shownPicture)
  return picture && <PictureViewer pictures={[picture]} zoom={noteZoom} onClose={() => shownPicture.set(null)} />
}

function MediaChoice() {
  const { session, setToolbarExpanded } = useRichTextEditor()
  const request = useObservableValue(session.mediaSheet)
  // Resetting the request unmounts the sheet, and the state inside it is gone.
  const close = () => {
    session.mediaSheet.set(null)
    setToolbarExpanded(false) // the open toolbar would cover the inserted files
  }
  return request && <MediaSheet {...request} onClose={close} />
}

function AiAssistant() {
  const { session } = useRichTextEditor()
  const assistance = useObservableValue(session.aiAssistance)
  // Reads the passage once for each request, from the document stored in `asked`, and not again
  // when the component renders for other reasons. Without a document the result is undefined and
  // no panel appears.
  const note = useMemo(() => {
    const { document, from, to } = assistance?.asked ?? {}
    return document && readNoteForAssistant(document, from ?? 0, to ?? 0)
  }, [assistance])

  if (!assistance || !note) return null
  // Both ways of taking the answer pass on `contentOf` of the same passage. They differ in the
  // place: instead of the passage, or behind it.
  return (
    <LazyAiAssistPanel
      {...note}
      position={assistance.position}
      onReplace={(text) => insertAiResult(session, text, 'instead', note.contentOf)}
      onInsert={(text) => insertAiResult(session, text, 'behind', note.contentOf)}
      onClose={() => closeAiAssistant(session)}
    />
  )
}

function NoteLinks() {
  const { session, note } = useRichTextEditor()
  // An object even while the picker is closed, with `open` as the switch; the other values watched
  // here are empty when there is nothing to show.
  const { open, position, query, triggerFrom } = useObservableValue(session.noteLinkPicker)
  if (!open) return null
  // If the picker passes a `chosenQuery`, that one is used in place of the session's `query`, and
  // `isLate` is true. Otherwise the query at the time of this render counts. `triggerFrom` is
  // handed on in both cases.
  return (
    <NoteLinkPicker
      position={position}
      query={query}
      source={note}
      onSelect={(target, block, { alias, chosenQuery }) =>
        insertNoteLinkFromPicker(session, target, block, {
          alias,
          query: chosenQuery ?? query,
          from: triggerFrom,
          isLate: chosenQuery !== undefined,
        })
      }
      onClose={() => dismissNoteLinkPicker(session)}
    />
  )
}
