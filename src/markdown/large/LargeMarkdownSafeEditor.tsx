/*
 * Shows the source of a large Markdown note in CodeMirror, with its title, a banner, counts and a
 * switch to a preview. `useNoteView` gets options that are built once per mount, and reports
 * counts, settled text and sharing back into state. The preview renders a snapshot, so edits to
 * the source don't reach it until a new snapshot is taken. Ticking a task goes the other way: the
 * source is changed first and its text then becomes the snapshot.
 */
import { EditorView } from '@codemirror/view'
import clsx from 'clsx'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { type EditorRuntimeMode, formatDocumentSize } from '@/content/runtime'
import { refuseGuestFiles } from '@/editor/guestWriting'
import { createTitleHandle } from '@/editor/titleDraft'
import { usePhoneLayout } from '@/editor/viewState/usePhoneLayout'
import { clamp } from '@/lib/clamp'
import { formatNumber } from '@/lib/formatDate'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { Badge } from '@/ui/Badge'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import type { SourceEditorInputs } from '../editorInputs'
import { scrollPreviewToPosition } from '../preview/scrollPreview'
import { copiedHtmlHandlers } from '../shell/copiedHtmlInput'
import { fileHandlers } from '../shell/fileInput'
import { createInsertAnchors } from '../shell/insertAnchors'
import { LazyPreview } from '../shell/LazyPreview'
import { NoteHead } from '../shell/NoteHead'
import { setTaskChecked } from '../shell/setTaskChecked'
import { TypedLinkPicker } from '../shell/TypedLinkPicker'
import { taskClickHandler } from '../shell/taskClicks'
import { uploadFiles } from '../shell/uploadFiles'
import { useBlockNavigation } from '../source/blockNavigation'
import { goToSearchMatch } from '../source/findInText'
import { noteLinkTrigger, type TypedNoteLink } from '../source/linkTrigger'
import { useEditorRegistration } from '../source/useEditorRegistration'
import { type LargeTextOptions, type NoteView, useNoteView } from '../source/useNoteView'
import { afterPaint } from './afterPaint'
import { openBackgroundAnalyzer } from './backgroundAnalyzer'
import { LargeNoteBanner } from './LargeNoteBanner'
import { largeTextExtensions } from './largeTextExtensions'
import '@/editor/texts'

/**
 * Milliseconds that the session waits after typing before it saves.
 */
const saveDelay = 1200
/** Hidden in low panes, to leave space for the text. */
const hiddenInLowPanes = '[@container_(max-height:480px)]:hidden'

