import { EditorView } from '@codemirror/view'
import clsx from 'clsx'
import {
  type KeyboardEvent,
  lazy,
  type PointerEvent as ReactPointerEvent,
  Suspense,
  useEffect,
  useEffectEvent,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { formatNoteLink } from '@/content/noteLink'
import { isEditorAddressed, joinEditors, markEditorFocused } from '@/editor/focusedEditor'
import { NoteTagBar } from '@/editor/NoteTagBar'
import { NoteLinkPicker } from '@/editor/nodes/links/NoteLinkPicker'
import { isImeComposing } from '@/editor/titleRules'
import { useSoftKeyboard } from '@/platform/useSoftKeyboard'
import type { FormatAction } from '@/shell/shortcuts'
import { Spinner } from '@/ui/Spinner'
import { focusLater } from '../commands/formatting'
import { MarkdownSlashMenu } from '../commands/MarkdownSlashMenu'
import { buildMarkdownSlashItems } from '../commands/slashItems'
import { inactiveSlashQuery, slashQueryPlugin } from '../commands/slashQuery'
import type { MarkdownEditorInputs } from '../MarkdownEditor'
import { scrollPreviewToPosition } from '../preview/scrollPreview'
import { fileHandlers, pickFile } from '../shell/fileInput'
import { InsertPlaces } from '../shell/insertPlaces'
import { CompactToolbar, ExpandedToolbar } from '../shell/MarkdownToolbar'
import { type BubblePosition, SelectionBubble, selectionBubblePlugin } from '../shell/SelectionBubble'
import { taskClicks } from '../shell/taskClicks'
import type { FilePickerKind } from '../shell/toolbarEntries'
import { uploadFiles } from '../shell/uploadFiles'
import { useMediaQuery } from '../shell/useMediaQuery'
import { clampSplitRatio, coerceViewMode, type MarkdownViewMode } from '../shell/viewMode'
import { followBlockNavigation } from './blockNavigation'
import { applyFormat } from './formatEvent'
import { noteLinkTrigger, type OpenNoteLink } from './linkTrigger'
import { saveAndTell, useNoteView } from './useNoteView'

const MarkdownPreview = lazy(async () => ({
  default: (await import('../preview/MarkdownPreview')).MarkdownPreview,
}))

export interface SourceEditorInputs extends MarkdownEditorInputs {
  /** The pane wants everything handed over that is not safe yet. */
  onFlush?(): void
}

/** The editor of one Markdown note. Another note gets an editor of its own. */
export function MarkdownSourceEditor(inputs: SourceEditorInputs) {
  const { note, editable, isGuest = false, onTagsChange, onEditorReady } = inputs
  const { t } = useTranslation()
  const isNarrow = useMediaQuery('(max-width: 639px)')
  const isPhone = useMediaQuery('(max-width: 767px)')
  const keyboard = useSoftKeyboard()
  const { prefs } = useUserPreferences()
  const [chosenMode, setChosenMode] = useState<MarkdownViewMode | null>(null)
  const viewMode = coerceViewMode(chosenMode ?? prefs.markdownDefaultViewMode, isNarrow)
  const [ratio, setRatio] = useState(50)
  const [isMoreOpen, setMoreOpen] = useState(false)
  const [previewText, setPreviewText] = useState<string | null>(null)
  const [counts, setCounts] = useState({ chars: 0, words: 0 })
  const [slash, setSlash] = useState(inactiveSlashQuery)
  const [bubble, setBubble] = useState<BubblePosition | null>(null)
  const [openLink, setOpenLink] = useState<OpenNoteLink | null>(null)
  const host = useRef<HTMLDivElement>(null)
  const titleField = useRef<HTMLInputElement>(null)
  const isTitleComposing = useRef(false)
  const area = useRef<HTMLDivElement>(null)
  const preview = useRef<HTMLDivElement>(null)
  const isCompact = editable && keyboard.visible && isPhone

  const [places] = useState(() => new InsertPlaces())
  const [listeners] = useState(() => {
    const identity = {}
    const upload = (view: EditorView, files: readonly File[], source: 'paste' | 'drag-drop') =>
      void uploadFiles(view, places, note.id, files, source)
    return {
      identity,
      extensions: [
        places.extension,
        slashQueryPlugin(setSlash),
        noteLinkTrigger(setOpenLink),
        selectionBubblePlugin(setBubble),
        EditorView.focusChangeEffect.of((_, hasFocus) => {
          if (hasFocus) markEditorFocused(identity)
          return null
        }),
        taskClicks,
        fileHandlers(upload),
      ],
    }
  })
  const current = useNoteView(inputs, {
    host,
    titleField,
    isTitleComposing,
    extensions: listeners.extensions,
    onCounts: setCounts,
    onTextSettled: (text) => {
      if (viewMode !== 'source') setPreviewText(text)
    },
  })
  const view = current?.view ?? null

  // The preview never starts with older text than the editor shows.
  useEffect(() => setPreviewText(viewMode === 'source' || !current ? null : current.session.text), [viewMode, current])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the open rows close when the keyboard comes or goes
  useEffect(() => setMoreOpen(false), [keyboard.visible])

  const reveal = useEffectEvent((position: number) => {
    if (!view) return
    const anchor = Math.max(0, Math.min(position, view.state.doc.length))
    const scrolled = viewMode !== 'source' && preview.current && scrollPreviewToPosition(preview.current, anchor)
    if (viewMode === 'preview' && scrolled) return
    const effects = EditorView.scrollIntoView(anchor, { y: 'start', yMargin: 40 })
    view.dispatch({ selection: { anchor }, effects })
    if (viewMode === 'source') view.focus()
  })
  useEffect(() => {
    if (view) onEditorReady?.((position) => reveal(position))
  }, [view, onEditorReady])

  useEffect(() => (view ? followBlockNavigation(note.id, view) : undefined), [view, note.id])

  useEffect(() => {
    if (!view) return
    const leave = joinEditors(listeners.identity)
    const format = (event: Event) => {
      if (!view.state.readOnly && isEditorAddressed(listeners.identity))
        applyFormat(view, (event as CustomEvent<FormatAction>).detail)
    }
    window.addEventListener('sorna:format', format)
    return () => {
      leave()
      window.removeEventListener('sorna:format', format)
    }
  }, [view, listeners])

  const openFilePicker = async (kind: FilePickerKind) => {
    if (!view) return
    const place = places.take(view.state.selection.main)
    const file = await pickFile(kind)
    if (file) await uploadFiles(view, places, note.id, [file], 'editor', place)
    places.release(place)
  }
  const openPicker = useRef(openFilePicker)
  openPicker.current = openFilePicker
  const slashItems = useMemo(
    () => buildMarkdownSlashItems(t, { onImageUpload: () => void openPicker.current('image') }),
    [t],
  )

  const tickTask = async (index: number, checked: boolean) => {
    if (!view) return
    const { findMarkdownTasks } = await import('../preview/tasks')
    const task = findMarkdownTasks(view.state.doc.toString())[index]
    if (!task) return
    view.dispatch({ changes: { from: task.mark, to: task.mark + 1, insert: checked ? 'x' : ' ' } })
    setPreviewText(view.state.doc.toString())
  }

  const handleTitleKey = (event: KeyboardEvent) => {
    if (isImeComposing({ eventIsComposing: event.nativeEvent.isComposing, isComposing: isTitleComposing.current }))
      return
    if (event.key === 'Enter') view?.focus()
    else if ((event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 's' && current) {
      saveAndTell(current.session, t)
    } else return
    event.preventDefault()
  }

  const dragSplit = (event: ReactPointerEvent) => {
    event.preventDefault()
    const follow = ({ clientX }: PointerEvent) => {
      const box = area.current?.getBoundingClientRect()
      if (box && box.width > 0) setRatio(clampSplitRatio(((clientX - box.left) / box.width) * 100))
    }
    follow(event.nativeEvent)
    window.addEventListener('pointermove', follow)
    const stop = () => {
      window.removeEventListener('pointermove', follow)
      window.removeEventListener('pointerup', stop)
      window.removeEventListener('pointercancel', stop)
    }
    window.addEventListener('pointerup', stop)
    window.addEventListener('pointercancel', stop)
  }

  const toolbar = {
    getView: () => view,
    source: current?.source ?? { undo: () => false, redo: () => false },
    viewMode,
    onViewModeChange: setChosenMode,
    onPickFile: (kind: FilePickerKind) => void openFilePicker(kind),
  }
  const isSplit = viewMode === 'split'
  const scrollsTogether = viewMode === 'source'
  return (
    <div
      data-markdown-mobile-editing-compact={isCompact}
      className="relative flex h-full flex-col overflow-hidden bg-bg"
    >
      {openLink && view && (
        <NoteLinkPicker
          position={openLink.position}
          query={openLink.query}
          notebookId={note.notebookId}
          onClose={() => setOpenLink(null)}
          onSelect={(target, block, { alias }) => {
            const insert = formatNoteLink(target.id, block?.blockId ?? null, alias?.trim())
            const { from } = openLink
            const changes = { from, to: openLink.to, insert }
            view.dispatch({ changes, selection: { anchor: from + insert.length }, userEvent: 'input.insert' })
            setOpenLink(null)
            focusLater(view)
          }}
        />
      )}
      {editable && (
        <>
          <CompactToolbar {...toolbar} isMoreOpen={isMoreOpen} onMoreChange={setMoreOpen} />
          <ExpandedToolbar {...toolbar} isMoreOpen={isMoreOpen} />
        </>
      )}
      <div className={clsx('flex min-h-0 flex-1 flex-col', scrollsTogether && 'overflow-y-auto')}>
        <div
          data-markdown-mobile-title
          className={clsx(
            'mx-auto w-full flex-none px-6 pt-7 pb-3 max-md:px-[18px] max-md:pt-4',
            { source: 'max-w-[768px]', preview: 'max-w-[860px]', split: '' }[viewMode],
          )}
        >
          <input
            ref={titleField}
            defaultValue={note.title}
            placeholder={t('tiptap.titlePlaceholder')}
            aria-label={t('tiptap.titlePlaceholder')}
            readOnly={!editable}
            spellCheck={false}
            onKeyDown={handleTitleKey}
            onCompositionStart={() => {
              isTitleComposing.current = true
            }}
            onCompositionEnd={() => {
              isTitleComposing.current = false
            }}
            onBlur={() => current?.session.saveTitle()}
            className="w-full bg-transparent font-bold text-3xl text-pm-heading leading-tight tracking-tight outline-none max-md:text-2xl"
          />
          {!isGuest && !isCompact && (
            <div className="mt-2">
              <NoteTagBar noteId={note.id} noteTags={note.tags ?? []} onTagsChange={onTagsChange} />
            </div>
          )}
        </div>
        <div
          ref={area}
          className={clsx('flex flex-1', !scrollsTogether && 'min-h-0', isSplit && 'border-t')}
          style={isSplit ? undefined : { paddingBottom: 'var(--keyboard-height, 0px)' }}
        >
          <div
            style={isSplit ? { width: `${ratio}%` } : undefined}
            className={clsx(
              viewMode === 'preview' && 'hidden',
              isSplit ? 'min-w-0 overflow-y-auto px-6 pt-4' : 'mx-auto w-full max-w-[768px] px-6 max-md:px-[18px]',
            )}
          >
            <div ref={host} className="sorna-md-editor min-h-full" />
          </div>
          {isSplit && (
            // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
            <button
              type="button"
              role="separator"
              aria-orientation="vertical"
              aria-valuemin={25}
              aria-valuemax={75}
              aria-valuenow={Math.round(ratio)}
              aria-label={t('markdown.view.resizeSplit')}
              title={t('markdown.view.resizeSplit')}
              onPointerDown={dragSplit}
              onKeyDown={({ key }) => {
                const step = { ArrowLeft: -2, ArrowRight: 2 }[key]
                if (step) setRatio((value) => clampSplitRatio(value + step))
              }}
              className="relative w-px flex-none cursor-col-resize touch-none bg-line before:absolute before:-inset-x-1 before:inset-y-0 hover:bg-accent"
            />
          )}
          {viewMode !== 'source' && previewText !== null && (
            <div className="min-w-0 flex-1" style={isSplit ? { width: `${100 - ratio}%` } : undefined}>
              <Suspense fallback={<Spinner className="m-6" />}>
                <MarkdownPreview
                  markdown={previewText}
                  compact={isSplit}
                  containerRef={preview}
                  onTaskCheckboxChange={editable ? tickTask : undefined}
                />
              </Suspense>
            </div>
          )}
        </div>
      </div>
      {!isCompact && (
        <div
          data-markdown-mobile-status
          className="flex flex-none items-center gap-1.5 border-t px-4 py-1 text-quaternary text-xs tabular-nums"
        >
          <span>{counts.chars + t('tiptap.chars')}</span>
          <span>·</span>
          <span>{counts.words + t('tiptap.words')}</span>
          <span className="ml-auto">Markdown</span>
        </div>
      )}
      {view && slash.active && editable && (
        <MarkdownSlashMenu state={slash} items={slashItems} view={view} onClose={() => setSlash(inactiveSlashQuery)} />
      )}
      {view && bubble && editable && <SelectionBubble view={view} position={bubble} />}
    </div>
  )
}
