/*
 * Connects an editor to a Yjs document and simulates a second person with another document,
 * without a network. `join` brings the incoming text into the own document before the editor is
 * bound to it, and `exchange` then passes updates in both directions. The tests compare the editor
 * with the documents and check which changes undo takes back.
 */
import type { EditorView } from '@codemirror/view'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { Awareness } from 'y-protocols/awareness'
import { applyUpdate, Doc, encodeStateAsUpdate, type UndoManager } from 'yjs'
import { createLocalTextSource, createMarkdownView, setTextSource, type TextSource } from './createView'
import { bindSharedText } from './sharedText'
import { sharedHistory } from './sourceStateTransfer'

let mine: Doc
let theirs: Doc
let view: EditorView

beforeEach(() => {
  mine = new Doc()
  theirs = new Doc()
})
afterEach(() => view.destroy())

const textOf = (doc: Doc) => doc.getText('content')
const shown = () => view.state.doc.toString()

/** An editor opened with `stored` that contains `typed` when it joins a shared document with the text `incoming`. */
function join(stored: string, typed: string, incoming: string): TextSource {
  textOf(theirs).insert(0, incoming)
  // The origin `server` marks the update as coming from outside, so that it can be told from
  // typing in this editor.
  applyUpdate(mine, encodeStateAsUpdate(theirs), 'server')
  const base = { parent: document.body, editable: true, isDark: false, placeholder: '', extensions: [] }
  view = createMarkdownView({ ...base, source: createLocalTextSource(typed) })
  const text = { text: textOf(mine), awareness: new Awareness(mine) }
  // `stored` is the common base: what differs from it in the editor was typed here, and what
  // differs in the shared text was written by others.
  const source = bindSharedText(view, { ...text, whenStored: async () => true, onEditorClosed() {} }, stored)
  setTextSource(view, source)
  return source
}

const write = (from: number, to: number, insert: string) =>
  view.dispatch({ changes: { from, to, insert }, userEvent: 'input.type' })

const exchange = () => {
  // Own changes go first, so the update that comes back already contains both sides and the
  // documents end up equal.
  applyUpdate(theirs, encodeStateAsUpdate(mine))
  applyUpdate(mine, encodeStateAsUpdate(theirs), 'server')
}

// In the last row both sides have added ` two` to `one`, and it must not appear twice.
it.each([
  ['nothing new', 'one two', 'one two', 'one two', 'one two'],
  ['words typed here', 'one two', 'one and a half two', 'one two', 'one and a half two'],
  ['words written there', 'one two', 'one two', 'zero one two', 'zero one two'],
  ['both', 'one two', 'one two three', 'zero one two', 'zero one two three'],
  ['the same words, already there', 'one', 'one two', 'one two', 'one two'],
])('brings both texts together: %s', (_, stored, typed, incoming, expected) => {
  join(stored, typed, incoming)
  exchange()
  expect([shown(), textOf(mine).toString(), textOf(theirs).toString()]).toEqual([expected, expected, expected])
})

it('never splits emoji when one half changes', () => {
  join('a😀b', 'a😀b', 'a😀b')
  // Both emoji share their first UTF-16 half, so an editor may replace just the second, at 2 to 3.
  // Yjs can't encode a lone half, so the whole character has to be exchanged.
  write(2, 3, '😁'.charAt(1))
  exchange()
  expect([shown(), textOf(theirs).toString()]).toEqual(['a😁b', 'a😁b'])
})

it('undoes only own changes', () => {
  const source = join('one', 'one', 'one')
  write(3, 3, ' mine')
  exchange()
  textOf(theirs).insert(0, 'theirs ')
  exchange()
  source.undo(view)
  exchange()
  expect([shown(), textOf(theirs).toString()]).toEqual(['theirs one', 'theirs one'])
})

it('clears the undo history when somebody restores an older version, which would duplicate text', () => {
  const source = join('one two', 'one two', 'one two')
  write(3, 7, '')
  exchange()
  // The text and the entry in `restored` change in one transaction, so they arrive together.
  // Undoing the deletion after that would give `one two two`.
  theirs.transact(() => {
    textOf(theirs).insert(3, ' two')
    theirs.getMap('restored').set('version', 3)
  })
  exchange()
  source.undo(view)
  expect(shown()).toBe('one two')
  // Changes made after the restoration can be undone as usual.
  write(7, 7, ' three')
  source.undo(view)
  expect(shown()).toBe('one two')
})

it('clears the undo history of shared and unshared texts', () => {
  const shared = join('one', 'one', 'one')
  for (const source of [shared, createLocalTextSource('one')]) {
    setTextSource(view, source)
    write(0, 0, 'new ')
    // Read after the first change, so the undo that follows must leave `new ` in place. The second
    // change shows that the history records again after it was cleared.
    const before = shown()
    source.clearHistory(view)
    source.undo(view)
    expect(shown()).toBe(before)
    write(0, 0, 'newer ')
    source.undo(view)
    expect(shown()).toBe(before)
  }
})

it('undoes a replacement separately from preceding changes', () => {
  const source = join('one one', 'one one', 'one one')
  write(7, 7, '!')
  view.dispatch({ changes: { from: 0, to: 3, insert: 'two' }, userEvent: 'input.replace' })
  view.dispatch({ changes: { from: 4, to: 7, insert: 'two' }, userEvent: 'input.replace.all' })
  // The text goes from `one one!` to `two one!` and `two two!`, and each undo takes back one step,
  // although all were made within moments.
  const texts = [0, 1, 2].map(() => source.undo(view) && shown())
  expect(texts).toEqual(['two one!', 'one one!', 'one one'])
})

it("doesn't correct markers in changes by others", () => {
  const text = 'one ^blk_11111111-1111-4111-8111-111111111111\n\ntwo'
  join(text, text, text)
  // Puts text behind the marker at the end of its line. The editor has to show it there too,
  // rather than move the marker and so depart from the shared text.
  textOf(theirs).insert(text.indexOf('\n'), ' after the marker')
  exchange()
  expect(shown()).toBe(textOf(theirs).toString())
})

it('undoes a composition of an input method at once, however long it took', () => {
  const source = join('今天', '今天', '今天')
  const compose = (from: number, to: number, insert: string, userEvent = 'input.type.compose') => {
    view.dispatch({ changes: { from, to, insert }, userEvent })
    const history = view.state.facet(sharedHistory) as UndoManager
    // Yjs groups changes by the time since `lastChange`. Moving it back a second makes each step
    // look slow, so time alone would separate them.
    history.lastChange -= 1000
  }
  // `x`, `i` and their replacement `喜` form one composition, and the next `start` begins another.
  // The first undo removes `!`, the second `欢` and the third `喜`, with no Latin letters in
  // between.
  compose(2, 2, 'x', 'input.type.compose.start')
  compose(3, 3, 'i')
  compose(2, 4, '喜')
  compose(3, 3, 'h', 'input.type.compose.start')
  compose(3, 4, '欢')
  write(4, 4, '!')
  const texts = [0, 1, 2].map(() => source.undo(view) && shown())
  expect(texts).toEqual(['今天喜欢', '今天喜', '今天'])
})
