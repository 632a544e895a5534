/*
 * Opens editors from small JSON documents, changes them as a user or another window would, and
 * compares the resulting outline, ids, text or positions with expected values. A test places the
 * caret, types or runs a command, then reads the editor's state again, because a ProseMirror state
 * is immutable and an earlier reference would still show the old document. Each test opens its own
 * editors, so undo history and anchors don't carry over. Late insertions also need the session
 * that is returned with the editor: an anchor is created at the caret first and filled after
 * further edits. The analysis of plain JSON is checked against the same document in an editor.
 */
import { Fragment, Slice } from '@tiptap/pm/model'
import { describe, expect, it } from 'vitest'
import { withDerivedIds } from '@/content/derivedIds'
import type { RichTextDocument } from '@/content/formats'
import { analyzeTiptapDoc } from './analysis/documentAnalysis'
import { toggleHeadingSmart } from './commands/toggleHeading'
import { isHttpUrl } from './links'
import { getCachedPlainText, insertPlainText } from './plainText'
import { block, doc, openEditor, outline, p, press, select, type } from './testEditor'

/**
 * Collects ids in document order, parents before their children. A null is kept, so that a block
 * whose id is missing shows up in the comparison; nodes without the attribute, such as text, are
 * left out.
 */
const ids = (editor: ReturnType<typeof openEditor>['editor']) => {
  const found: (string | null)[] = []
  editor.state.doc.descendants((node) => {
    if ('blockId' in node.attrs) found.push(node.attrs.blockId)
  })
  return found
}

describe('block ids', () => {
  it('exist before typing, stay with their block, and are replaced on the second of two duplicates', () => {
    const { editor } = openEditor(
      doc(p('one', { blockId: 'blk_same01' }), p('two', { blockId: 'blk_same01' }), p('three')),
    )
    // Opening gives an id to the third paragraph, which had none, but leaves the duplicates alone.
    // They are separated only by the first change.
    expect(ids(editor)).toEqual(['blk_same01', 'blk_same01', expect.stringMatching(/^blk_[0-9a-f-]{36}$/)])
    select(editor, 'one')
    type(editor, '!')
    const [first, second, third] = ids(editor)
    expect(first).toBe('blk_same01')
    expect(second).toMatch(/^blk_[0-9a-f-]{36}$/)
    expect(third).toMatch(/^blk_[0-9a-f-]{36}$/)

    // The caret is behind "one!", so Enter creates an empty paragraph between the first two. Its
    // id is the new second entry, and the ids of the lines below only move down by one place.
    press(editor, 'Enter')
    expect(ids(editor)).toEqual([first, expect.stringMatching(/^blk_/), second, third])
    expect(new Set(ids(editor)).size).toBe(4)
    // One undo takes back Enter, the other the typed character. The text is as it was at the
    // start, but the second paragraph keeps its replaced id: undo must not bring the duplicate
    // back.
    editor.commands.undo()
    editor.commands.undo()
    expect(outline(editor)).toBe('paragraph("one"), paragraph("two"), paragraph("three")')
    expect(ids(editor)).toEqual([first, second, third])
  })

  it('stay with the text when a line is inserted above it, also after an undo', () => {
    const { editor } = openEditor(doc(p('one', { blockId: 'blk_first1' })))
    // Position 1 is in front of the text. Splitting there leaves the empty half above, and it is
    // this half that gets the new id, although it stands where the old block began.
    editor.commands.setTextSelection(1)
    press(editor, 'Enter')
    expect(ids(editor)).toEqual([expect.stringMatching(/^blk_[0-9a-f-]{36}$/), 'blk_first1'])
    editor.commands.undo()
    expect(ids(editor)).toEqual(['blk_first1'])
  })

  it.each(['# ', '``` '])('stay with a line that becomes another kind by "%s"', (typed) => {
    const { editor } = openEditor(doc(p('top'), p('one', { blockId: 'blk_first1' })))
    // The first paragraph takes positions 0 to 5: three letters and its two borders. The second
    // one therefore starts at 5, and its text at 6.
    editor.commands.setTextSelection(6)
    type(editor, typed)
    expect(editor.getJSON().content[1]).toMatchObject({ attrs: { blockId: 'blk_first1' }, content: [{ text: 'one' }] })
  })

  it('are the same in every window and in the stored text', () => {
    const quote = { type: 'blockquote', content: [p('one')] }
    const content = doc(p('one'), p('one'), quote, p(''), p('two', { blockId: 'blk_second' }))
    const { editor, session } = openEditor(content)
    // Five paragraphs and the quote make six blocks. Those with the same text, and the empty one,
    // must still get different ids.
    expect(new Set(ids(editor)).size).toBe(6)
    expect(ids(openEditor(content).editor)).toEqual(ids(editor))
    const stored = withDerivedIds(session.getNote().id, content as RichTextDocument)
    // Searching the JSON text finds ids at any depth. Both lists are sorted before comparison
    // because only the set of ids matters here, not the order in which they are found.
    const found = [...JSON.stringify(stored).matchAll(/"blockId":"([^"]+)"/g)].map(([, id]) => id)
    expect(found.sort()).toEqual(ids(editor).sort())
  })

  it('do not redraw the paragraph with the caret, which would interrupt an input method', () => {
    const { editor } = openEditor('')
    const paragraph = editor.view.dom.firstElementChild
    type(editor, 'n')
    // Compares the identity of the DOM element, not its content: a redrawn paragraph would look
    // the same but be another object.
    expect(editor.view.dom.firstElementChild).toBe(paragraph)
  })

  it('of an empty note is updated in place when the server sends another one', () => {
    const { editor } = openEditor('')
    const { state, schema, view } = editor
    const paragraph = schema.node('paragraph', { blockId: 'blk_server1' })
    const metas: unknown[] = []
    // The listener is added after opening, so it records only what the dispatch below causes. That
    // a single entry is expected also rules out a second transaction that corrects the id.
    editor.on('transaction', ({ transaction }) =>
      metas.push(['preventUpdate', 'addToHistory'].map((name) => transaction.getMeta(name))),
    )
    view.dispatch(state.tr.replaceWith(0, state.doc.content.size, paragraph).setMeta('preventUpdate', true))
    expect(ids(editor)).toEqual(['blk_server1'])
    // The dispatch sets only preventUpdate; the false for addToHistory is added by the editor.
    // Without it, undo could go back to the empty paragraph from before the server's version.
    expect(metas).toEqual([[true, false]])
    expect(editor.can().undo()).toBe(false)
  })

  it('are also given in lists and table cells', () => {
    const cell = block('tableCell', p('c'))
    const { editor } = openEditor(
      doc(block('bulletList', block('listItem', p('a'))), block('table', block('tableRow', cell))),
    )
    select(editor, 'a')
    type(editor, 'b')
    expect(ids(editor)).toHaveLength(4)
    expect(ids(editor)).not.toContain(null)
  })
})

