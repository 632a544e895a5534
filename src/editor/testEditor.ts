/*
 * Builds documents as JSON, opens real editors on them and drives these with carets and key
 * presses. An editor and its session are made together and need each other, while a shared editor
 * adds a NoteSync that is fed with further versions of the note. The other helpers act on the
 * editor they are given and keep no state.
 */
import type { Editor, JSONContent } from '@tiptap/core'
import { onTestFinished } from 'vitest'
import type { Note } from '@/api/records'
import { createEditor } from './createEditor'
import { createEditorSession, type EditorSession } from './editorSession'
import { NoteSync } from './noteSync'

export { typeText as type } from './typeText'

export const doc = (...content: JSONContent[]): JSONContent => ({ type: 'doc', content })
/**
 * An empty text leaves out the content, because ProseMirror allows no empty text nodes.
 */
export const p = (text = '', attrs: Record<string, unknown> = {}): JSONContent => ({
  type: 'paragraph',
  attrs,
  ...(!!text && { content: [{ type: 'text', text }] }),
})

/**
 * The text doubles as the block id, so equal texts in two documents are the same block. Repeated
 * texts within one document need ids of their own.
 */
export const pWithId = (text: string, id = text): JSONContent => p(text, { blockId: id })

export const block = (type: string, ...content: JSONContent[]): JSONContent => ({ type, content })

export function testNote(content: JSONContent | string, changes: Partial<Note> = {}): Note {
  const text = typeof content === 'string' ? content : JSON.stringify(content)
  return { id: 'n1', title: 'Title', version: 1, content: text, contentText: '', ...changes } as Note
}

/** An editor without its React component; destroyed after the test. */
export function openEditor(content: JSONContent | string, editable = true): { editor: Editor; session: EditorSession } {
  const note = testNote(content)
  // The session is created first, but asks for the editor. Until it is assigned below, getEditor
  // returns null.
  const host: { editor: Editor | null } = { editor: null }
  const session = createEditorSession({
    getEditor: () => host.editor,
    getNote: () => note,
    openNote: () => {},
    saveNow: () => {},
    isGuest: () => false,
  })
  const editor = createEditor({ session, content: note.content, editable, onDocumentChange: () => {} })
  host.editor = editor
  onTestFinished(() => editor.destroy())
  return { editor, session }
}

/** An editor that is synchronised with a simulated second user. */
export function openSharedEditor(...content: JSONContent[]) {
  const text = doc(pWithId('first'), ...content, pWithId('end'))
  const { editor } = openEditor(text)
  const sync: NoteSync = new NoteSync({
    editor,
    note: testNote(text),
    titleField: { read: () => 'Title', write() {}, isComposing: () => false },
    emit: () => undefined,
    plainText: () => '',
    onDocumentReplaced() {},
  })
  // Starts at the version testNote gives the note, so the first received change has version 2.
  let version = 1
  return {
    editor,
    sync,
    readText: () => {
      const lines: string[] = []
      editor.state.doc.descendants((node) => {
        if (node.isTextblock) lines.push(node.textContent)
      })
      // Leaves out the blocks "first" and "end" that frame the content: with "a" and "b" between
      // them, the result is "a / b".
      return lines.slice(1, -1).join(' / ')
    },
    save: () => sync.saveNow(),
    receive(...others: JSONContent[]) {
      version += 1
      // The blocks passed in replace everything between the frame; they aren't added to what was
      // there.
      const next = doc(pWithId('first'), ...others, pWithId('end'))
      sync.applyNoteChange(testNote(next, { version }))
    },
  }
}

/** The document as a short string, without attributes. */
export const outline = (editor: Editor): string => editor.state.doc.toString().replace(/^doc\((.*)\)$/, '$1')

/** Places the caret after a text, or selects it. */
export function select(editor: Editor, text: string, selectsText = false): void {
  editor.state.doc.descendants((node, position) => {
    // Searches each text node by itself, so a text split by formatting isn't found. If several
    // nodes contain it, the last one ends up selected; if none does, the selection stays.
    const offset = node.isText ? (node.text ?? '').indexOf(text) : -1
    if (offset >= 0) {
      const from = position + offset
      editor.commands.setTextSelection({ from: selectsText ? from : from + text.length, to: from + text.length })
    }
  })
}

/**
 * Returns whether a handler took the key. A scripted event has no default action in a browser, so
 * a key without a handler changes nothing.
 */
export function press(editor: Editor, key: string, modifiers: KeyboardEventInit = {}): boolean {
  const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...modifiers })
  editor.view.dom.dispatchEvent(event)
  return event.defaultPrevented
}
