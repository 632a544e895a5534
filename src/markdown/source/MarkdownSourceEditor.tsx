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
import type { Place } from '@/editor/ui/bubblePlaces'
import { useWritingStart } from '@/editor/useWritingStart'
import { useTouchTracking } from '@/editor/viewState/lastTouch'
import { usePhoneLayout } from '@/editor/viewState/usePhoneLayout'
import { clamp } from '@/lib/clamp'
import { formatNumber } from '@/lib/formatDate'
import { useLatest } from '@/lib/useLatest'
import { isNewNote } from '@/notes/newNoteTyping'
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
import { fileHandlers, pickFileOf } from '../shell/fileInput'
import { createInsertPlaces, type InsertPlace } from '../shell/insertPlaces'
import { LazyPreview } from '../shell/LazyPreview'
import { CompactToolbar, ExpandedToolbar, ViewBar } from '../shell/MarkdownToolbar'
import { NoteHead } from '../shell/NoteHead'
import { SelectionBubble, selectionBubblePlugin } from '../shell/SelectionBubble'
import { SplitHandle } from '../shell/SplitHandle'
import { startSplitScrollSync } from '../shell/splitScroll'
import { TypedLinkPicker } from '../shell/TypedLinkPicker'
import { taskClicks } from '../shell/taskClicks'
import { tickTask } from '../shell/tickTask'
import type { ToolKind } from '../shell/toolbarEntries'
import { insertLibraryFile, uploadFiles } from '../shell/uploadFiles'
import { useAiAssistant } from '../shell/useAiAssistant'
import { coerceViewMode, type MarkdownViewMode } from '../shell/viewMode'
import { useBlockNavigation } from './blockNavigation'
import { goToFoundWords } from './findInText'
import { useFormatEvents } from './formatEvent'
import { noteLinkTrigger, type OpenNoteLink } from './linkTrigger'
import { findVisibleTop } from './sourceStateTransfer'
import { useNoteView } from './useNoteView'
import '@/editor/texts'