it.each([
  [1, 1, 'heading("a"), paragraph("b"), paragraph("c")'],
  [3, 3, 'paragraph("a"), heading("b"), paragraph("c")'],
  [4, 4, 'paragraph("a"), heading("b"), paragraph("c")'],
  [1, 4, 'heading("a"), heading("b"), paragraph("c")'],
])('a heading takes only the selected lines of a paragraph: %i to %i', (from, to, result) => {
  // Builds one paragraph of three lines, with a hard break before every line but the first.
  // Letters and breaks take one position each, so "a" starts at 1, "b" at 3 and "c" at 5. A
  // selection from 1 to 4 thus ends behind "b" and covers two lines.
  const lines = block(
    'paragraph',
    ...['a', 'b', 'c'].flatMap((text, index) => [...(index ? [{ type: 'hardBreak' }] : []), { type: 'text', text }]),
  )
  const { editor } = openEditor(doc(lines))
  editor.commands.setTextSelection({ from, to })
  toggleHeadingSmart(editor, 2)
  expect(outline(editor)).toBe(result)
})

describe('the analysis', () => {
  // The blocks between the two headings make positions differ from text offsets: the first heading
  // takes 4 positions for two characters, the empty paragraph 2, and the rule 1 although it has no
  // text.
  const content = doc(
    { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: '标题' }] },
    p(),
    block(
      'bulletList',
      block('listItem', block('paragraph', { type: 'image', attrs: { src: 'a' } }, { type: 'text', text: 'x' })),
    ),
    { type: 'horizontalRule' },
    block('table', block('tableRow', block('tableCell', p('cell')))),
    {
      type: 'heading',
      attrs: { level: 1 },
      content: [{ type: 'text', text: 'a' }, { type: 'hardBreak' }, { type: 'text', text: 'b' }],
    },
  )

  it('returns the same heading positions as the editor', () => {
    const { editor } = openEditor(content)
    const analysis = analyzeTiptapDoc(content as Parameters<typeof analyzeTiptapDoc>[0])
    const places: [pos: number, level: number][] = []
    editor.state.doc.descendants((node, pos) => {
      if (node.type.name === 'heading') places.push([pos, node.attrs.level])
    })
    expect(analysis.headings.map(({ pos, level }) => [pos, level])).toEqual(places)
    // The empty paragraph yields an empty line and the hard break a line break, whereas the image
    // and the rule add nothing, not even a line.
    expect(analysis.plainText).toBe('标题\n\nx\ncell\na\nb')
  })

  it('includes the text of formulas and footnotes', () => {
    const note = { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'said once' } }
    const content = doc(block('paragraph', { type: 'mathInline', attrs: { latex: 'x^2' } }), note)
    const { editor } = openEditor(content)
    expect(analyzeTiptapDoc(content as Parameters<typeof analyzeTiptapDoc>[0]).plainText).toBe('x^2\nsaid once')
    // The JSON analysis and the editor get their text separately, so both are held to the same
    // result. Formula and footnote text is in attributes, where collecting text nodes alone would
    // miss it.
    expect(getCachedPlainText(editor.state.doc.content)).toBe('x^2\nsaid once')
  })
})

