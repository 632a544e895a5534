/*
 * Shows a note's Markdown as source, live preview, split view or rendered preview, together with
 * its title, toolbar and menus. `useNoteView` supplies the CodeMirror view, which is `null` at
 * first, so effects that need it wait for it. The mode follows from the live preview choice, the
 * mode picked here, the preferences and the user's rights. Settled text flows from the editor into
 * `previewText`, and task clicks in the preview flow back through `toggleTask`. Editor plugins
 * report slash queries, typed links and selections through state setters, which open the matching
 * menus. Uploads, library files and the assistant share one set of insert anchors.
 */
import { EditorView } from '@codemirror/view'
import clsx from 'clsx'
import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { rightsOn } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { isCommandOffered, refuseGuestFiles } from '@/editor/guestWriting'
import { MediaSheet, type MediaSheetRequest } from '@/editor/media/MediaSheet'
import { isMobileMediaLayout } from '@/editor/media/mobileMediaLayout'
import { createTitleHandle } from '@/editor/titleDraft'
import type { Point } from '@/editor/ui/bubblePositions'
import { useInitialCaret } from '@/editor/useInitialCaret'
import { useTouchTracking } from '@/editor/viewState/lastTouch'
import { usePhoneLayout } from '@/editor/viewState/usePhoneLayout'
import { clamp } from '@/lib/clamp'
import { formatNumber } from '@/lib/formatDate'
import { useLatest } from '@/lib/useLatest'
import { isNewNote } from '@/notes/newNote'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { useMediaQuery } from '@/ui/useMediaQuery'
import { buildMarkdownJournalSlashItems } from '../commands/journalItems'
import { MarkdownSlashMenu } from '../commands/MarkdownSlashMenu'
import { buildMarkdownSlashItems } from '../commands/slashItems'
import { inactiveSlashQuery, slashQueryPlugin } from '../commands/slashQuery'
import type { SourceEditorInputs } from '../editorInputs'
import { LazyLivePreview } from '../live/LazyLivePreview'
import { useLivePreviewChoice } from '../live/livePreviewChoice'
import { findPositionAbove, scrollPreviewToPosition } from '../preview/scrollPreview'
import { copiedHtmlHandlers } from '../shell/copiedHtmlInput'
import { fileHandlers, pickFileOfKind } from '../shell/fileInput'
import { createInsertAnchors, type InsertAnchor } from '../shell/insertAnchors'
import { LazyPreview } from '../shell/LazyPreview'
import { CompactToolbar, ExpandedToolbar, ReadOnlyToolbar } from '../shell/MarkdownToolbar'
import { NoteHead } from '../shell/NoteHead'
import { SelectionBubble, selectionBubblePlugin } from '../shell/SelectionBubble'
import { SplitHandle } from '../shell/SplitHandle'
import { setTaskChecked } from '../shell/setTaskChecked'
import { startSplitScrollSync } from '../shell/splitScroll'
import { TypedLinkPicker } from '../shell/TypedLinkPicker'
import { taskClickHandler } from '../shell/taskClicks'
import type { ToolKind } from '../shell/toolbarEntries'
import { insertLibraryFile, uploadFiles } from '../shell/uploadFiles'
import { useAiAssistant } from '../shell/useAiAssistant'
import { coerceViewMode, type MarkdownViewMode } from '../shell/viewMode'
import { useBlockNavigation } from './blockNavigation'
import { goToSearchMatch } from './findInText'
import { noteLinkTrigger, type TypedNoteLink } from './linkTrigger'
import { findVisibleTop } from './sourceStateTransfer'
import { useEditorRegistration } from './useEditorRegistration'
import { useNoteView } from './useNoteView'
import '@/editor/texts'

