import { useLayoutEffect, useState } from 'react'
import type { Note } from '@/api/records'
import { mergeEditorUpdate } from '@/editor/saveContract'
import { LargeRichTextSafeViewer } from '@/markdown/large/LargeRichTextSafeViewer'
import { useOpenNote } from '@/notes/commands/openNote'
import { readEditorSplitMirrorUpdate, requestEditorSplitMirror } from '@/shell/store'
import { lazyComponent } from '@/ui/lazyComponent'
import { getEditorKind, isHtmlNote } from '../editorMode'
import { HtmlPreview, RichTextEditor } from '../editors'
import { NoteSkeleton } from '../NoteSkeleton'

/** The Markdown editor without collaboration, since the mirror never saves. */
const MarkdownView = lazyComponent(
  async () => (await import('@/markdown/large/MarkdownEditorOfSize')).MarkdownEditorOfSize,
  { Waiting: NoteSkeleton },
)

/** A second, read-only view of the open note that follows the main editor. */
export function MirrorPane({ note }: { note: Note }) {
  const shown = useMirroredNote(note)
  const openNote = useOpenNote()
  const kind = getEditorKind(shown)
  const inputs = { note: shown, editable: false, isGuest: true, onUpdate: keepNothing }
  if (kind === 'large-text') return <LargeRichTextSafeViewer note={shown} />
  if (kind === 'markdown') return <MarkdownView {...inputs} />
  if (isHtmlNote(shown)) return <HtmlPreview note={shown} />
  return <RichTextEditor {...inputs} onOpenNote={openNote} />
}

const keepNothing = () => {}

/** Follows the editor's updates, since Markdown reaches the store only after a save. */
function useMirroredNote(note: Note): Note {
  const [shown, setShown] = useState(note)
  const isMarkdown = getEditorKind(note) === 'markdown'
  useLayoutEffect(() => {
    setShown(note)
    if (isMarkdown) requestEditorSplitMirror(note.id)
  }, [note, isMarkdown])

  useLayoutEffect(() => {
    const take = (event: Event) => {
      const change = readEditorSplitMirrorUpdate(event)
      if (change?.noteId === note.id) setShown((before) => mergeEditorUpdate(before, change.update))
    }
    window.addEventListener('sorna:update-editor-split-mirror', take)
    requestEditorSplitMirror(note.id)
    return () => window.removeEventListener('sorna:update-editor-split-mirror', take)
  }, [note.id])

  return shown
}
