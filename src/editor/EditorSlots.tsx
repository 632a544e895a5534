/*
 * Puts the toolbars, the tags and the floating parts of the editor around a note's text. Each slot
 * takes what it needs from the editor context and leaves itself out where it doesn't apply, for
 * example the tags for guests. Dialogs and pickers are driven by observable values in `session`: a
 * value appears, its host renders the dialog, and the close handler resets the value. The hosts
 * thus hold no open state of their own.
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
import { ImageEditorHost } from './pictureEditor/ImageEditorHost'
import { SlashMenuHost } from './slash/SlashMenuHost'
import { buildSlashCommandItems } from './slash/slashItems'
import { BubbleMenus } from './ui/BubbleMenus'
import { FullToolbar, PhoneToolbar } from './ui/Toolbars'
import { useToolbarKey } from './ui/useToolbarKey'
import { dismissNoteLinkPicker } from './viewState/noteLinkTrigger'

/* The slots around a note's text, from top to bottom. They read `useRichTextEditor` and so need no props. */

/** Above the scrolling sheet: the toolbars. */
export function EditorToolbars() {
  const { editable, isPhone, isToolbarExpanded } = useRichTextEditor()
  // Has to stay above the check of `editable`: a hook that is skipped in some renders breaks
  // React's order of hooks.
  useToolbarKey()
  if (!editable) return null
  // On a phone the expanded full toolbar joins the small one and doesn't replace it. On larger
  // screens `isToolbarExpanded` has no influence.
  return (
    <>
      {isPhone && <PhoneToolbar />}
      {(!isPhone || isToolbarExpanded) && <FullToolbar />}
    </>
  )
}

export function NoteTags() {
  const { note, isGuest, isCompact, onTagsChange } = useRichTextEditor()
  if (isGuest || isCompact) return null
  return (
    <div className="pb-5">
      <NoteTagBar
        noteId={note.id}
        noteTags={note.tags ?? []}
        isInOtherSpace={!isInCurrentSpace(note)}
        editable={isWritableNote(note)}
        onTagsChange={onTagsChange}
      />
    </div>
  )
}

/** Everything that floats over the text: bubble menus, the slash menu, pickers, dialogs. */
export function EditorOverlays() {
  const { t } = useTranslation()
  const { editor, editable, isGuest, note } = useRichTextEditor()
  const isInOtherSpace = !isInCurrentSpace(note)
  // Filtering happens here, so the menu only receives commands that suit the guest state and the
  // space. The array stays the same between renders until one of the dependencies changes.
  const slashItems = useMemo(
    () => buildSlashCommandItems(t).filter(({ id }) => isCommandOffered(id, isGuest, isInOtherSpace)),
    [t, isGuest, isInOtherSpace],
  )
  return (
    <>
      <FormatPainterMode />
      <OpenPicture />
      {/* Stays mounted while the note is locked, to keep the chosen files. */}
      <MediaSheetHost />
      {editable && (
        <>
          <BubbleMenus />
          <ImageEditorHost />
          <SlashMenuHost items={slashItems} />
          {!isGuest && <NoteLinkPickerHost />}
          {!isGuest && <AiAssistant />}
        </>
      )}
      {!isGuest && <NoteLinkHoverPreview root={editor.view.dom} />}
    </>
  )
}

function OpenPicture() {
  const { openPicture } = useRichTextEditor().session
  // The session holds at most one picture for the viewer, which is why the list passed to it has a
  // single entry.
  const picture = useObservableValue(openPicture)
  return picture && <PictureViewer pictures={[picture]} zoom={noteZoom} onClose={() => openPicture.set(null)} />
}

function MediaSheetHost() {
  const { session, setToolbarExpanded } = useRichTextEditor()
  const request = useObservableValue(session.mediaSheet)
  // Runs whenever the sheet closes, and resets both the request and the toolbar.
  const close = () => {
    session.mediaSheet.set(null)
    setToolbarExpanded(false) // the open toolbar would cover the inserted files
  }
  return request && <MediaSheet {...request} onClose={close} />
}

function AiAssistant() {
  const { session } = useRichTextEditor()
  const assistantState = useObservableValue(session.aiAssistantState)
  // `promptRange` carries the document together with its positions, so they belong to the same
  // state of the text. The passage is read again only when the assistant's state changes; without
  // a document there is no source.
  const assistSource = useMemo(() => {
    const { document, from, to } = assistantState?.promptRange ?? {}
    return document && readNoteForAssistant(document, from ?? 0, to ?? 0)
  }, [assistantState])

  if (!assistantState || !assistSource) return null
  // `toSlice` comes from the passage that was read above and goes along with the answer. Replacing
  // and inserting differ only in the word that names the place.
  return (
    <LazyAiAssistPanel
      {...assistSource}
      position={assistantState.position}
      onReplace={(text) => insertAiResult(session, text, 'instead', assistSource.toSlice)}
      onInsert={(text) => insertAiResult(session, text, 'behind', assistSource.toSlice)}
      onClose={() => closeAiAssistant(session)}
    />
  )
}

function NoteLinkPickerHost() {
  const { session, note } = useRichTextEditor()
  // `position`, `query` and `triggerFrom` come from one value, so they change together.
  const { open, position, query, triggerFrom } = useObservableValue(session.noteLinkPicker)
  if (!open) return null
  // `chosenQuery` wins over the session's `query`. Whether it was passed at all, not what it
  // contains, decides `isLate`, hence the comparison with undefined.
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
