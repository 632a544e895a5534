/*
 * Builds one Tiptap editor for a note and draws the toolbars, title, tags and text around it. A
 * layout effect creates the editor, its analysis and its sync together, and a second one passes
 * later note changes to the sync. A document change goes to the sync, which emits updates to the
 * host, and to the analysis, which reports counts and headings. Callbacks read the newest props
 * through `latest`, so a new prop doesn't rebuild the editor. Children reach the editor through
 * the context, the host through the imperative handle.
 */
import { type Editor, EditorContent } from '@tiptap/react'
import clsx from 'clsx'
import {
  type MouseEvent,
  memo,
  useCallback,
  useDeferredValue,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { readLinkTitles } from '@/content/linkTitles'
import { markdownToHtml } from '@/content/markdownToHtml'
import { parseInertHtml } from '@/content/richTextHtml'
import { t } from '@/i18n'
import { useObservableValue } from '@/lib/observableValue'
import { useLatest } from '@/lib/useLatest'
import { findListedTitle } from '@/offline'
import { toast } from '@/shell/feedback'
import { TitleField } from '@/ui/TitleField'
import { getActiveListKind } from './activeList'
import { createLiveAnalysis, type LiveAnalysis } from './analysis/liveAnalysis'
import { clearOutlineScrollReserve } from './analysis/outlineScroll'
import { BackToTop } from './BackToTop'
import { placeCaretBelowText } from './belowText'
import { createEditor } from './createEditor'
import { EditorNoticePill } from './EditorNoticePill'
import { EditorOverlays, EditorToolbars, NoteTags } from './EditorSlots'
import { editableState } from './editableState'
import { EditorContext } from './editorContext'
import { createEditorSession } from './editorSession'
import { NoteMetadata } from './NoteMetadata'
import { saveInPlaceDraft } from './nodes/useEditInPlace'
import { NoteSync } from './noteSync'
import { parseOpenSlice } from './plainText'
import { SearchPanelHost } from './search/SearchPanelHost'
import { useSearchResultHighlight } from './search/useSearchResultHighlight'
import { createTitleHandle, titleDraftField } from './titleDraft'
import { useInitialCaret } from './useInitialCaret'
import { useTouchTracking } from './viewState/lastTouch'
import { updateNoteLinkPicker } from './viewState/noteLinkTrigger'
import { createPositionScroll } from './viewState/scrollToPosition'
import { useBlockNavigation } from './viewState/useBlockNavigation'
import { useFormatEvents } from './viewState/useFormatEvents'
import { usePhoneLayout } from './viewState/usePhoneLayout'
import { useSelectReadOnlyText } from './viewState/useSelectReadOnlyText'
import './editor.css'
import type { RichTextEditorInputs } from './editorInputs'
import './texts'

/**
 * These three live and die together: one layout effect fills the ref with all of them and its
 * cleanup empties it, so code that finds an editor there also finds its sync and analysis.
 */
interface LiveEditor {
  editor: Editor
  sync: NoteSync
  analysis: LiveAnalysis
}

/** Edits one rich-text note. When `note` changes, the same editor instance is reused. */
export const TiptapEditor = memo(function TiptapEditor(inputs: RichTextEditorInputs) {
  const { ref, note, editable, isGuest = false, presentationMode = false, onTagsChange, onEditorReady } = inputs
  const { windowedSection, useParentScrollContainer: scrollsInParent, toolbarContainer, noteStats } = inputs
  const latest = useLatest(inputs)
  const liveEditor = useRef<LiveEditor | null>(null)
  // The ref is there for callbacks as soon as the layout effect has run. This state holds the same
  // editor to cause the render that draws the parts which need it.
  const [editor, setEditor] = useState<Editor | null>(null)
  const scroller = useRef<HTMLDivElement>(null)
  const [title] = useState(createTitleHandle)
  const layout = usePhoneLayout(note.id, editable)
  // A new note first draws its title alone, so that it has the focus before the next key.
  const [isTextNeeded, setTextNeeded] = useState(inputs.startAt !== 'title')
  // With `startAt` set to 'title' the first render gives false, and React then renders again with
  // true at low priority. Otherwise the initial value is undefined, so the first render already
  // gives true. The `||` ends the wait as soon as the text is requested.
  const hasText = useDeferredValue(true, isTextNeeded ? undefined : false) || isTextNeeded
  /** The editor of the text, without waiting for it after such a start. */
  const requireEditor = useCallback(() => {
    // `flushSync` finishes the render and its layout effects before it returns, so the ref is
    // filled when the next line reads it. React doesn't allow this during a render, so call it
    // from events or handle methods.
    if (!liveEditor.current) flushSync(() => setTextNeeded(true))
    return liveEditor.current
  }, [])

  // Created once, before any editor exists. The getters therefore look into the refs at each call
  // and don't capture a value.
  const [session] = useState(() =>
    createEditorSession({
      getEditor: () => liveEditor.current?.editor ?? null,
      getNote: () => latest.current.note,
      isGuest: () => !!latest.current.isGuest,
      openNote: (noteId) => latest.current.onOpenNote?.(noteId),
      async saveNow() {
        if (await liveEditor.current?.sync.saveNow()) toast.success(t('tiptap.saved'))
      },
    }),
  )

  useLayoutEffect(() => {
    if (!hasText) return
    // Read from `latest`, so that content and editable aren't dependencies. As dependencies, they
    // would destroy and rebuild the editor whenever they changed.
    const { note, editable } = latest.current
    const editor = createEditor({
      session,
      content: note.content,
      editable,
      onDocumentChange() {
        // The ref is still empty while `createEditor` runs, so a change reported during creation
        // reaches neither the sync nor the analysis.
        liveEditor.current?.sync.documentChanged()
        liveEditor.current?.analysis.documentChanged()
        if (!session.isGuest()) updateNoteLinkPicker(editor, session)
      },
    })
    const analysis = createLiveAnalysis(editor, ({ stats, headings }) => {
      // Counts given by the host win over the ones computed here. A separate effect writes them
      // into the same session value.
      if (!latest.current.noteStats) session.stats.set(stats)
      latest.current.onHeadingsChange?.(headings)
    })
    const sync = new NoteSync({
      editor,
      note,
      titleField: titleDraftField(title),
      emit: (update) => latest.current.onUpdate(update),
      saveDraft: (update) => latest.current.onSaveDraft?.(update),
      plainText: () => analysis.plainText(),
      linkTitles: session.isGuest() ? undefined : { find: findListedTitle, read: readLinkTitles },
      onDocumentReplaced() {
        analysis.refresh()
        session.listKind.set(getActiveListKind(editor.state))
      },
    })
    liveEditor.current = { editor, sync, analysis }
    session.listKind.set(getActiveListKind(editor.state))
    setEditor(editor)
    return () => {
      // The sync goes first, while the editor and the analysis that it reads from still exist. The
      // editor is destroyed last because the others were built on it.
      sync.destroy()
      analysis.destroy()
      session.anchors.releaseAll()
      session.notices.clear()
      liveEditor.current = null
      editor.destroy()
    }
  }, [session, title, hasText])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the sync compares the rest of the note by itself
  useLayoutEffect(() => {
    // On mount this runs after the effect above in the same commit, so the sync is already there.
    // If the text isn't drawn yet there is none, and the `editor` dependency runs this again
    // later.
    const { sync } = liveEditor.current ?? {}
    if (!sync) return
    // This comparison has to come before `applyNoteChange`: up to then the sync still names the
    // earlier note, whose anchors and scroll reserve are dropped here.
    if (sync.noteId !== note.id) {
      session.anchors.releaseAll()
      clearOutlineScrollReserve(scroller.current)
    }
    sync.applyNoteChange(note)
  }, [editor, session, note.id, note.content, note.title, note.version])

  useEffect(() => {
    if (!editor || editor.isEditable === editable) return
    // The second argument keeps Tiptap from emitting an update event, as switching the mode
    // changes no text. The observable state is therefore set by hand on the next line.
    editor.setEditable(editable, false)
    editableState(editor).set(editor.isEditable)
  }, [editor, editable])

  const { stateTransfer } = inputs
  // Whatever `restore` returns becomes the cleanup of this effect.
  useEffect(() => (editor && stateTransfer ? stateTransfer.restore(editor) : undefined), [editor, stateTransfer])

  useEffect(() => {
    // The host gets the scroll function again whenever its callback changes, and the cleanup
    // cancels the previous scroll first. A stable callback avoids that.
    if (!editor || !onEditorReady) return
    const scroll = createPositionScroll(editor, () => findScroller(scroller.current), session.topOverlay.get)
    onEditorReady(scroll.scrollTo)
    return scroll.cancel
  }, [editor, session, onEditorReady])

  useEffect(() => {
    if (noteStats) session.stats.set(noteStats)
  }, [session, noteStats])

  const isFormatPainterActive = useObservableValue(session.formatPainter.isArmed)
  useSearchResultHighlight(editor, note.id, editable, inputs.searchQuery)
  useBlockNavigation(session, note.id)
  useFormatEvents(editor, session, title)
  useSelectReadOnlyText(editor, editable)
  useTouchTracking()
  useInitialCaret(inputs.startAt, editable, editor !== null, title.input, () => editor?.view.focus())

  useImperativeHandle(
    ref,
    () => ({
      flushSave() {
        const live = requireEditor()
        // Text in an open in-place field is stored first, so that the flush can include it.
        // Flushing creates the editor if need be, since a title may have been typed before the
        // text was drawn, whereas discarding and taking a snapshot settle for no editor.
        if (live) saveInPlaceDraft(live.editor)
        return live?.sync.flush()
      },
      discardPending: () => liveEditor.current?.sync.discard(),
      getSnapshot: () => liveEditor.current?.sync.snapshot() ?? null,
      acknowledgeSave: (ack) => liveEditor.current?.sync.acknowledge(ack),
      isReady: () => session.editor !== null,
      appendMarkdown: (markdown) => appendMarkdown(session.editor, markdown),
    }),
    [session, requireEditor],
  )

  const { isPhone, isCompact, isToolbarExpanded, setToolbarExpanded } = layout
  // Null until the editor exists, which is why the children that use the context are drawn only
  // behind an `editor` check.
  const context = useMemo(
    () =>
      editor && {
        editor,
        session,
        note,
        editable,
        isGuest,
        onTagsChange,
        isPhone,
        isCompact,
        isToolbarExpanded,
        setToolbarExpanded,
      },
    [editor, session, note, editable, isGuest, onTagsChange, isPhone, isCompact, isToolbarExpanded, setToolbarExpanded],
  )

  return (
    <EditorContext value={context}>
      <div
        data-note-editor
        data-format-painter-active={isFormatPainterActive}
        data-mobile-editing-compact={isCompact}
        className={clsx(
          scrollsInParent ? 'relative' : 'relative flex h-full min-h-0 flex-col',
          presentationMode && 'tiptap-presentation-mode',
        )}
      >
        {editor && toolbarContainer === undefined && !presentationMode && <Toolbars />}
        {editor && toolbarContainer && createPortal(<Toolbars />, toolbarContainer)}
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard reaches the text by itself */}
        <div
          ref={scroller}
          onMouseDown={(event) => editor && onMouseDownBelow(event, editor)}
          onInput={() => setToolbarExpanded(false)} // the open toolbar would cover the line
          className="note-sheet"
        >
          <article className="note-column">
            {!presentationMode && (
              <header data-mobile-editor-title className="pb-3">
                <TitleField
                  field={title}
                  title={note.title}
                  editable={editable}
                  small={isCompact}
                  onLeave={() => requireEditor()?.sync.commitTitle()}
                  onTyping={inputs.onTitleTyping}
                  onEnter={() => {
                    const editor = requireEditor()?.editor
                    // Position 0 lies before the first block. Tiptap moves it to the first place
                    // that can hold a caret, which is 1 in a note that starts with a paragraph.
                    editor?.commands.setTextSelection(0)
                    editor?.view.focus()
                  }}
                  onSave={() => editable && session.saveNow()}
                />
                {editor && !isCompact && <NoteMetadata />}
              </header>
            )}
            {editor && !windowedSection && <NoteTags />}
            {editor && <EditorContent editor={editor} />}
          </article>
        </div>
        {editor && <EditorOverlays />}
        {editor && !scrollsInParent && <BackToTop scroller={scroller} />}
        {editor && <EditorNoticePill />}
      </div>
    </EditorContext>
  )
})

