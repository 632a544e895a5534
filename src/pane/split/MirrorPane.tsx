/*
 * Shows the note of the main editor a second time, read-only, choosing the view by the kind of
 * note. Its copy has two sources: the note from the store, which replaces it, and update events
 * from the main editor, which are merged into it. Requests sent on window events' behalf ask the
 * editor for its current content whenever the copy may lag behind.
 */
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
  async () => (await import('@/markdown/large/MarkdownEditorBySize')).MarkdownEditorBySize,
  { Waiting: NoteSkeleton },
)

/** A second, read-only view of the open note that follows the main editor. */
export function MirrorPane({ note }: { note: Note }) {
  const mirroredNote = useMirroredNote(note)
  const openNote = useOpenNote()
  const kind = getEditorKind(mirroredNote)
  // Both editors get these inputs; updates they report are dropped, since the main editor owns the
  // content.
  const inputs = { note: mirroredNote, editable: false, isGuest: true, onUpdate: ignoreUpdate }
  if (kind === 'large-text') return <LargeRichTextSafeViewer note={mirroredNote} />
  if (kind === 'markdown') return <MarkdownView {...inputs} />
  if (isHtmlNote(mirroredNote)) return <HtmlPreview note={mirroredNote} />
  return <RichTextEditor {...inputs} onOpenNote={openNote} />
}

const ignoreUpdate = () => {}

/** Follows the editor's updates, since Markdown reaches the store only after a save. */
function useMirroredNote(note: Note): Note {
  const [mirroredNote, setMirroredNote] = useState(note)
  const isMarkdown = getEditorKind(note) === 'markdown'
  useLayoutEffect(() => {
    setMirroredNote(note)
    // The store's Markdown may be older than what has been typed, so replacing the copy would step
    // back without asking the editor again.
    if (isMarkdown) requestEditorSplitMirror(note.id)
  }, [note, isMarkdown])

  useLayoutEffect(() => {
    const applyUpdate = (event: Event) => {
      const change = readEditorSplitMirrorUpdate(event)
      // Events reach every listener on window, so those for other notes are skipped.
      if (change?.noteId === note.id) setMirroredNote((before) => mergeEditorUpdate(before, change.update))
    }
    window.addEventListener('sorna:update-editor-split-mirror', applyUpdate)
    // Asked after the listener is in place, so an answer sent at once isn't missed. The request of
    // the effect above runs before that on mounting.
    requestEditorSplitMirror(note.id)
    return () => window.removeEventListener('sorna:update-editor-split-mirror', applyUpdate)
  }, [note.id])

  return mirroredNote
}
