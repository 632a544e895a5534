/*
 * Builds the editor view and the save session of a note, and keeps them in step with the
 * component's inputs. Text goes from the view's update listener to the session, which reports
 * saves, counts and headings through a host object that reads the latest inputs. In the other
 * direction, effects pass a changed note, editability and theme to the existing editor. The
 * imperative handle uses a ref that is set at creation, while the state that triggers rendering
 * may follow after the first paint.
 */
import { selectAll } from '@codemirror/commands'
import type { Extension } from '@codemirror/state'
import { EditorView, keymap } from '@codemirror/view'
import { useTheme } from 'next-themes'
import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { realtimeClient } from '@/api/realtime'
import { notifyEditorChanged } from '@/editor/focusedEditor'
import type { EditorHandle } from '@/editor/saveContract'
import { titleDraftField } from '@/editor/titleDraft'
import type { TextKey } from '@/i18n'
import type { TextCounts } from '@/lib/countText'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { rememberSelectedText } from '@/shell/selectedText'
import { taskCaptureAttributes } from '@/shell/taskCapture'
import type { TitleHandle } from '@/ui/TitleField'
import { useSelectAll } from '@/ui/useSelectAll'
import { insertLinkTemplate } from '../commands/insertion'
import type { SourceEditorInputs } from '../editorInputs'
import { createLocalTextSource, createMarkdownView, setDarkTheme, setEditable } from './createView'
import { noteText, type SessionOptions, SourceSession, type SourceSessionHost } from './sourceSession'
import '@/editor/texts'

export interface NoteView {
  view: EditorView
  session: SourceSession
  source: Pick<SourceSession, 'undo' | 'redo'>
}

export interface LargeTextOptions {
  presentation: Extension
  label: string
  sessionOptions: SessionOptions
  /** Runs work after the first paint. The returned function cancels it. */
  afterPaint(work: () => void): () => void
}

interface NoteViewOptions {
  container: RefObject<HTMLDivElement | null>
  title: TitleHandle
  /** Extensions of the surrounding component. Only the initial value is used. */
  extensions: Extension
  /** Only the initial value is used. */
  largeTextOptions?: LargeTextOptions
  onTextSettled(text: string): void
  onCounts(counts: TextCounts): void
  onShared?(isShared: boolean): void
}