export function MarkdownSourceEditor(inputs: SourceEditorInputs) {
  const { note, editable, isGuest = false, onEditorReady } = inputs
  const { t } = useTranslation()
  const { prefs } = useUserPreferences()
  const isNarrow = useMediaQuery('(max-width: 639.98px)')
  const { isCompact, isToolbarExpanded, setToolbarExpanded } = usePhoneLayout(note.id, editable)
  // `null` until a mode is picked, so that until then the mode follows the preferences and rights.
  const [chosenMode, setChosenMode] = useState<MarkdownViewMode | null>(null)
  const [isLivePreviewOn, setLivePreviewOn] = useLivePreviewChoice()
  // Read once on mounting, so that the default mode doesn't change under the user when the note
  // stops counting as new.
  const [isNew] = useState(() => isNewNote(note.id))
  // New notes never open in the preview, and readers never in the source.
  const defaultMode = isNew && prefs.markdownDefaultViewMode === 'preview' ? 'source' : prefs.markdownDefaultViewMode
  const initialMode = rightsOn(note).mayWrite ? defaultMode : 'preview'
  // The live preview overrides the picked mode. The narrow-screen fallback isn't stored: with
  // `split` picked, a narrow window shows `source`, and widening it brings the split view back.
  const viewMode = isLivePreviewOn ? 'live' : coerceViewMode(chosenMode ?? initialMode, isNarrow)
  const isSplit = viewMode === 'split'
  // Means that the source is shown without a rendered preview beside it. The `preview` mode isn't
  // included, although it has one column too.
  const isOneColumn = viewMode === 'source' || viewMode === 'live'
  const [ratio, setRatio] = useState(50)
  // `null` while no preview is shown. An empty note has an empty string here, which still renders
  // the preview.
  const [previewText, setPreviewText] = useState<string | null>(null)
  const [counts, setCounts] = useState({ chars: 0, words: 0 })
  const [slashQuery, setSlashQuery] = useState(inactiveSlashQuery)
  const [bubble, setBubble] = useState<Point | null>(null)
  const [mediaSheet, setMediaSheet] = useState<MediaSheetRequest | null>(null)
  const [typedLink, setTypedLink] = useState<TypedNoteLink | null>(null)
  // Scrolls the title and text in every mode but the split view, where `column` scrolls the source
  // instead.
  const scroller = useRef<HTMLDivElement>(null)
  const container = useRef<HTMLDivElement>(null)
  const columns = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  // State instead of a ref, because the preview is mounted later than this component and the
  // effects below must run again when its element appears.
  const [preview, setPreview] = useState<HTMLDivElement | null>(null)
  const [title] = useState(createTitleHandle)
  useTouchTracking()

  // The same instance must be used for the extension and for every insertion, since the extension
  // is what connects these anchors to the editor.
  const [anchors] = useState(createInsertAnchors)
  // Created once, so that the editor keeps the same extensions across renders. The callbacks
  // therefore use `note.id` and `isGuest` from the first render, while the state setters stay the
  // same for the component's lifetime.
  const [extensions] = useState(() => [
    anchors.extension,
    slashQueryPlugin(setSlashQuery),
    noteLinkTrigger((link) => isGuest || setTypedLink(link)),
    selectionBubblePlugin(setBubble),
    taskClickHandler,
    copiedHtmlHandlers(anchors, isGuest ? undefined : (file) => api.attachments.upload(note.id, file)),
    fileHandlers((view, files, source) => {
      if (isGuest) refuseGuestFiles()
      else void uploadFiles(view, anchors, note.id, files, source)
    }),
  ])
  const noteView = useNoteView(inputs, {
    container,
    title,
    extensions,
    onCounts: setCounts,
    // Without a preview the text isn't copied into state. The effect below fills it in when the
    // preview opens.
    onTextSettled: (text) => {
      if (!isOneColumn) setPreviewText(text)
    },
  })
  const view = noteView?.view ?? null
  // Handles a note that has nothing but a heading line and line breaks: for `# Plan` followed by
  // two breaks the caret goes to position 8, the end of the text. Any further text makes the
  // pattern fail, and the caret stays. As an effect event it reads the current inputs without
  // making the effect run again when they change.
  const moveCaretBelowHeading = useEffectEvent(() => {
    const text = view?.state.doc
    // New notes start with a heading, and the text goes below it.
    if (inputs.startAt && text && /^#[^\n]*\n+$/.test(text.sliceString(0, 1000))) {
      view.dispatch({ selection: { anchor: text.length } })
    }
  })
  useEffect(() => {
    if (view) moveCaretBelowHeading()
  }, [view])
  useInitialCaret(inputs.startAt, editable, view !== null, title.input, () => view?.focus())

  const { searchQuery } = inputs
  // Runs again for each new search text, and also when the view arrives after the search text was
  // set.
  useEffect(() => {
    if (view && searchQuery) goToSearchMatch(view, searchQuery)
  }, [view, searchQuery])

  // Updates the preview with the current text when it opens.
  useEffect(() => setPreviewText(isOneColumn || !noteView ? null : noteView.session.text), [isOneColumn, noteView])
  // Starts only when both columns exist. The returned function becomes the effect's cleanup, so
  // leaving the split view or replacing the preview element ends the old synchronization.
  useEffect(() => {
    if (isSplit && view && column.current && preview) return startSplitScrollSync(view, column.current, preview)
  }, [isSplit, view, preview])

  useBlockNavigation(note.id, { view, preview, isPreview: viewMode === 'preview' })
  useEditorRegistration(view, note.id, title, preview, () => setChosenMode('source'))

  // Scrolls whichever views are shown to a position in the Markdown text. The preview is tried
  // first, and in preview mode success ends the call. In the split view both columns scroll. If
  // the preview can't show the position, the source still gets the selection.
  const scrollToPosition = useEffectEvent((position: number) => {
    if (!view) return
    // The position may come from a longer text: 500 in a note of 120 characters becomes 120.
    // CodeMirror throws for a selection outside the document.
    const anchor = clamp(position, 0, view.state.doc.length)
    const hasScrolled = preview && scrollPreviewToPosition(preview, anchor)
    if (viewMode === 'preview' && hasScrolled) return
    const effects = EditorView.scrollIntoView(anchor, { y: 'start', yMargin: 40 })
    view.dispatch({ selection: { anchor }, effects })
    // In the split view the focus stays where it is.
    if (isOneColumn) view.focus()
  })

  // Hands out a wrapper around the effect event, so that the receiver can keep one function per
  // view and still reach the current mode and preview.
  useEffect(() => {
    if (view) onEditorReady?.((position) => scrollToPosition(position))
  }, [view, onEditorReady])

  /** The first visible position, which the next view scrolls to, and whether the source had the focus. */
  const previousView = useRef({ top: 0, hasFocus: false })
  // Applies the position that `onViewModeChange` saved before the switch. A `top` of 0 means that
  // there is nothing to restore.
  useEffect(() => {
    const isPreview = viewMode === 'preview'
    // Returning before the saved values are cleared keeps them for the run that follows when the
    // preview has rendered.
    if (!view || (isPreview && !preview)) return
    const { top, hasFocus } = previousView.current
    // The position is used up, so that later runs don't scroll again. The focus is remembered
    // through the preview: a focused source leaves `hasFocus` set while the preview is open, and
    // returning to the source focuses it and clears the flag.
    previousView.current = { top: 0, hasFocus: hasFocus && isPreview }
    if (top && isPreview && preview) scrollPreviewToPosition(preview, top, undefined, 'instant')
    else if (top) view.dispatch({ effects: EditorView.scrollIntoView(top, { y: 'start', yMargin: 0 }) })
    if (hasFocus && !isPreview) view.focus()
  }, [view, viewMode, preview])

  const assistant = useAiAssistant(view, anchors)
  const closeMediaSheet = () => {
    setMediaSheet(null)
    setToolbarExpanded(false) // the open toolbar would cover the inserted content
  }

  // Runs a tool from the toolbar, the slash menu or the selection bubble. The assistant and the
  // library have their own flows. Other kinds use the media sheet in the mobile layout, except
  // `file`, which goes straight to the file picker like everything on larger layouts.
  const openTool = async (kind: ToolKind) => {
    if (!view) return
    if (kind === 'assistant') return assistant.open()
    if (kind === 'library') return insertLibraryFile(view, anchors)
    if (kind !== 'file' && isMobileMediaLayout()) {
      // Lives as long as this sheet request, so that repeated calls of `insert` share the anchors
      // stored for each file.
      const retryAnchors = new Map<File, InsertAnchor>()
      const insert: MediaSheetRequest['insert'] = (files, onProgress) =>
        uploadFiles(view, anchors, note.id, files, 'editor', { onProgress, retryAnchors })
      setMediaSheet({ kind, insert })
      return
    }
    // Created before the picker opens, because the selection and the text can change while
    // waiting. The anchor marks the original place for the upload and is released afterwards, also
    // when no file was picked.
    const anchor = anchors.create(view.state.selection.main)
    const file = await pickFileOfKind(kind)
    if (file) await uploadFiles(view, anchors, note.id, [file], 'editor', { anchor })
    anchors.release(anchor)
  }

  // Lets the memoized slash items call the `openTool` of the latest render. The first one still
  // sees a `null` view and would do nothing.
  const latestOpenTool = useLatest(openTool)
  const isInOtherSpace = !isInCurrentSpace(note)
  // Journal commands come after the general ones, and both pass the same filter for guests and for
  // notes in other spaces.
  const slashItems = useMemo(
    () =>
      [
        ...buildMarkdownSlashItems(t, {
          onImageUpload: () => void latestOpenTool.current('image'),
          onLibrary: () => void latestOpenTool.current('library'),
          onAssistant: () => void latestOpenTool.current('assistant'),
        }),
        ...buildMarkdownJournalSlashItems(anchors),
      ].filter(({ id }) => isCommandOffered(id, isGuest, isInOtherSpace)),
    [t, anchors, isGuest, isInOtherSpace],
  )

  // The index counts tasks in the rendered text, which can lag behind the editor until typing
  // settles. That is why `previewText` is passed along with it.
  const toggleTask = async (index: number, checked: boolean) => {
    if (!view || previewText === null) return
    await setTaskChecked(view, { previewText, index, checked })
    // Updates the preview at once instead of waiting for the text to settle, so that the next
    // click counts tasks in the current text.
    setPreviewText(view.state.doc.toString())
  }

  // Shared by all three toolbars. Until the note view exists, undo and redo report that they did
  // nothing.
  const toolbarProps = {
    getView: () => view,
    source: noteView?.source ?? { undo: () => false, redo: () => false },
    viewMode,
    // Must measure before the mode changes, because the next render hides or removes the column
    // that is visible now.
    onViewModeChange: (mode: MarkdownViewMode) => {
      const visibleTop = scroller.current?.getBoundingClientRect().top ?? 0
      // Sets only `top` when leaving the preview, so that the focus remembered from the source
      // survives. The other modes replace both values.
      if (viewMode === 'preview') previousView.current.top = preview ? findPositionAbove(preview, visibleTop + 1) : 0
      else if (view) previousView.current = { top: findVisibleTop(view), hasFocus: view.hasFocus }
      // `live` is kept in its own choice, not in `chosenMode`. Storing `source` beside it means
      // that turning the live preview off elsewhere leaves the plain source.
      setLivePreviewOn(mode === 'live')
      setChosenMode(mode === 'live' ? 'source' : mode)
    },
    onTool: (kind: ToolKind) => void openTool(kind),
    isMoreOpen: isToolbarExpanded,
    onMoreChange: setToolbarExpanded,
    isGuest,
  }
  // In preview mode the source column is hidden with CSS but stays mounted, because the editor
  // lives in `container` and commands such as task clicks still change its text. The preview is
  // mounted only when it has text to show. In the split view the widths add up to 100: a ratio of
  // 60 leaves 40 percent for the preview.
  return (
    <div
      data-note-editor
      data-markdown-mobile-editing-compact={isCompact}
      className="relative flex h-full flex-col overflow-hidden bg-bg"
    >
      {editable ? (
        <>
          <CompactToolbar {...toolbarProps} />
          <ExpandedToolbar {...toolbarProps} />
        </>
      ) : (
        <ReadOnlyToolbar {...toolbarProps} isCommenter={note.permission === 'comment'} />
      )}
      {/* The text scrolls together with its title, except in the split view, whose columns scroll separately. */}
      <div
        ref={scroller}
        onInput={() => setToolbarExpanded(false)} // the open toolbar would cover the line
        className={clsx('flex min-h-0 flex-1 flex-col', !isSplit && 'overflow-y-auto')}
      >
        <div
          data-markdown-mobile-title
          className={clsx(
            'mx-auto w-full flex-none px-6 pt-7 pb-3 max-md:px-[18px] max-md:pt-4',
            { source: 'max-w-[768px]', live: 'max-w-[768px]', preview: 'max-w-[860px]', split: '' }[viewMode],
          )}
        >
          <NoteHead inputs={inputs} title={title} noteView={noteView} isCompact={isCompact} />
        </div>
        <div ref={columns} className={clsx('flex flex-1', isSplit && 'min-h-0 border-t')}>
          <div
            ref={column}
            style={isSplit ? { width: `${ratio}%` } : undefined}
            className={clsx(
              viewMode === 'preview' && 'hidden',
              isSplit ? 'min-w-0 overflow-y-auto px-6 pt-4' : 'mx-auto w-full max-w-[768px] px-6 max-md:px-[18px]',
            )}
          >
            <div ref={container} className={clsx('sorna-md-editor min-h-full', isOneColumn && 'printed-source')} />
          </div>
          {isSplit && <SplitHandle container={columns} ratio={ratio} onRatioChange={setRatio} />}
          {!isOneColumn && previewText !== null && (
            <div style={isSplit ? { width: `${100 - ratio}%` } : undefined} className="min-w-0 flex-1">
              <LazyPreview
                markdown={previewText}
                compact={isSplit}
                isMain={!isSplit}
                containerRef={setPreview}
                scroller={isSplit ? undefined : scroller}
                onTaskCheckboxChange={editable ? toggleTask : undefined}
              />
            </div>
          )}
        </div>
      </div>
      {!isCompact && (
        <div
          data-markdown-mobile-status
          className="flex flex-none items-center gap-1.5 border-t px-4 py-1 text-quaternary text-xs tabular-nums"
        >
          <span>{formatNumber(counts.chars) + t('tiptap.chars', { count: counts.chars })}</span>
          <span>·</span>
          <span>{formatNumber(counts.words) + t('tiptap.words', { count: counts.words })}</span>
          <span className="ml-auto">Markdown</span>
        </div>
      )}
      {view && viewMode === 'live' && <LazyLivePreview view={view} editable={editable} />}
      {/* Stays open when the note becomes read-only, so that the chosen files aren't lost. */}
      {mediaSheet && <MediaSheet {...mediaSheet} onClose={closeMediaSheet} />}
      {view && editable && (
        <>
          {typedLink && <TypedLinkPicker view={view} link={typedLink} note={note} onClose={() => setTypedLink(null)} />}
          {slashQuery.active && (
            <MarkdownSlashMenu
              state={slashQuery}
              items={slashItems}
              view={view}
              onClose={() => setSlashQuery(inactiveSlashQuery)}
            />
          )}
          {bubble && <SelectionBubble view={view} position={bubble} isGuest={isGuest} onTool={toolbarProps.onTool} />}
          {assistant.panel}
        </>
      )}
    </div>
  )
}
