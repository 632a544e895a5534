import { onFirstUse } from '@/ui/onFirstUse'
import { NoteSkeleton } from './NoteSkeleton'

export const RichTextEditor = onFirstUse(async () => (await import('@/editor/RichTextNoteEditor')).RichTextNoteEditor, {
  Waiting: NoteSkeleton,
})

export const HtmlPreview = onFirstUse(async () => (await import('./html/HtmlNotePreview')).HtmlNotePreview, {
  Waiting: NoteSkeleton,
})

export const MarkdownEditor = onFirstUse(
  async () => (await import('@/markdown/MarkdownEditor')).MarkdownEditorInitializationRuntime,
  { Waiting: NoteSkeleton },
)