export function MarkdownSourceEditor(inputs: SourceEditorInputs) {
  const { note, editable, isGuest = false, onEditorReady } = inputs
  const { t } = useTranslation()
  const { prefs } = useUserPreferences()
  const isNarrow = useMediaQuery('(max-width: 639.98px)')
  const { isCompact, isToolbarExpanded, setToolbarExpanded } = usePhoneLayout(note.id, editable)
  const [chosenMode, setChosenMode] = useState<MarkdownViewMode | null>(null)
  const [isLiveChosen, chooseLive] = useLivePreviewChoice()
  const [isNew] = useState(() => isNewNote(note.id))
  // New notes never open in the preview, and readers never in the source.
  const wantedMode = isNew && prefs.markdownDefaultViewMode === 'preview' ? 'source' : prefs.markdownDefaultViewMode
  const firstMode = rightsOn(note).mayWrite ? wantedMode : 'preview'
  const viewMode = isLiveChosen ? 'live' : coerceViewMode(chosenMode ?? firstMode, isNarrow)
  const isSplit = viewMode === 'split'
  /** Shows one column: the source or the live preview. */
  const isOneSheet = viewMode === 'source' || viewMode === 'live'
  const [ratio, setRatio] = useState(50)
  const [previewText, setPreviewText] = useState<string | null>(null)
  const [counts, setCounts] = useState({ chars: 0, words: 0 })
  const [slash, setSlash] = useState(inactiveSlashQuery)
  const [bubble, setBubble] = useState<Place | null>(null)
  const [mediaSheet, setMediaSheet] = useState<MediaSheetRequest | null>(null)
  const [openLink, setOpenLink] = useState<OpenNoteLink | null>(null)
  const sheet = useRef<HTMLDivElement>(null)
  const host = useRef<HTMLDivElement>(null)
  const area = useRef<HTMLDivElement>(null)
  const column = useRef<HTMLDivElement>(null)
  const [preview, setPreview] = useState<HTMLDivElement | null>(null)
  const [title] = useState(createTitleHandle)
  useTouchTracking()

  const [places] = useState(createInsertPlaces)
  const [listeners] = useState(() => [
    places.extension,
    slashQueryPlugin(setSlash),
    noteLinkTrigger((link) => isGuest || setOpenLink(link)),
    selectionBubblePlugin(setBubble),
    taskClicks,
    copiedHtmlHandlers(places, isGuest ? undefined : (file) => api.attachments.upload(note.id, file)),
    fileHandlers((view, files, source) => {
      if (isGuest) refuseGuestFiles()
      else void uploadFiles(view, places, note.id, files, source)
    }),
  ])
  const current = useNoteView(inputs, {
    host,
    title,
    listeners,
    onCounts: setCounts,
    onTextSettled: (text) => {
      if (!isOneSheet) setPreviewText(text)
    },
  })
  const view = current?.view ?? null
  const goBelowHeading = useEffectEvent(() => {
    const text = view?.state.doc
    // New notes start with a heading, and the text goes below it.
    if (inputs.startAt && text && /^#[^\n]*\n+$/.test(text.sliceString(0, 1000))) {
      view.dispatch({ selection: { anchor: text.length } })
    }
  })
  useEffect(() => {
    if (view) goBelowHeading()
  }, [view])
  useWritingStart(inputs.startAt, view !== null && editable, title.input, (typed) => {
    view?.focus()
    if (typed) view?.dispatch(view.state.replaceSelection(typed), { userEvent: 'input.type' })
  })

  const { searchQuery = '' } = inputs
  useEffect(() => {
    if (view && searchQuery.trim()) goToFoundWords(view, searchQuery)
  }, [view, searchQuery])

  // Updates the preview with the current text when it opens.
  useEffect(() => setPreviewText(isOneSheet || !current ? null : current.session.text), [isOneSheet, current])
  useEffect(() => {
    if (isSplit && view && column.current && preview) return startSplitScrollSync(view, column.current, preview)
  }, [isSplit, view, preview])

  useBlockNavigation(note.id, { view, preview, isPreview: viewMode === 'preview' })
  useFormatEvents(view, note.id, title, preview, () => setChosenMode('source'))

  const reveal = useEffectEvent((position: number) => {
    if (!view) return
    const anchor = clamp(position, 0, view.state.doc.length)
    const hasScrolled = preview && scrollPreviewToPosition(preview, anchor)
    if (viewMode === 'preview' && hasScrolled) return
    const effects = EditorView.scrollIntoView(anchor, { y: 'start', yMargin: 40 })
    view.dispatch({ selection: { anchor }, effects })
    if (isOneSheet) view.focus()
  })

  useEffect(() => {
    if (view) onEditorReady?.((position) => reveal(position))
  }, [view, onEditorReady])

  /** The first visible position, which the next view scrolls to, and whether the source had the focus. */
  const left = useRef({ top: 0, hasFocus: false })
  useEffect(() => {
    const isPreview = viewMode === 'preview'
    if (!view || (isPreview && !preview)) return
    const { top, hasFocus } = left.current
    left.current = { top: 0, hasFocus: hasFocus && isPreview }
    if (top && isPreview && preview) scrollPreviewToPosition(preview, top, undefined, 'instant')
    else if (top) view.dispatch({ effects: EditorView.scrollIntoView(top, { y: 'start', yMargin: 0 }) })
    if (hasFocus && !isPreview) view.focus()
  }, [view, viewMode, preview])

  const assistant = useAiAssistant(view, places)
  const closeMediaSheet = () => {
    setMediaSheet(null)
    setToolbarExpanded(false) // the open toolbar would cover the inserted content
  }

  const openTool = async (kind: ToolKind) => {
    if (!view) return
    if (kind === 'assistant') return assistant.open()
    if (kind === 'library') return insertLibraryFile(view, places)
    if (kind !== 'file' && isMobileMediaLayout()) {
      const gaps = new Map<File, InsertPlace>()
      const insert: MediaSheetRequest['insert'] = (files, follow) =>
        uploadFiles(view, places, note.id, files, 'editor', { follow, gaps })
      setMediaSheet({ kind, insert })
      return
    }
    const place = places.take(view.state.selection.main)
    const file = await pickFileOf(kind)
    if (file) await uploadFiles(view, places, note.id, [file], 'editor', { at: place })
    places.release(place)
  }

  const latestOpenTool = useLatest(openTool)
  const isElsewhere = !isInCurrentSpace(note)
  const slashItems = useMemo(
    () =>
      [
        ...buildMarkdownSlashItems(t, {
          onImageUpload: () => void latestOpenTool.current('image'),
          onLibrary: () => void latestOpenTool.current('library'),
          onAssistant: () => void latestOpenTool.current('assistant'),
        }),
        ...buildMarkdownJournalSlashItems(places),
      ].filter(({ id }) => isCommandOffered(id, isGuest, isElsewhere)),
    [t, places, isGuest, isElsewhere],
  )

  const tick = async (index: number, checked: boolean) => {
    if (!view || previewText === null) return
    await tickTask(view, { shown: previewText, index, checked })
    setPreviewText(view.state.doc.toString())
  }

  const toolbar = {
    getView: () => view,
    source: current?.source ?? { undo: () => false, redo: () => false },
    viewMode,
    onViewModeChange: (mode: MarkdownViewMode) => {
      const edge = sheet.current?.getBoundingClientRect().top ?? 0
      if (viewMode === 'preview') left.current.top = preview ? findPositionAbove(preview, edge + 1) : 0
      else if (view) left.current = { top: findVisibleTop(view), hasFocus: view.hasFocus }
      chooseLive(mode === 'live')
      setChosenMode(mode === 'live' ? 'source' : mode)
    },
    onTool: (kind: ToolKind) => void openTool(kind),
    isMoreOpen: isToolbarExpanded,
    onMoreChange: setToolbarExpanded,
    isGuest,
  }
  return (
    <div
      data-note-editor
      data-markdown-mobile-editing-compact={isCompact}
      className="relative flex h-full flex-col overflow-hidden bg-bg"
    >
      {editable ? (
        <>
          <CompactToolbar {...toolbar} />
          <ExpandedToolbar {...toolbar} />
        </>
      ) : (
        <ViewBar {...toolbar} isCommenter={note.permission === 'comment'} />
      )}
      {/* The text scrolls together with its title, except in the split view, whose columns scroll separately. */}
      <div ref={sheet} className={clsx('flex min-h-0 flex-1 flex-col', !isSplit && 'overflow-y-auto')}>
        <div
          data-markdown-mobile-title
          className={clsx(
            'mx-auto w-full flex-none px-6 pt-7 pb-3 max-md:px-[18px] max-md:pt-4',
            { source: 'max-w-[768px]', live: 'max-w-[768px]', preview: 'max-w-[860px]', split: '' }[viewMode],
          )}
        >
          <NoteHead inputs={inputs} title={title} current={current} isCompact={isCompact} />
        </div>
        <div ref={area} className={clsx('flex flex-1', isSplit && 'min-h-0 border-t')}>
          <div
            ref={column}
            style={isSplit ? { width: `${ratio}%` } : undefined}
            className={clsx(
              viewMode === 'preview' && 'hidden',
              isSplit ? 'min-w-0 overflow-y-auto px-6 pt-4' : 'mx-auto w-full max-w-[768px] px-6 max-md:px-[18px]',
            )}
          >
            <div ref={host} className={clsx('sorna-md-editor min-h-full', isOneSheet && 'printed-source')} />
          </div>
          {isSplit && <SplitHandle area={area} ratio={ratio} onRatioChange={setRatio} />}
          {!isOneSheet && previewText !== null && (
            <div style={isSplit ? { width: `${100 - ratio}%` } : undefined} className="min-w-0 flex-1">
              <LazyPreview
                markdown={previewText}
                compact={isSplit}
                containerRef={setPreview}
                scroller={isSplit ? undefined : sheet}
                onTaskCheckboxChange={editable ? tick : undefined}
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
          {openLink && <TypedLinkPicker view={view} link={openLink} note={note} onClose={() => setOpenLink(null)} />}
          {slash.active && (
            <MarkdownSlashMenu
              state={slash}
              items={slashItems}
              view={view}
              onClose={() => setSlash(inactiveSlashQuery)}
            />
          )}
          {bubble && <SelectionBubble view={view} position={bubble} isGuest={isGuest} onTool={toolbar.onTool} />}
          {assistant.panel}
        </>
      )}
    </div>
  )
}
