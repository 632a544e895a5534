/*
 * Checks how a note's text holds together under editing: markers hidden at line ends, incoming
 * texts merged with typed ones, and links inserted for a typed query. The marker cases edit a
 * state or view that has `hiddenBlockMarkers` and usually compare the document with its markers
 * shortened, so that their places can be read. The merge cases apply the resulting change set to
 * the text on screen, because its positions refer to that text and not to the base.
 */
import { EditorSelection, EditorState, Text } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { describe, expect, it } from 'vitest'
import { mergeIncoming } from '@/lib/mergeIncoming'
import { createEmittedTexts } from './emittedTexts'
import { hiddenBlockMarkers } from './hiddenBlockMarkers'
import { insertNoteLink } from './linkTrigger'

/**
 * The leading space belongs to the marker, which makes it 42 characters long. Positions in the
 * tests below are calculated with this length.
 */
const M = ' ^blk_11111111-1111-4111-8111-111111111111'
const N = ' ^blk_22222222-1111-4111-8111-111111111111'
const own = `\n${M.trim()}`
/**
 * A marker alone on its line becomes `↵M`, which includes the line break before it. Once a space
 * stands before it, it matches `M` instead, so an indented marker reads as `ᴹ` on a line of its
 * own.
 */
const named = (text: string) => text.replaceAll(own, '↵M').replaceAll(M, 'ᴹ').replaceAll(N, 'ᴺ')

