/*
 * Tests `NoteSync` with a real editor, a simulated title field and fake timers. `open` connects
 * them: typing in the editor reaches the sync through `documentChanged`, and what the sync emits
 * is collected in `updates`. Changes from the server are simulated by calling `applyNoteChange`
 * with another version of the note, after which the tests compare the editor's outline, the title
 * and the emitted updates. The tests for cut lines add `openLines`, whose helpers share one
 * clipboard slice and one saved document.
 */
import type { Editor } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { getEditorPlainText } from './analysis/liveAnalysis'
import { createEditor } from './createEditor'
import { createEditorSession } from './editorSession'
import { NoteSync } from './noteSync'
import { handlePaste } from './paste/handlePaste'
import type { EditorUpdate } from './saveContract'
import { doc, outline, p, select, testNote, type } from './testEditor'

// With fake timers, the tests can stop one millisecond before a save is due, and can prove that
// nothing follows later.
beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

function open(note: Note = testNote(doc(p('a')))) {
  const updates: EditorUpdate[] = []
  const title = { text: note.title, isComposing: false }
  // The session is needed to create the editor, but also has to return it. This holder breaks the
  // circle: it is null until `createEditor` has returned.
  const live: { editor: Editor | null } = { editor: null }
  const session = createEditorSession({
    getEditor: () => live.editor,
    getNote: () => note,
    openNote: () => {},
    saveNow: () => {},
    isGuest: () => false,
  })
  const editor = createEditor({
    session,
    content: note.content,
    editable: true,
    // `sync` is declared further down, so this callback may run only after `open` has initialised
    // it. A document change reported during `createEditor` would throw a ReferenceError.
    onDocumentChange: () => sync.documentChanged(),
  })
  live.editor = editor
  // Returns undefined like a pane that reports no result. A test that replaces this implementation
  // no longer fills `updates`.
  const emit = vi.fn<(update: EditorUpdate) => undefined | Promise<boolean>>((update) => {
    updates.push(update)
    return undefined
  })
  const sync: NoteSync = new NoteSync({
    editor,
    note,
    emit,
    plainText: () => getEditorPlainText(editor),
    onDocumentReplaced: () => {},
    titleField: {
      read: () => title.text,
      write: (text) => {
        title.text = text
      },
      isComposing: () => title.isComposing,
    },
  })
  // Puts the caret behind the last text, so that typing "b" in the default note gives "ab".
  editor.commands.focus('end')
  // Overrides the view's getter, because no real IME runs here. It fires no composition events: a
  // test that needs `compositionend` must dispatch it.
  const composing = (is: boolean) => vi.spyOn(editor.view, 'composing', 'get').mockReturnValue(is)
  return { note, editor, session, sync, updates, title, emit, composing }
}

