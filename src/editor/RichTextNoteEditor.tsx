import { useEditorReadyWatchdog } from '@/content/runtime/useEditorReadyWatchdog'
import type { RichTextEditorInputs } from './editorInputs'
import { TiptapEditorRuntime } from './TiptapEditorRuntime'

/** The editor component that every screen uses for a rich-text note. */
export function RichTextNoteEditor({ onEditorReady, ...inputs }: RichTextEditorInputs) {
  const reportReady = useEditorReadyWatchdog({ noteId: inputs.note.id, engine: 'tiptap', onEditorReady })
  return <TiptapEditorRuntime {...inputs} onEditorReady={reportReady} />
}