describe('plain text', () => {
  it.each([
    ['a\nb', 'paragraph("xa"), paragraph("by")'],
    ['a\r\n\r\nb', 'paragraph("xa"), paragraph, paragraph("by")'],
    ['a', 'paragraph("xay")'],
  ])('%j joins the text around the caret', (text, expected) => {
    const { editor } = openEditor(doc(p('xy')))
    select(editor, 'x')
    // The first and last inserted lines join the text on either side of the caret. A carriage
    // return with line feed counts as one break, so two of them leave one empty paragraph in
    // between.
    insertPlainText(editor.view, text)
    expect(outline(editor)).toBe(expected)
  })

  it('has a line for every block and break', () => {
    const { editor } = openEditor(
      doc(block('paragraph', { type: 'text', text: 'a' }, { type: 'hardBreak' }, { type: 'text', text: 'b' }), p('c')),
    )
    expect(getCachedPlainText(editor.state.doc.content)).toBe('a\nb\nc')
    expect([' https://a.b', 'ftp://a', 'data:,a', 'a.b'].map(isHttpUrl)).toEqual([true, false, false, false])
  })
})

describe('a late insertion', () => {
  const image = (src: string) => ({ type: 'image', attrs: { src } })

  it('is inserted at its anchor, in order, without moving a caret that is elsewhere by now', () => {
    const { editor, session } = openEditor(doc(p('ab'), p('c')))
    select(editor, 'a')
    const anchor = session.anchors.create()
    // The anchor was created behind "a", at position 2. Two characters inserted before it shift it
    // to 4, where the images are expected.
    editor.commands.insertContentAt(1, 'xx')
    select(editor, 'c')
    for (const src of ['1', '2']) {
      expect(session.anchors.insert(anchor, editor.schema.nodeFromJSON(image(src)))).toBe(true)
    }
    expect(outline(editor)).toBe('paragraph("xxa", image, image, "b"), paragraph("c")')
    expect(editor.state.selection.$from.parent.textContent).toBe('c')
    // The outline shows images without their source, so the order needs a check of its own: the
    // second insertion must come behind the first at the same anchor.
    const [first] = editor.state.doc.firstChild?.children.filter((node) => node.type.name === 'image') ?? []
    expect(first?.attrs.src).toBe('1')
  })

  it('stays before text typed at the anchor meanwhile, and in order with other insertions', () => {
    const { editor, session } = openEditor(doc(p('Photos:')))
    editor.commands.focus('end')
    const [first, second, third] = [session.anchors.create(), session.anchors.create(), session.anchors.create()]
    editor.commands.splitBlock()
    type(editor, 'Tuesday')
    // All three anchors share one position and are filled in the order 2, 3, 1. The result must
    // follow the order in which they were created.
    for (const [anchor, src] of [[second, '2'] as const, [third, '3'] as const, [first, '1'] as const]) {
      session.anchors.insert(anchor, editor.schema.nodeFromJSON(image(src)))
    }
    expect(outline(editor)).toBe('paragraph("Photos:", image, image, image), paragraph("Tuesday")')
    expect(editor.state.doc.firstChild?.children.map(({ attrs }) => attrs.src)).toEqual([undefined, '1', '2', '3'])
  })

  it('moves the caret if the user has waited, and is refused after release', () => {
    const { editor, session } = openEditor(doc(p('ab')))
    select(editor, 'a')
    const anchor = session.anchors.create()
    session.anchors.insert(anchor, new Slice(Fragment.from(editor.schema.text('xy')), 0, 0))
    // The caret was still at the anchor, position 2, so it ends up behind the two inserted
    // characters.
    expect(editor.state.selection.from).toBe(4)
    session.anchors.release(anchor)
    expect(session.anchors.insert(anchor, editor.schema.text('z'))).toBe(false)
  })

  it('inserts several blocks in order, and typed text after them', () => {
    const { editor, session } = openEditor(doc(p('ab')))
    editor.commands.focus('end')
    const anchor = session.anchors.create()
    for (const src of ['1', '2']) session.anchors.insert(anchor, editor.schema.node('video', { src }))
    type(editor, 'x')
    // Videos are listed by source and paragraphs by text, which shows the order of both in one
    // list.
    expect(editor.state.doc.children.map((node) => node.attrs.src ?? node.textContent)).toEqual(['ab', '1', '2', 'x'])
  })
})