/** The editor for very large Markdown notes. It renders only visible text and analyzes it in the background. */
export function LargeMarkdownSafeEditor({ mode, ...inputs }: SourceEditorInputs & { mode: EditorRuntimeMode }) {
  const { note, editable, isGuest = false, onEditorReady, searchQuery } = inputs
  const { t } = useTranslation()
  const { isCompact } = usePhoneLayout(note.id, editable)
  const container = useRef<HTMLDivElement>(null)
  const [title] = useState(createTitleHandle)
  // Counts UTF-16 units, so an emoji such as 😀 counts as two. The stored text gives the first
  // value, which `onTextSettled` replaces later.
  const [characters, setCharacters] = useState(note.content.length)
  const [words, setWords] = useState(0)
  const [isAnalyzing, setAnalyzing] = useState(true)
  const [isCollaborative, setCollaborative] = useState(false)
  /** The text at the time of opening the preview, or `null` while the source is shown. */
  const [snapshot, setSnapshot] = useState<string | null>(null)
  // State rather than a ref, because setting it renders again and hands the new element to the
  // hooks below.
  const [preview, setPreview] = useState<HTMLDivElement | null>(null)

  // Set by the `noteLinkTrigger` extension and cleared when the picker closes.
  const [typedLink, setTypedLink] = useState<TypedNoteLink | null>(null)

  // Lets the blur handler, which is created before there is a view, reach the current one.
  const latestNoteView = useRef<NoteView | null>(null)
  const [anchors] = useState(createInsertAnchors)
  // The initializer runs once per mount, so these handlers keep the `note.id` and `isGuest` of the
  // first render. For guests, typing a link opens no picker and copied HTML gets no upload
  // function.
  const [extensions] = useState(() => [
    anchors.extension,
    taskClickHandler,
    noteLinkTrigger((link) => isGuest || setTypedLink(link)),
    copiedHtmlHandlers(anchors, isGuest ? undefined : (file) => api.attachments.upload(note.id, file)),
    fileHandlers((view, files, source) => {
      // The upload isn't awaited, so the handler returns at once while the files are still being
      // sent.
      if (isGuest) refuseGuestFiles()
      else void uploadFiles(view, anchors, note.id, files, source)
    }),
    EditorView.domEventHandlers({ blur: () => latestNoteView.current?.session.flushSave() }),
  ])
  // Also built only once: a changed `mode` would alter the banner but not the extensions. The
  // components that choose this editor set `key={mode}`, which mounts it anew for another mode.
  const [largeTextOptions] = useState<LargeTextOptions>(() => ({
    presentation: largeTextExtensions(mode),
    label: t('markdown.largeDocument.editorLabel'),
    sessionOptions: {
      saveDelay,
      // Progress goes straight to `setAnalyzing`, while counts and headings take the way through
      // `listener`.
      openAnalyzer: (view, listener) => openBackgroundAnalyzer(view, listener, setAnalyzing),
    },
    afterPaint,
  }))
  const noteView = useNoteView(inputs, {
    container,
    title,
    extensions,
    largeTextOptions,
    // Only the words are taken from the analysis. The length comes from the text itself, so the
    // two numbers in the footer can change at different times.
    onCounts: (counts) => setWords(counts.words),
    onTextSettled: (text) => setCharacters(text.length),
    onShared: setCollaborative,
  })
  const view = noteView?.view ?? null
  // Refs shouldn't be written while rendering, hence the effect. As long as the ref is `null`, a
  // blur saves nothing.
  useEffect(() => {
    latestNoteView.current = noteView
  }, [noteView])

  useBlockNavigation(note.id, { view, preview, isPreview: snapshot !== null })
  // The last argument closes the preview by dropping the snapshot, without the change of focus
  // that `switchPreview` makes.
  useEditorRegistration(view, note.id, title, preview, () => setSnapshot(null))
  // Waits for the view, and runs again when the view is replaced or the query changes. An empty
  // query leaves the position alone.
  useEffect(() => {
    if (view && searchQuery) goToSearchMatch(view, searchQuery)
  }, [view, searchQuery])

  // An effect event sees the preview and view of the latest render, although the function that
  // calls it is handed out only when the view changes. With an open preview, only the preview
  // scrolls and the selection in the source stays.
  const scrollToPosition = useEffectEvent((position: number) => {
    if (preview) scrollPreviewToPosition(preview, position)
    if (preview || !view) return
    // CodeMirror throws for a selection outside the document. In a text of 100 characters,
    // position 250 becomes 100.
    const anchor = clamp(position, 0, view.state.doc.length)
    view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'start', yMargin: 40 }) })
    // Focus would open the on-screen keyboard on touch devices.
    if (!isTouchDevice()) view.focus()
  })

  // React doesn't allow passing an effect event to other code, so a small function that calls it
  // is passed instead.
  useEffect(() => {
    if (view) onEditorReady?.((position) => scrollToPosition(position))
  }, [view, onEditorReady])

  const switchPreview = (isPreview: boolean) => {
    // Without a view there is no text to show, so the snapshot stays `null` and the source remains
    // visible.
    setSnapshot(isPreview && noteView ? noteView.session.text : null)
    // The source is still hidden until React has rendered, and hidden elements can't take focus.
    // The next frame comes after that.
    if (!isPreview) requestAnimationFrame(() => view?.focus())
  }

  // `index` refers to a task in the snapshot, not in the current source, so the snapshot's text is
  // passed along with it.
  const toggleTask = async (index: number, checked: boolean) => {
    if (!view || snapshot === null) return
    await setTaskChecked(view, { previewText: snapshot, index, checked })
    // The preview may have been closed during the wait. `shown` is then `null` and stays so, which
    // keeps a late result from opening it again.
    setSnapshot((shown) => shown && view.state.doc.toString())
  }
  // The root is a size container, which the query in `hiddenInLowPanes` measures. The source
  // element is only hidden during the preview, never removed, because the editor's DOM lives in
  // it.
  return (
    <div data-note-editor className="flex h-full flex-col overflow-hidden bg-bg [container-type:size]">
      {!isCompact && (
        <LargeNoteBanner
          tone={mode === 'lightweight-edit' ? 'warning' : 'info'}
          title={t(
            mode === 'lightweight-edit'
              ? 'markdown.largeDocument.lightweightMode'
              : 'markdown.largeDocument.viewportMode',
          )}
          size={formatDocumentSize(characters)}
          className={hiddenInLowPanes}
        >
          {t(
            mode === 'lightweight-edit'
              ? 'markdown.largeDocument.lightweightModeDesc'
              : 'markdown.largeDocument.viewportModeDesc',
          )}
        </LargeNoteBanner>
      )}
      <div className="flex-none px-6 pt-5 pb-2 max-md:px-[18px] max-md:pt-3">
        <NoteHead inputs={inputs} title={title} noteView={noteView} isCompact={isCompact} />
      </div>
      <div
        className={clsx(
          'flex flex-none items-center gap-1.5 border-b px-6 pb-2 max-md:px-[18px]',
          isCompact && 'hidden',
        )}
      >
        <Badge>Markdown</Badge>
        <Badge>{t('markdown.largeDocument.viewportRendering')}</Badge>
        {isAnalyzing && <span className="text-quaternary text-xs">{t('markdown.largeDocument.analyzing')}</span>}
        <span className="flex-1" />
        <SegmentedChoice
          look="raised"
          small
          label={t('markdown.largeDocument.viewportRendering')}
          value={snapshot === null ? 'source' : 'preview'}
          options={[
            { value: 'source', label: t('markdown.source') },
            { value: 'preview', label: t('markdown.preview.title') },
          ]}
          onChange={(shown) => switchPreview(shown === 'preview')}
        />
      </div>
      <div className="relative min-h-0 flex-1">
        <div
          ref={container}
          data-large-markdown-source
          className={clsx('sorna-md-editor h-full', snapshot !== null && 'hidden')}
        />
        {view && editable && typedLink && (
          <TypedLinkPicker view={view} link={typedLink} note={note} onClose={() => setTypedLink(null)} />
        )}
        {snapshot !== null && (
          <div data-large-markdown-preview className="h-full">
            <LazyPreview
              markdown={snapshot}
              isMain
              containerRef={setPreview}
              onTaskCheckboxChange={editable ? toggleTask : undefined}
            />
          </div>
        )}
      </div>
      {!isCompact && (
        <div className="flex flex-none items-center gap-1.5 border-t whitespace-nowrap px-4 py-1 text-quaternary text-xs tabular-nums">
          <span>{formatNumber(characters) + t('tiptap.chars', { count: characters })}</span>
          <span>·</span>
          <span>{formatNumber(words) + t('tiptap.words')}</span>
          <span className="max-md:hidden">·</span>
          <span className="max-md:hidden">
            {t(snapshot === null ? 'markdown.largeDocument.sourceMode' : 'markdown.largeDocument.snapshotPreview')}
          </span>
          <span className="ml-auto truncate">
            {t(isCollaborative ? 'markdown.largeDocument.collaborationDebounced' : 'markdown.largeDocument.autoSave')}
          </span>
        </div>
      )}
    </div>
  )
}
