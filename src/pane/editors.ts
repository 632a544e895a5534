import { lazyComponent } from '@/ui/lazyComponent'
import { EditorLoading } from './NoteSkeleton'

export const RichTextEditor = lazyComponent(
  async () => (await import('@/editor/RichTextNoteEditor')).RichTextNoteEditor,
  {
    Waiting: EditorLoading,
  },
)

export const HtmlPreview = lazyComponent(async () => (await import('./html/HtmlNotePreview')).HtmlNotePreview, {
  Waiting: EditorLoading,
})

/** Loaded with the collaboration code: without it, edits would miss unsent text in the note's shared document. */
export const MarkdownEditor = lazyComponent(
  async () => {
    const [{ MarkdownEditorInitializationRuntime }] = await Promise.all([
      import('@/markdown/MarkdownEditor'),
      import('@/markdown/source/sharedText'),
      import('./controller/startCollaboration'),
    ])
    return MarkdownEditorInitializationRuntime
  },
  { Waiting: EditorLoading },
)