/** A click into the empty space below a short text places the caret in the text. */
function onMouseDownBelow(event: MouseEvent<HTMLElement>, { view }: Editor): void {
  const { target, currentTarget, button, clientX, clientY } = event
  const isBlank = target === currentTarget || (target instanceof Element && target.matches('.note-column'))
  // `clientWidth` leaves out the scrollbar. For a sheet that starts at x = 100 with a client width
  // of 785, a press at 885 or further right is on the scrollbar and must keep scrolling.
  const isOnScrollbar = clientX >= currentTarget.getBoundingClientRect().left + currentTarget.clientWidth
  if (button !== 0 || !isBlank || isOnScrollbar || clientY < view.dom.getBoundingClientRect().bottom) return
  // The default is prevented only if a caret was placed, since the browser's own handling of the
  // press could move the focus or selection again.
  if (placeCaretBelowText(view)) event.preventDefault()
}

/**
 * Drawn in place if `toolbarContainer` is undefined, or through a portal if it is an element. Null
 * draws no toolbars, so a host can pass it until its container exists.
 */
function Toolbars() {
  return (
    <>
      <EditorToolbars />
      <SearchPanelHost />
    </>
  )
}

/**
 * A windowed editor scrolls in an ancestor with this attribute; otherwise the note sheet itself
 * scrolls.
 */
function findScroller(scroller: HTMLElement | null): HTMLElement | null {
  return scroller?.closest<HTMLElement>('[data-windowed-tiptap-editor]') ?? scroller
}

function appendMarkdown(editor: Editor | null, markdown: string): boolean {
  if (!editor) return false
  try {
    const { state, view } = editor
    const html = markdownToHtml(markdown, 'document')
    const { content } = parseOpenSlice(state.schema, parseInertHtml(html))
    // The size of the document's content is the position after its last block, so the new blocks
    // follow it. The dispatch takes the normal path of a document change.
    view.dispatch(state.tr.insert(state.doc.content.size, content))
    return true
  } catch (error) {
    console.warn('[editor] Markdown could not be appended:', error)
    return false
  }
}