describe('local edits', () => {
  it('are emitted half a second after the last key, with a generation number and the current title', () => {
    const { editor, updates, title } = open()
    type(editor, 'b')
    vi.advanceTimersByTime(300)
    type(editor, 'c')
    // 799 ms after "b", but only 499 ms after "c": the second key has restarted the delay. The
    // missing millisecond follows below.
    vi.advanceTimersByTime(499)
    expect(updates).toEqual([])
    // The title field now holds an unfinished composition. The update is still due on time, but
    // carries the last complete title, "Title"; "half com" follows with the next update, after the
    // composition.
    title.text = 'half com'
    title.isComposing = true
    vi.advanceTimersByTime(1)
    expect(updates).toMatchObject([{ contentText: 'abc', title: 'Title', _noteId: 'n1', _saveGeneration: 1 }])
    title.isComposing = false
    type(editor, 'd')
    vi.advanceTimersByTime(500)
    expect(updates[1]).toMatchObject({ contentText: 'abcd', title: 'half com', _saveGeneration: 2 })
  })

  it('are emitted after an IME composition, even if that ends without a change', () => {
    const { editor, updates, composing } = open()
    type(editor, 'b')
    composing(true)
    vi.advanceTimersByTime(1600)
    expect(updates).toEqual([])
    // No key and no `compositionend` follows, so the sync has to notice by itself that the
    // composition is over, or "ab" would stay unsaved.
    composing(false)
    vi.advanceTimersByTime(500)
    expect(updates).toHaveLength(1)
  })

  it('are emitted for their own note when another one is opened, and undo does not restore the old note', () => {
    const { editor, sync, updates, title } = open()
    type(editor, 'b')
    // Opening another note must emit at once, while the editor and the title field still hold the
    // content of n1. A later emission would save the text of n2 under the id of n1.
    sync.applyNoteChange(testNote(doc(p('other')), { id: 'n2', title: 'Other' }))
    expect(updates).toMatchObject([{ _noteId: 'n1', contentText: 'ab', title: 'Title' }])
    expect(title.text).toBe('Other')
    editor.commands.undo()
    expect(outline(editor)).toBe('paragraph("other")')
    // The delay started by "b" is still running when the note changes. Nothing more may be
    // emitted, neither by that timer nor for the loaded text of n2.
    vi.advanceTimersByTime(1000)
    expect(updates).toHaveLength(1)
  })

  it('are emitted when the editor is destroyed, but not after they were discarded', () => {
    const first = open()
    type(first.editor, 'b')
    first.sync.destroy()
    expect(first.updates).toHaveLength(1)

    const second = open()
    type(second.editor, 'b')
    // `destroy` normally emits waiting edits, as the first half shows. After `discard` there are
    // none left, and the running delay must not bring them back.
    second.sync.discard()
    second.sync.destroy()
    vi.advanceTimersByTime(1000)
    expect(second.updates).toEqual([])
  })

  it('flush emits the text, or only a changed title, or nothing', () => {
    const { editor, sync, updates, title } = open()
    sync.flush()
    expect(updates).toEqual([])
    title.text = 'New'
    sync.flush()
    // The second call emits nothing: "New" is now the base that the title is compared with. For
    // the same reason, the last update of this test has `_baseTitle` "New".
    sync.flush()
    expect(updates).toEqual([{ title: 'New', _baseTitle: 'Title', _noteId: 'n1' }])
    type(editor, 'b')
    sync.flush()
    // The flush has already emitted "ab", so the delay started by typing must not emit it again.
    vi.advanceTimersByTime(1000)
    expect(updates).toHaveLength(2)
    // An empty title is a change like any other and must not be mistaken for a missing one.
    title.text = ''
    sync.commitTitle()
    expect(updates[2]).toEqual({ title: '', _baseTitle: 'New', _noteId: 'n1' })
  })

  // Only an explicit false or a rejection counts as not saved; undefined counts as saved. Nothing
  // is typed before the call, so `saveNow` has to emit an unchanged note as well, otherwise it
  // couldn't report the false.
  it.each([
    ['no result', async () => undefined, true],
    ['not confirmed', async () => false, false],
    ['a failure', () => Promise.reject(new Error('offline')), false],
  ])('saveNow reports the result of the save: %s', async (_, answer, saved) => {
    const { sync, emit } = open()
    emit.mockImplementation(answer as () => Promise<boolean>)
    expect(await sync.saveNow()).toBe(saved)
  })
})