describe('block markers', () => {
  /** `|` is the caret; `[…]` a selection. */
  const edit = (marked: string, insert: string, remove = 0) => {
    // The signs `[`, `]` and `|` are all removed here, so the text of a case can't contain them
    // itself.
    const text = marked.replace(/[[\]|]/g, '')
    const from = marked.search(/[[|]/)
    // One is subtracted because `[` stood before `]` and is gone by now: in `[one]`, `]` is at 4,
    // so the selection is 0 to 3.
    const to = marked.includes(']') ? marked.indexOf(']') - 1 : from
    const selection = EditorSelection.range(from, to)
    const state = EditorState.create({ doc: text, selection, extensions: hiddenBlockMarkers })
    // `remove` extends the change to the left of the caret, as Backspace does. With 1 and the
    // caret at the start of a line, it deletes the line break and joins the two lines.
    const change = { from: from - remove, to, insert }
    return state.update({ changes: change, selection: { anchor: from - remove + insert.length } }).state
  }

  // Each row holds a title, the marked text, what is inserted, how many characters before the
  // caret go, and the result. When two lines with markers are joined, the marker of the lower one
  // stays.
  it.each([
    ['text goes before the marker', `one|${M}\n\ntwo`, 'X', 0, 'oneXᴹ\n\ntwo'],
    ['a line break goes behind it', `one|${M}\n\ntwo`, '\nnew', 0, 'oneᴹ\nnew\n\ntwo'],
    ['splitting a line leaves it at the end', `o|ne${M}`, '\n', 0, 'o\nneᴹ'],
    ['a joined line without one takes it along', `one${M}\n|two`, '', 1, 'onetwoᴹ'],
    ['two joined lines keep one', `one${M}\n|two${N}`, '', 1, 'onetwoᴺ'],
    ['it goes with the last word of its line', `[one]${M}\n\ntwo`, '', 0, '\n\ntwo'],
    ['below a fence it stays below', `\`\`\`\na\n\`\`\`|${own}\n\nb`, '\nc', 0, '```\na\n```↵M\nc\n\nb'],
    ['below a fence it stays when its line is indented', `\`\`\`\na\n\`\`\`\n|${M.trim()}`, ' ', 0, '```\na\n```\nᴹ'],
  ])('%s', (_, before, insert, remove, after) => {
    expect(named(edit(before, insert, remove).doc.toString())).toBe(after)
  })

  it('leave no hidden text when they are deleted, and all text can still be replaced', () => {
    // The space after `two` isn't part of the selection, so the line keeps a visible character
    // when its marker goes. Replacing the whole document afterwards must leave nothing but the new
    // text.
    const state = edit(`one\n\n[two] ${M}\nthree`, '')
    expect(state.update({ changes: { from: 0, to: state.doc.length, insert: 'X' } }).newDoc.toString()).toBe('X')
  })

  it('are kept when text is cut and pasted within the note, but not copied', () => {
    const view = new EditorView({ doc: `## Mon${M}\n\nsix${N}\n\nlast\n\n`, extensions: hiddenBlockMarkers })
    const paste = (text: string) => {
      // Runs the text through the input filters in turn, each getting the result of the one
      // before, and thus restores markers without a real paste event.
      const pasted = view.state
        .facet(EditorView.clipboardInputFilter)
        .reduce((so, filter) => filter(so, view.state), text)
      view.dispatch(view.state.replaceSelection(pasted))
    }
    // The cut ends before the marker of `six`, yet this marker disappears too, because its line
    // has lost its last word.
    view.dispatch({ changes: { from: 0, to: view.state.doc.toString().indexOf(N) }, userEvent: 'delete.cut' })
    expect(named(view.state.doc.toString())).toBe('\n\nlast\n\n')
    view.dispatch({ selection: { anchor: view.state.doc.length } })
    // The first paste gets both markers back. The second stays without them, since otherwise two
    // blocks would have the same marker.
    for (let time = 0; time < 2; time += 1) paste('## Mon\n\nsix\n')
    expect(named(view.state.doc.toString())).toBe('\n\nlast\n\n## Monᴹ\n\nsixᴺ\n## Mon\n\nsix\n')
  })

  it('are restored after text pasted before other text is separated by a line break', async () => {
    const view = new EditorView({ doc: `one${N}\ntwo${M}`, extensions: hiddenBlockMarkers })
    // Cuts just the three letters of `two` and leaves its marker outside the range.
    view.dispatch({
      changes: { from: view.state.doc.length - M.length - 3, to: view.state.doc.length - M.length },
      userEvent: 'delete.cut',
    })
    view.dispatch({ selection: { anchor: 0 } })
    const text = view.state.facet(EditorView.clipboardInputFilter).reduce((so, filter) => filter(so, view.state), 'two')
    view.dispatch(view.state.replaceSelection(text), { userEvent: 'input.paste' })
    // The pasted word now shares a line with `one`, which has its own marker at the end, so the
    // marker of `two` has no place yet.
    expect(named(view.state.doc.toString())).toBe('twooneᴺ\n')
    view.dispatch(view.state.replaceSelection('\n'))
    // Lets pending microtasks run, as the marker is expected back only after the line break has
    // been inserted.
    await Promise.resolve()
    expect(named(view.state.doc.toString())).toBe('twoᴹ\noneᴺ\n')
  })

  it('are kept when a whole line is cut without a selection', async () => {
    const view = new EditorView({
      doc: `one${N}\ntwo${M}\n`,
      selection: { anchor: 6 + N.length },
      extensions: hiddenBlockMarkers,
    })
    document.body.append(view.dom)
    view.focus()
    // Stands in for the system clipboard and keeps one text, whatever type it is stored under.
    // What `cut` writes is what `paste` reads later.
    const clipboard = {
      text: '',
      clearData() {},
      setData: (_: string, text: string) => Object.assign(clipboard, { text }),
    }
    const send = (type: string) => {
      const clipboardData = { ...clipboard, getData: () => clipboard.text }
      // A plain `Event` has no `clipboardData`, so it is assigned before the event is sent.
      view.contentDOM.dispatchEvent(
        Object.assign(new Event(type, { bubbles: true, cancelable: true }), { clipboardData }),
      )
    }
    send('cut')
    expect([clipboard.text, named(view.state.doc.toString())]).toEqual(['two', 'oneᴺ\n'])
    // The caret is inside `one`, but CodeMirror pastes a line that was copied without a selection
    // above the current line instead of splitting it.
    view.dispatch({ selection: { anchor: 2 } })
    send('paste')
    await Promise.resolve()
    expect(named(view.state.doc.toString())).toBe('twoᴹ\noneᴺ\n')
    view.destroy()
  })

  it('keeps the caret at the visible end of a line', () => {
    const state = EditorState.create({ doc: `one${M}\n`, extensions: hiddenBlockMarkers })
    // Position 45 is behind the hidden marker, and the caret is put back to 3, directly after
    // `one`.
    expect(state.update({ selection: { anchor: 3 + M.length } }).state.selection.main.head).toBe(3)
  })
})

describe('texts that come back', () => {
  const text = (value: string) => Text.of(value.split('\n'))

  it('are recognized as own texts although others have changed the note since', () => {
    const emitted = createEmittedTexts()
    emitted.add(text('one mine'), 1)
    const shown = 'one mine later'
    // The last emitted text, `one mine`, tells which words come from here. Without it, ` mine`
    // could be taken for somebody else's and appear twice.
    const changes = mergeIncoming('one', shown, 'one mine theirs', emitted.getLast())
    expect(changes.apply(text(shown)).toString()).toBe('one mine theirs later')
  })

  it('are ignored when late, but not when restored', () => {
    const emitted = createEmittedTexts()
    emitted.add(text('a'), 1)
    emitted.add(text('ab'), 1)
    expect(emitted.isEcho('ab', 1)).toBe(true) // the pane may also pass text that isn't saved yet
    expect(emitted.isEcho('a', 2)).toBe(true)
    expect(emitted.isEcho('ab', 3)).toBe(true)
    expect(emitted.isEcho('a', 2)).toBe(true)
    // The number decides: `a` with 2 is older than `ab` with 3 and therefore late, but with 4 it
    // is newer, so somebody has restored it.
    expect(emitted.isEcho('a', 4)).toBe(false)
    expect(emitted.isEcho('other', 4)).toBe(false)
  })

  it.each([
    ['one two', 'one two', 'one 2 two', 'one 2 two'],
    ['one two', 'one two!', 'zero one two', 'zero one two!'],
    ['one two', 'one big two', 'one two three', 'one big two three'],
    ['one', 'one mine', 'one theirs', 'one minetheirs'],
  ])('merge with what was typed: %s', (base, shown, incoming, merged) => {
    const result = mergeIncoming(base, shown, incoming).apply(text(shown)).toString()
    // Checks that no word gets lost, without fixing the order. `one minetheirs` is also split
    // before `theirs`, which gives three words to look for.
    for (const word of merged.split(/(?<=\w)(?=theirs)|\s/)) expect(result).toContain(word)
  })
})

// The rows hold the base, the text on screen, the incoming text and the result. With an empty
// base, `an` is kept beside `another`, as it is only a part of that word, while `中文` counts as
// contained in `中文字`.
it.each([
  ['a 1\nb', 'a 1\nb 3', 'a 1 2\nb 3', 'a 1 2\nb 3'],
  ['a 1\nb', 'a 1 2\nb 3', 'a 1 2\nb 3 4', 'a 1 2\nb 3 4'],
  ['a\nb\nc', 'a x\nb\nc y', 'a x\nb z\nc', 'a x\nb z\nc y'],
  ['one', 'one\ntwo', 'zero\none\ntwo\nthree', 'zero\none\ntwo\nthree'],
  ['', 'a sentence', 'a sent', 'a sentence'],
  ['', 'mine', 'theirs, mine, theirs', 'theirs, mine, theirs'],
  ['', '中文', '中文字', '中文字'],
  ['', 'an', 'another', 'another an'],
])('words typed here that come back with others stand there once: %j, %j, %j', (base, shown, incoming, merged) => {
  expect(
    mergeIncoming(base, shown, incoming)
      .apply(Text.of(shown.split('\n')))
      .toString(),
  ).toBe(merged)
})

it('inserts a link to a new note only if its place is unchanged', () => {
  const view = new EditorView({ doc: 'one\nsee [[Plan and on' })
  const asked = { from: 8, to: 14, query: 'Plan' }
  view.dispatch({ changes: { from: 0, insert: 'zero ' } })
  // The insertion has moved `[[` from 8 to 13, and the caret isn't behind the query, so neither
  // place to look at has the typed text.
  expect(insertNoteLink(view, asked, '[[note:1]]')).toBe(false)
  // Text inserted above has moved the place.
  view.dispatch({ selection: { anchor: 19 } })
  expect(insertNoteLink(view, asked, '[[note:1]]')).toBe(true)
  expect(view.state.doc.toString()).toBe('zero one\nsee [[note:1]] and on')
  view.destroy()
})