/** Creates the editor of a note when mounted and destroys it when unmounted. */
export function useNoteView(inputs: SourceEditorInputs, options: NoteViewOptions): NoteView | null {
  const { ref, note, editable } = inputs
  const { t } = useTranslation()
  const isDark = useTheme().resolvedTheme === 'dark'
  const [noteView, setNoteView] = useState<NoteView | null>(null)
  // Fixed at the first render, because the layout effect depends on it: a new function would
  // destroy and recreate the editor. Without options for large texts, the work runs at once.
  const [afterPaint] = useState(() => options.largeTextOptions?.afterPaint ?? runNow)
  const latestNoteView = useRef<NoteView | null>(null)
  const latest = useLatest({ inputs, options })

  const createNoteView = useEffectEvent((parent: HTMLDivElement): NoteView => {
    const { extensions, largeTextOptions } = options
    const getLatest = () => latest.current
    // Assigned after the view, which the session needs. The listener and key binding created with
    // the view therefore have to cope with undefined.
    let session: SourceSession | undefined
    const view = createMarkdownView({
      parent,
      source: createLocalTextSource(noteText(note), inputs.stateTransfer?.getUndoHistory()),
      editable,
      isDark,
      placeholder: t('tiptap.placeholder'),
      ...(largeTextOptions && { presentation: largeTextOptions.presentation, label: largeTextOptions.label }),
      extensions: [
        EditorView.contentAttributes.of(() => taskCaptureAttributes(getLatest().inputs.note)),
        EditorView.updateListener.of((update) => {
          if (!update.docChanged) return
          session?.textChanged(update)
          notifyEditorChanged()
        }),
        keymap.of([
          { key: 'Mod-k', preventDefault: true, run: (view) => !view.state.readOnly && insertLinkTemplate(view) },
          { key: 'Mod-s', preventDefault: true, run: (view) => !!session && saveAndNotify({ view, session }, t) },
        ]),
        extensions,
      ],
    })
    const sessionHost: SourceSessionHost = {
      getNote: () => getLatest().inputs.note,
      titleField: titleDraftField(options.title),
      onUpdate: (update) => getLatest().inputs.onUpdate(update),
      onSaveDraft: (update) => getLatest().inputs.onSaveDraft?.(update),
      onTextSettled: (content) => {
        const { title, id } = getLatest().inputs.note
        getLatest().inputs.onLocalUpdate?.({ title, content, _noteId: id })
        getLatest().options.onTextSettled(content)
      },
      onCounts: (counts) => getLatest().options.onCounts(counts),
      onShared: (isShared) => getLatest().options.onShared?.(isShared),
      onHeadingsChange: (headings) => getLatest().inputs.onHeadingsChange?.(headings),
      getSharedHistory: () => getLatest().inputs.stateTransfer?.getSharedHistory(),
      // While this is true, the session holds saves back until 2000 ms after opening: a change at
      // 300 ms asks for a delay of at least 1700 ms.
      mayCollaborate: () => !!getLatest().inputs.mayCollaborate && realtimeClient.isOpen(),
      isIdle: () => getLatest().inputs.isIdle?.() ?? true,
    }
    session = new SourceSession(view, sessionHost, largeTextOptions?.sessionOptions)
    // Has to follow the creation of the view: restore drops the stored undo history that the local
    // text source receives above, and the restored selection needs the text.
    inputs.stateTransfer?.restore(view)
    // The session serves as the source, because its undo and redo pass on to the current one,
    // whether local or shared.
    return { view, session, source: session }
  })

  // The dependencies leave out the note, so a changed note reaches the same editor through
  // noteChanged instead of creating a new one.
  useLayoutEffect(() => {
    if (!options.container.current) return
    const created = createNoteView(options.container.current)
    latestNoteView.current = created
    const cancel = afterPaint(() => setNoteView(created))
    return () => {
      // If unmounting comes before the deferred work, the closed view must not be published as
      // state.
      cancel()
      latestNoteView.current = null
      // The selection is read and the session closed while the view still exists, because closing
      // saves pending text from the view's document. Destruction comes last and may be deferred.
      const { from, to } = created.view.state.selection.main
      rememberSelectedText(latest.current.inputs.note.id, created.view.state.sliceDoc(from, to))
      created.session.close()
      afterPaint(() => created.view.destroy())
      setNoteView(null)
    }
  }, [options.container, afterPaint])

  // Also runs when the editor is first published, and so catches a note that changed since
  // creation. For unchanged content, the session leaves the text alone.
  useEffect(() => noteView?.session.noteChanged(note), [noteView, note])
  useEffect(() => {
    if (noteView) setEditable(noteView.view, editable)
  }, [noteView, editable])

  useSelectAll(() => (noteView && !editable ? noteView.view.dom : null), {
    isMain: true,
    select() {
      noteView?.view.focus()
      if (noteView) selectAll(noteView.view)
    },
  })

  useEffect(() => {
    if (noteView) setDarkTheme(noteView.view, isDark)
  }, [noteView, isDark])

  useImperativeHandle(
    ref,
    (): EditorHandle => ({
      // onFlush is called even without an editor, and after the session had its chance to start a
      // save.
      flushSave: () => {
        latestNoteView.current?.session.flushSave()
        latest.current.inputs.onFlush?.()
      },
      discardPending: () => latestNoteView.current?.session.discardPending(),
      getSnapshot: () => latestNoteView.current?.session.getSnapshot() ?? null,
      isReady: () => latestNoteView.current?.session.isReady() ?? false,
      appendMarkdown: (markdown) => latestNoteView.current?.session.appendMarkdown(markdown) ?? false,
      startCollaboration: (shared) => latestNoteView.current?.session.startCollaboration(shared) ?? false,
      endCollaboration: () => latestNoteView.current?.session.endCollaboration(),
    }),
    [],
  )
  return noteView
}

/**
 * Runs the work synchronously, so the returned function has nothing left to cancel.
 */
function runNow(work: () => void): () => void {
  work()
  return () => {}
}

/** Saves the note and reports "Saved" only after the text is stored. */
export function saveAndNotify(
  { view, session }: Pick<NoteView, 'view' | 'session'>,
  t: (key: TextKey) => string,
): true {
  // The key counts as handled even though nothing is saved.
  if (view.state.readOnly) return true
  // The result is false if the save failed or the shared text wasn't stored, and then no message
  // appears here.
  void session.saveNow().then((isSafe) => {
    if (isSafe) toast.success(t('tiptap.saved'))
  })
  return true
}
