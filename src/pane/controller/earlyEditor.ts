import type { RichTextDocument } from '@/content/formats'
import type { EditorHandle, EditorSnapshot } from '@/editor/saveContract'
import { getInitialCaretTarget, readEarlyTyping, takeEarlyTyping } from '@/notes/newNote'
import { expandPastes, splitFirstLine } from '@/ui/hiddenTextField'
import { saveUpdate } from './save'
import type { NoteSession } from './state'

/** Stands in for the editor of a new note while that is loading: what was typed is saved if the user leaves or reloads. */
export function createEarlyEditor(session: NoteSession): EditorHandle {
  function getSnapshot(): EditorSnapshot | null {
    const { id, title, content, contentFormat } = session.note
    const typed = readEarlyTyping(id)
    if (!typed) return null
    const { line, rest } = getInitialCaretTarget(id) === 'text' ? { line: '', rest: typed } : splitFirstLine(typed)
    const contentText = expandPastes(rest ?? '')
    const isMarkdown = contentFormat === 'markdown'
    return { title: line || title, content: isMarkdown ? content + contentText : toDocument(contentText), contentText }
  }
  return {
    getSnapshot,
    flushSave() {
      const snapshot = getSnapshot()
      if (!snapshot) return
      takeEarlyTyping()
      void saveUpdate(session, { title: session.note.title, ...snapshot, _noteId: session.noteId })
    },
    discardPending() {}, // what was typed is inserted when the editor is ready
    isReady: () => false,
  }
}

function toDocument(text: string): string {
  const content = text
    .split('\n')
    .map((line) => ({ type: 'paragraph', ...(line && { content: [{ type: 'text', text: line }] }) }))
  return JSON.stringify({ type: 'doc', content } satisfies RichTextDocument)
}