describe('typed Markdown', () => {
  it.each([
    ['a ~~b~~', 'paragraph("a ", strike("b"))'],
    ['a ==b==', 'paragraph("a ", highlight("b"))'],
    ['a~~b~~', 'paragraph("a~~b~~")'],
    ['see [docs](https://a.b "T") on', 'paragraph("see ", link("docs"), " on")'],
    ['![docs](https://a.b)', 'paragraph(image)'],
    ['[x](javascript:alert) ', 'paragraph("[x](javascript:alert) ")'],
    ['[x] done', 'taskList(taskItem(paragraph("done")))'],
  ])('%s', (text, expected) => {
    const { editor } = openEditor(doc(p()))
    type(editor, text)
    expect(outline(editor)).toBe(expected)
  })

  it('converting existing text to a task can be undone', () => {
    const { editor } = openEditor(doc(p('[ ] a')))
    select(editor, 'a')
    type(editor, 'b')
    expect(outline(editor)).toBe('taskList(taskItem(paragraph("ab")))')
    // A single undo takes back both the typed letter and the conversion it triggered.
    editor.commands.undo()
    expect(outline(editor)).toBe('paragraph("[ ] a")')
  })

  it('a task box converts a whole bullet list to tasks, but not a numbered list', () => {
    for (const [list, expected] of [
      ['bulletList', [false, true, false]],
      ['orderedList', [undefined, undefined, undefined]],
    ] as const) {
      const { editor } = openEditor(doc(block(list, ...['a', 'b', 'c'].map((text) => block('listItem', p(text))))))
      select(editor, 'b')
      // Selecting "b" leaves the caret behind it, but the box has to be typed at the start of the
      // item.
      editor.commands.setTextSelection(editor.state.selection.$from.start())
      type(editor, '[x] ')
      // Only the item with the typed box is checked; its neighbours become unchecked tasks. Items
      // of the numbered list have no such attribute, hence undefined.
      expect(editor.state.doc.firstChild?.children.map((item) => item.attrs.checked)).toEqual(expected)
    }
  })
})

it('a selected range is copied as one line per block', () => {
  const { editor } = openEditor(doc(p('a'), p('b')))
  editor.commands.selectAll()
  const slice = editor.state.selection.content()
  // Calls the serializer through the view's props, as ProseMirror does when copying. Its own
  // default would separate the blocks by two line breaks.
  expect(editor.view.someProp('clipboardTextSerializer', (serialize) => serialize(slice, editor.view))).toBe('a\nb')
})
