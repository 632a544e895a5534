import { onFirstUse } from '@/ui/onFirstUse'
import { NoteSkeleton } from './NoteSkeleton'

export const RichTextEditor = onFirstUse(async () => (await import('@/editor/RichTextNoteEditor')).RichTextNoteEditor, {
  Waiting: NoteSkeleton,
})

export const HtmlPreview = onFirstUse(async () => (await import('./html/HtmlNotePreview')).HtmlNotePreview, {
  Waiting: NoteSkeleton,
})

/** With all that writing together needs: without it, somebody would write beside words that wait in the note's document. */
export const MarkdownEditor = onFirstUse(
  async () => {
    const [{ MarkdownEditorInitializationRuntime }] = await Promise.all([
      import('@/markdown/MarkdownEditor'),
      import('@/markdown/source/sharedText'),
      import('./controller/sharedText'),
    ])
    return MarkdownEditorInitializationRuntime
  },
  { Waiting: NoteSkeleton },
)
