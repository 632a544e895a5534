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
import { keepSelectedText } from '@/shell/selectedText'
import { taskCaptureAttributes } from '@/shell/taskCapture'
import type { TitleHandle } from '@/ui/TitleField'
import { insertLinkTemplate } from '../commands/insertion'
import type { SourceEditorInputs } from '../editorInputs'
import { createMarkdownView, localTextSource, setDarkTheme, setEditable } from './createView'
import { noteText, type SessionPace, SourceSession, type SourceSessionHost } from './sourceSession'
import '@/editor/texts'

export interface NoteView {
  view: EditorView
  session: SourceSession
  source: Pick<SourceSession, 'undo' | 'redo'>
}

export interface LargeTextManner {
  look: Extension
  label: string
  pace: SessionPace
  /** Runs work after the first paint. The returned function cancels it. */
  afterPaint(work: () => void): () => void
}

interface Around {
  host: RefObject<HTMLDivElement | null>
  title: TitleHandle
  /** Extensions of the surrounding component. Only the initial value is used. */
  listeners: Extension
  /** Only the initial value is used. */
  manner?: LargeTextManner
  onTextSettled(text: string): void
  onCounts(counts: TextCounts): void
  onShared?(isShared: boolean): void
}

/** Creates the editor of a note when mounted and destroys it when unmounted. */
export function useNoteView(inputs: SourceEditorInputs, around: Around): NoteView | null {
  const { ref, note, editable } = inputs
  const { t } = useTranslation()
  const isDark = useTheme().resolvedTheme === 'dark'
  const [current, setCurrent] = useState<NoteView | null>(null)
  const [afterPaint] = useState(() => around.manner?.afterPaint ?? atOnce)
  const opened = useRef<NoteView | null>(null)
  const latest = useLatest({ inputs, around })

  const create = useEffectEvent((parent: HTMLDivElement): NoteView => {
    const { listeners, manner } = around
    const now = () => latest.current
    let session: SourceSession | undefined
    const view = createMarkdownView({
      parent,
      source: localTextSource(noteText(note), inputs.handover?.getUndoHistory()),
      editable,
      isDark,
      placeholder: t('tiptap.placeholder'),
      ...(manner && { look: manner.look, label: manner.label }),
      extensions: [
        EditorView.contentAttributes.of(() => taskCaptureAttributes(now().inputs.note)),
        EditorView.updateListener.of((update) => {
          if (!update.docChanged) return
          session?.textChanged(update)
          notifyEditorChanged()
        }),
        keymap.of([
          { key: 'Mod-k', preventDefault: true, run: (view) => !view.state.readOnly && insertLinkTemplate(view) },
          { key: 'Mod-s', preventDefault: true, run: (view) => !!session && saveAndNotify({ view, session }, t) },
        ]),
        listeners,
      ],
    })
    const sessionHost: SourceSessionHost = {
      getNote: () => now().inputs.note,
      titleField: titleDraftField(around.title),
      onUpdate: (update) => now().inputs.onUpdate(update),
      onSaveDraft: (update) => now().inputs.onSaveDraft?.(update),
      onTextSettled: (content) => {
        const { title, id } = now().inputs.note
        now().inputs.onLocalUpdate?.({ title, content, _noteId: id })
        now().around.onTextSettled(content)
      },
      onCounts: (counts) => now().around.onCounts(counts),
      onShared: (isShared) => now().around.onShared?.(isShared),
      onHeadingsChange: (headings) => now().inputs.onHeadingsChange?.(headings),
      getSharedHistory: () => now().inputs.handover?.getSharedHistory(),
      mayJoin: () => !!now().inputs.mayJoin && realtimeClient.isOpen(),
      isIdle: () => now().inputs.isIdle?.() ?? true,
    }
    session = new SourceSession(view, sessionHost, manner?.pace)
    inputs.handover?.enter(view)
    return { view, session, source: session }
  })

  useLayoutEffect(() => {
    if (!around.host.current) return
    const created = create(around.host.current)
    opened.current = created
    const callOff = afterPaint(() => setCurrent(created))
    return () => {
      callOff()
      opened.current = null
      const { from, to } = created.view.state.selection.main
      keepSelectedText(latest.current.inputs.note.id, created.view.state.sliceDoc(from, to))
      created.session.close()
      afterPaint(() => created.view.destroy())
      setCurrent(null)
    }
  }, [around.host, afterPaint])

  useEffect(() => current?.session.noteChanged(note), [current, note])
  useEffect(() => {
    if (current) setEditable(current.view, editable)
  }, [current, editable])

  useEffect(() => {
    if (current) setDarkTheme(current.view, isDark)
  }, [current, isDark])

  useImperativeHandle(
    ref,
    (): EditorHandle => ({
      flushSave: () => {
        opened.current?.session.flushSave()
        latest.current.inputs.onFlush?.()
      },
      discardPending: () => opened.current?.session.discardPending(),
      getSnapshot: () => opened.current?.session.getSnapshot() ?? null,
      isReady: () => opened.current?.session.isReady() ?? false,
      appendMarkdown: (markdown) => opened.current?.session.appendMarkdown(markdown) ?? false,
      joinText: (shared) => opened.current?.session.joinText(shared) ?? false,
      leaveText: () => opened.current?.session.leaveText(),
    }),
    [],
  )
  return current
}

function atOnce(work: () => void): () => void {
  work()
  return () => {}
}

/** Saves the note and reports "Saved" only after the text is stored. */
export function saveAndNotify(
  { view, session }: Pick<NoteView, 'view' | 'session'>,
  t: (key: TextKey) => string,
): true {
  if (view.state.readOnly) return true
  void session.saveNow().then((isSafe) => {
    if (isSafe) toast.success(t('tiptap.saved'))
  })
  return true
}