describe('note changes', () => {
  it('do not move a line out of its list during an IME composition', () => {
    // The line has the same block id in both versions, so the remote change is a move of this
    // line, not a deletion and an insertion.
    const line = p('a', { blockId: 'line' })
    const list = { type: 'bulletList', content: [{ type: 'listItem', content: [line] }] }
    const { editor, sync, composing } = open(testNote(doc(list)))
    composing(true)
    sync.applyNoteChange(testNote(doc(line), { version: 2 }))
    expect(outline(editor)).toBe('bulletList(listItem(paragraph("a")))')
    composing(false)
    // The move was held back, not dropped: it is applied once the composition has ended. Replacing
    // the text node during a composition would interrupt the input.
    editor.view.dom.dispatchEvent(new Event('compositionend'))
    vi.runAllTimers()
    expect(outline(editor)).toBe('paragraph("a")')
  })

  it('keep newer typing when the own text returns, before or after the acknowledgement', () => {
    const { note, editor, sync, updates } = open()
    type(editor, 'b')
    vi.advanceTimersByTime(500)
    type(editor, 'c')
    const content = updates[0]?.content ?? ''
    // The own text "ab" comes back while the editor already has "abc". If it were taken for a
    // remote change, the "c" would be lost.
    sync.applyNoteChange({ ...note, content })
    expect(outline(editor)).toBe('paragraph("abc")')

    // The server may store a text slightly different from the one sent. Only the acknowledgement
    // tells the sync that "ab " is the saved form of generation 1, so "abc" stays, and is then
    // emitted as the second update.
    const stored = content.replace('ab', 'ab ')
    sync.acknowledge({ noteId: 'n1', version: 2, content: stored, saveGeneration: 1, preserveLocalEditor: true })
    sync.applyNoteChange({ ...note, content: stored, version: 2 })
    expect(outline(editor)).toBe('paragraph("abc")')
    vi.advanceTimersByTime(500)
    expect(updates).toHaveLength(2)
  })

  it('show remote changes without saving them again, and keep the caret in its text', () => {
    const { note, editor, sync, updates } = open(testNote(doc(p('one'), p('two'))))
    sync.applyNoteChange({ ...note, content: JSON.stringify(doc(p('zero'), p('one!'), p('two'))), version: 2 })
    expect(outline(editor)).toBe('paragraph("zero"), paragraph("one!"), paragraph("two")')
    // The new first paragraph shifts all positions after it, so keeping the caret's number would
    // move it out of "two".
    expect(editor.state.selection.$from.parent.textContent).toBe('two')
    vi.advanceTimersByTime(1000)
    expect(updates).toEqual([])
  })

  it('merge remote changes with unsaved typing, unless both changed the same block', () => {
    // Fixed ids let the merge match blocks of both versions: "b0" is the first line and "b1" the
    // second, where the caret is.
    const blocks = (...texts: string[]) => doc(...texts.map((text, index) => p(text, { blockId: `b${index}` })))
    const { note, editor, sync, updates } = open(testNote(blocks('one', 'two')))
    type(editor, '!')
    sync.applyNoteChange({ ...note, content: JSON.stringify(blocks('ONE', 'two')), version: 2 })
    expect(outline(editor)).toBe('paragraph("ONE"), paragraph("two!")')
    vi.advanceTimersByTime(500)
    // The emitted text contains the changes of version 2, so that is its base now, although typing
    // began on the version before.
    expect(updates[0]).toMatchObject({ contentText: 'ONE\ntwo!', _baseVersion: 2 })

    type(editor, '!')
    sync.applyNoteChange({ ...note, content: JSON.stringify(blocks('ONE', 'TWO')), version: 3 })
    // Both sides changed "b1", so the typed text stays. The base remains version 2, which tells
    // the saver that version 3 isn't merged: `NoteSaver.plan` then refuses to send a patch.
    expect(outline(editor)).toBe('paragraph("ONE"), paragraph("two!!")')
    vi.advanceTimersByTime(500)
    // The text doesn't include the changes of version 3.
    expect(updates[1]).toMatchObject({ contentText: 'ONE\ntwo!!', _baseVersion: 2 })
  })

  describe('a line that was cut and pasted elsewhere', () => {
    // Turns "a:one" into a paragraph with the id "a" and the text "one".
    const lines = (...texts: string[]) => doc(...texts.map((text) => p(text.slice(2), { blockId: text[0] })))
    // Writes the document in the same notation, with the first character of each id. The notes
    // opened here have the ids a, c and d, so a "b" in an expected result is a line that got a new
    // id.
    const written = ({ state }: Editor) =>
      state.doc.children.map(({ attrs, textContent }) => `${String(attrs.blockId)[0]}:${textContent}`).join(' / ')

    // `depth` is how far the clipboard slice is open at both ends: with 1 its text can join the
    // paragraph at the caret, with 0 it is a closed paragraph.
    function openLines(depth = 1) {
      const opened = open(testNote(lines('a:one', 'c:two', 'd:end')))
      const { editor, session, note, sync } = opened
      const { view } = editor
      let slice = Slice.empty
      let saved = editor.getJSON()
      return {
        ...opened,
        // Call it before `paste` and `receive`, which use the slice and the document it stores. A
        // cut removes the text in a transaction marked like ProseMirror's own; a copy leaves the
        // document as it is.
        take(text: string, uiEvent: 'cut' | 'copy') {
          select(editor, text, true)
          slice = new Slice(view.state.selection.content().content, depth, depth)
          if (uiEvent === 'cut') view.dispatch(view.state.tr.deleteSelection().setMeta('uiEvent', 'cut'))
          else view.dom.dispatchEvent(new Event('copy'))
          // Longer than the half second before a save, so the cut has been emitted by the time a
          // remote version arrives.
          vi.advanceTimersByTime(600)
          saved = editor.getJSON()
        },
        // By default, a new line is opened below `place` for the pasted text. With `inFront`, the
        // caret goes directly before the text of `place`, so that both share a line.
        paste(place: string, inFront = false) {
          select(editor, place, inFront)
          if (inFront) editor.commands.setTextSelection(editor.state.selection.from)
          else editor.commands.splitBlock()
          const clipboardData = {
            files: [],
            getData: (type: string) => (type === 'text/html' ? '<p data-pm-slice=""/>' : ''),
          }
          handlePaste(session, view, { clipboardData, preventDefault() {} } as unknown as ClipboardEvent, slice)
        },
        /** The other user's version still has the line, below the empty one. */
        receive(text: string) {
          const { type, content = [] } = saved
          // After cutting "two", `saved` is "a:one / b: / d:end". The line goes in at index 2,
          // which gives "a:one / b: / c:two more / d:end".
          const others = [...content.slice(0, 2), p(text, { blockId: 'c' }), ...content.slice(2)]
          sync.applyNoteChange({ ...note, version: 2, content: JSON.stringify({ type, content: others }) })
        },
      }
    }

    it.each([
      ['text', 1],
      ['a line', 0],
    ])('is moved there (pasted as %s) with the remote changes that had restored it', (_, depth) => {
      const { editor, take, paste, receive } = openLines(depth)
      take('two', 'cut')
      expect(written(editor)).toBe('a:one / b: / d:end')
      receive('two more')
      // The clipboard still holds "two", but the restored line "c" is moved instead, with its
      // newer text. Inserting the clipboard text would leave two versions of the same line.
      paste('end')
      expect(written(editor)).toBe('a:one / b: / d:end / c:two more')
      // The cut was used up by the first paste. Pasting again is a plain copy: the clipboard's
      // "two" under a new id.
      paste('one')
      expect(written(editor)).toBe('a:one / b:two / b: / d:end / c:two more')
    })

    it('is moved back by undo, with later remote changes', () => {
      const { editor, take, paste, receive, sync, note } = openLines()
      take('two', 'cut')
      receive('two more')
      paste('end')
      vi.advanceTimersByTime(600)
      const content = JSON.stringify(editor.getJSON()).replace('two more', 'two more words')
      sync.applyNoteChange({ ...note, version: 3, content })
      // Undo reverses the move but not the words that others have added since. The line returns to
      // where the remote version had put it, below the empty one.
      editor.commands.undo()
      expect(written(editor)).toBe('a:one / b: / c:two more words / d:end')
      editor.commands.redo()
      expect(written(editor)).toBe('a:one / b: / d:end / c:two more words')
      editor.commands.undo()
      // After the undo, the cut counts as unused again, so this paste moves "c" and makes no copy.
      paste('one')
      expect(written(editor)).toBe('a:one / c:two more words / b: / d:end')
    })

    it('is restored by undo, even if others have written in the pasted one', () => {
      const { editor, take, paste, sync, note } = openLines(0)
      take('two', 'cut')
      paste('end')
      // Others extend the pasted line. Undoing paste and cut then restores "two" in its old place
      // under a new id, while their " more" stays in a line at the end.
      const content = JSON.stringify(editor.getJSON()).replace('two', 'two more')
      sync.applyNoteChange({ ...note, version: 2, content })
      editor.commands.undo()
      editor.commands.undo()
      expect(written(editor)).toMatch(/^a:one \/ b:two \/ d:end .*: more$/)
    })

    it('gets remote changes that arrive after the paste', () => {
      const { editor, take, paste, receive } = openLines()
      take('two', 'cut')
      paste('end')
      expect(written(editor)).toBe('a:one / b: / d:end / c:two')
      // The remote version has the line in its old place, since it is built from the document
      // before the paste. The text is taken from there, the place from the local paste.
      receive('two more')
      expect(written(editor)).toBe('a:one / b: / d:end / c:two more')
    })

    it('gets its id back when Enter separates it from the line it was pasted into', () => {
      const { editor, take, paste } = openLines()
      take('two', 'cut')
      paste('end', true)
      // Merged into one line, only the id of "end" is left. Splitting at the caret, between "two"
      // and "end", must give "c" back to the first half, so that remote changes to either line
      // still find it.
      expect(written(editor)).toBe('a:one / b: / d:twoend')
      editor.commands.splitBlock()
      expect(written(editor)).toBe('a:one / b: / c:two / d:end')
      select(editor, 'one', true)
      editor.commands.setTextSelection(editor.state.selection.from)
      // Text that never had an id of its own gets a new one: "zero" becomes "b", and "one" keeps
      // "a" although it is now the lower half.
      type(editor, 'zero\n')
      expect(written(editor)).toBe('b:zero / a:one / b: / c:two / d:end')
      editor.commands.undo()
      // The pattern allows undo to remove just the line break or the typed word as well. In both
      // cases the line must have the id "a".
      expect(written(editor)).toMatch(/^a:(?:zero)?one /)
    })

    it('gets a new id if it was copied, or restored by undo before the paste', () => {
      const { editor, take, paste, receive } = openLines()
      // After a copy, "c" is still in the document, so the pasted line needs another id: two lines
      // with the same one couldn't be told apart.
      take('two', 'copy')
      paste('one')
      expect(written(editor)).toBe('a:one / b:two / c:two / d:end')
      editor.commands.undo()

      take('two', 'cut')
      receive('two more')
      // Here undo brings the line back, not just the remote version. That cancels the cut, so the
      // paste below inserts "two" as a copy and leaves "c:two more" in place.
      editor.commands.undo()
      expect(written(editor)).toBe('a:one / c:two more / d:end')
      paste('end')
      expect(written(editor)).toBe('a:one / c:two more / d:end / b:two')
    })
  })

  it('loads an emitted text again after a discard, for example when a version is restored', () => {
    const { note, editor, sync, updates } = open()
    type(editor, 'b')
    vi.advanceTimersByTime(500)
    type(editor, 'c')
    // Without this, the returning "ab" would be taken for the echo of an own save and "abc" would
    // stay. Discarding must also forget which texts were emitted.
    sync.discard()
    sync.applyNoteChange({ ...note, content: updates[0]?.content ?? '' })
    expect(outline(editor)).toBe('paragraph("ab")')
  })

  it('keeps the edit box of a footnote open when a new footnote before it changes its number', () => {
    const line = (blockId: string, identifier?: string) => ({
      type: 'paragraph',
      attrs: { blockId },
      content: identifier ? [{ type: 'footnoteReference', attrs: { identifier } }] : [],
    })
    const footnote = (identifier: string) => ({ type: 'footnoteDefinition', attrs: { identifier, content: '' } })
    const { note, editor, sync } = open(testNote(doc(line('a'), line('b', '1'), footnote('1'))))
    // Holds the identifier shown by each node view, in the order in which the views were created.
    const boxes: string[] = []
    editor.view.setProps({
      nodeViews: {
        footnoteDefinition(node) {
          // `push` returns the new length, so `box` is the index of this view's own entry, which
          // `update` overwrites later.
          const box = boxes.push(node.attrs.identifier) - 1
          return {
            dom: document.createElement('div'),
            update(next) {
              if (next.type === node.type) boxes[box] = next.attrs.identifier
              // Returning false would make ProseMirror destroy this view and create another, which
              // would close an open edit box.
              return next.type === node.type
            },
          }
        },
      },
    })
    const content = doc(line('a', '1'), line('b', '2'), footnote('1'), footnote('2'))
    sync.applyNoteChange({ ...note, version: 2, content: testNote(content).content })
    // The first view followed its footnote from "1" to "2", and a second one was created for the
    // new "1". Matching by number would give "1", "2": the open box would show the wrong footnote.
    expect(boxes).toEqual(['2', '1'])
  })

  it('applies a remote title unless the user is typing one', () => {
    const { note, sync, title } = open()
    title.isComposing = true
    // Writing to the field during a composition would destroy the input, so the title must stay as
    // it is.
    sync.applyNoteChange({ ...note, title: 'One' })
    expect(title.text).toBe('Title')
    title.isComposing = false
    sync.applyNoteChange({ ...note, title: 'Two' })
    expect(title.text).toBe('Two')
  })
})
