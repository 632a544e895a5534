/*
 * Runs editor commands on editors opened from small documents and compares the result with an
 * outline string of the node tree. The tests cover image insertion, conversion to code blocks,
 * placing an assistant's answer, and note links. Many follow the same path: the command or picker
 * records a place in the document, typing or a remote document changes the text, and the late
 * result must still land correctly. Remote edits are simulated by dispatching
 * `applyRemoteDocument`, and uploads are replaced by spies. The chosen file and the toast list are
 * shared by the module, so the hooks below prepare and clean up around the tests.
 */
import type { JSONContent } from '@tiptap/core'
import { afterAll, afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { readNoteForAssistant } from '@/ai/text/passage'
import { api } from '@/api'
import type { Attachment } from '@/api/records'
import { UploadRequestError } from '@/api/upload'
import { subscribeToasts, type Toast } from '@/shell/feedback'
import { applyRemoteDocument } from '../applyRemoteDocument'
import type { AiAssistantState } from '../editorSession'
import { block, doc, openEditor, outline, p, press, select, type } from '../testEditor'
import { dismissNoteLinkPicker, updateNoteLinkPicker } from '../viewState/noteLinkTrigger'
import { insertAiResult, openAiAssistant } from './aiAssistant'
import { toggleCodeBlockMerged } from './insertBlocks'
import { insertImageFromFile } from './insertMedia'
import { insertNoteLinkFromPicker } from './noteLinks'

/**
 * Vitest moves `vi.mock` above the imports, so the object that its factory uses must be hoisted
 * too. The factory reads `pick.file` at call time, which lets `beforeEach` supply a new file
 * without mocking the module again.
 */
const pick = vi.hoisted(() => ({ file: null as File | null }))
vi.mock('@/platform/pickFile', () => ({ pickFile: async () => pick.file }))

/**
 * Holds the list from the latest notification and isn't reset between tests. A test should
 * therefore read `lastToast` right after the action that it checks.
 */
let toasts: Toast[] = []
beforeEach(() => {
  // Has to be installed before each test, because `afterEach` restores the spies.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  pick.file = new File(['picture'], 'a.png', { type: 'image/png' })
})
const stop = subscribeToasts((next) => {
  toasts = next
})

afterEach(() => vi.restoreAllMocks())
afterAll(stop)

const lastToast = () => toasts.at(-1)?.type

/**
 * Differs from the plain `Error('offline')` below by its status: after a 413 the image must not be
 * embedded in the note as a fallback.
 */
const refusedByProxy = new UploadRequestError('Too large for the proxy.', { code: 'HTTP_ERROR', status: 413 })

describe('an image from a file', () => {
  it('is inserted at its original position after the upload', async () => {
    const { editor, session } = openEditor(doc(p('a'), p('b')))
    select(editor, 'a')
    // The promise executor runs synchronously, so `finish` is already the real resolver when the
    // command starts. The empty function only gives the variable its type and an initial value.
    let finish = (_: Attachment) => {}
    vi.spyOn(api.attachments, 'upload').mockReturnValue(new Promise((resolve) => (finish = resolve)))
    // Not awaited here: the upload stays pending until `finish` is called, so awaiting now would
    // block the test.
    const inserted = insertImageFromFile(session)
    // Choosing the file is asynchronous. Waiting for the upload call ensures that the caret moves
    // to the other paragraph during the upload, not before it.
    await vi.waitFor(() => expect(api.attachments.upload).toHaveBeenCalled())
    select(editor, 'b')
    type(editor, '!')
    finish({ url: '/api/attachments/1' } as Attachment)
    await inserted
    expect(outline(editor)).toBe('paragraph("a", image), paragraph("b!")')
    expect(lastToast()).toBe('success')
  })

  it.each([
    ['replaces the selected text', 'a big word b', 'paragraph("a ", image, " b")'],
    [
      'is inserted after the selected text if that was changed since',
      'a big new word b',
      'paragraph("a big new word", image, " b")',
    ],
  ])('%s', async (_, theirs, expected) => {
    // Both versions of the paragraph carry the same `blockId`, so the remote document describes an
    // edit of this line rather than a different line.
    const { editor, session } = openEditor(doc(p('a big word b', { blockId: 'a' })))
    select(editor, 'big word', true)
    // The remote edit arrives inside the upload, after the selection was made and before the URL
    // is known. In the first case the text is the same as before, so the image replaces "big
    // word". In the second, "new" has appeared within the selected words, so they stay and the
    // image follows them.
    vi.spyOn(api.attachments, 'upload').mockImplementation(async () => {
      const next = editor.schema.nodeFromJSON(doc(p(theirs, { blockId: 'a' })))
      editor.view.dispatch(applyRemoteDocument(editor.state, next))
      return { url: '/api/attachments/1' } as Attachment
    })
    await insertImageFromFile(session)
    expect(outline(editor)).toBe(expected)
  })

  it.each([
    ['is embedded in the text if the upload fails', 'x', new Error('offline'), 'paragraph("x", image)'],
    ['is not embedded if the note would become too long to edit', 'x'.repeat(999_000), new Error('offline'), null],
    ['is not embedded if a proxy has refused its size', 'x', refusedByProxy, 'paragraph("x")'],
  ])('%s', async (_, text, error, expected) => {
    const { editor, session } = openEditor(doc(p(text)))
    editor.commands.focus('end')
    vi.spyOn(api.attachments, 'upload').mockRejectedValue(error)
    await insertImageFromFile(session)
    // With null, the outline would contain 999,000 characters, so the test counts children
    // instead: one child means that the text is alone in its paragraph, without an image.
    if (expected) expect(outline(editor)).toBe(expected)
    else expect(editor.state.doc.firstChild?.childCount).toBe(1)
    // The image is inserted anyway.
    expect(lastToast()).toBe(expected?.includes('image') ? 'info' : 'error')
  })
})

describe('the code block button', () => {
  // Three ways to trigger the same conversion. They share one set of expectations, so that a
  // shortcut can't lose content that the button keeps.
  const roads: Record<string, (opened: ReturnType<typeof openEditor>) => void> = {
    button: ({ session }) => toggleCodeBlockMerged(session),
    keys: ({ editor }) => void press(editor, 'c', { ctrlKey: true, altKey: true }),
    typing: ({ editor }) => {
      // Position 1 is the start of the first line's text. The backticks must be typed there to act
      // as a shortcut, whatever was selected before.
      editor.commands.setTextSelection(1)
      type(editor, '``` ')
    },
  }
  const formula = { type: 'mathInline', attrs: { latex: 'b' } }
  const picture = { type: 'image', attrs: { src: '/a.png' } }
  const footnote = { type: 'footnoteReference', attrs: { identifier: '1' } }
  const line = (...parts: JSONContent[]) => block('paragraph', { type: 'text', text: 'in ' }, ...parts)

  it.each(Object.entries(roads))('and its shortcuts remove nothing from a line: %s', (road, run) => {
    const result = (selected: boolean, ...parts: JSONContent[]) => {
      const opened = openEditor(doc(line(...parts)))
      // The paragraph's content starts at 1 and "in " takes three characters, so the first inline
      // node is at 1 + 3 = 4. A change to the prefix in `line` must change this number too.
      if (selected) opened.editor.commands.setNodeSelection(4)
      else opened.editor.commands.focus('end')
      run(opened)
      return outline(opened.editor)
    }
    // When the conversion is refused, typed backticks remain as ordinary text in the line, whereas
    // the button and the keys leave no trace.
    const typed = road === 'typing' ? '``` ' : ''
    for (const selected of [false, true]) {
      // Formulas and line breaks have a text form, so the line becomes code. An image or a
      // footnote reference has none here, and one of them is enough to keep the whole line as it
      // was, including a formula beside it.
      expect(result(selected, formula, { type: 'hardBreak' }, formula)).toBe('codeBlock("in $b$\\n$b$")')
      expect(result(selected, picture, formula)).toBe(`paragraph("${typed}in ", image, mathInline)`)
      expect(result(selected, footnote)).toBe(`paragraph("${typed}in ", footnoteReference)`)
    }
  })

  it('keeps the selected word, so that typing continues behind it', () => {
    const { editor, session } = openEditor(doc(p('one two three')))
    select(editor, 'two', true)
    toggleCodeBlockMerged(session)
    expect(outline(editor)).toBe('codeBlock("one two three")')
    // The text keeps its offsets in the code block: content starts at 1, "one " takes four
    // characters, so "two" spans 5 to 8.
    expect(editor.state.selection).toMatchObject({ from: 5, to: 8 })
  })

  it('makes one block of all selected lines, also with its keyboard shortcut', () => {
    const { editor } = openEditor(doc(p('one'), p('two')))
    editor.commands.selectAll()
    press(editor, 'c', { ctrlKey: true, altKey: true })
    expect(outline(editor)).toBe('codeBlock("one\\ntwo")')
  })

  it('converts a formula to source only if its line becomes code', () => {
    const list = block('taskList', block('taskItem', line(formula)))
    const { editor, session } = openEditor(doc(line(formula), list))
    editor.commands.selectAll()
    // The plain command leaves the task item as it is, so its formula must stay a node although it
    // was selected too. The merging variant, called below with the caret in the item, takes the
    // line out of the list and converts the formula.
    editor.commands.toggleCodeBlock()
    expect(outline(editor)).toBe('codeBlock("in $b$"), taskList(taskItem(paragraph("in ", mathInline)))')
    editor.commands.focus('end')
    toggleCodeBlockMerged(session)
    expect(outline(editor)).toBe('codeBlock("in $b$"), codeBlock("in $b$")')
  })

  it('includes formulas and dividers between blocks, and refuses blocks with a video', () => {
    const result = (...blocks: JSONContent[]) => {
      const { editor, session } = openEditor(doc(p('a'), ...blocks, p('b')))
      // Excludes the outer tokens of the first and last paragraph, so the selection runs from
      // before "a" to behind "b" and encloses the blocks between them.
      editor.commands.setTextSelection({ from: 1, to: editor.state.doc.content.size - 1 })
      toggleCodeBlockMerged(session)
      return outline(editor)
    }
    const formulaBlock = { type: 'mathBlock', attrs: { latex: 'x' } }
    expect(result(formulaBlock, { type: 'horizontalRule' })).toBe('codeBlock("a\\n$$x$$\\n---\\nb")')
    expect(result({ type: 'video', attrs: { src: '/v.mp4' } })).toBe('paragraph("a"), video, paragraph("b")')
  })

  it('merges several blocks of any kind into one', () => {
    const list = block('bulletList', block('listItem', p('b')), block('listItem', p('c')))
    for (const [last, code] of [
      [p('d'), 'a\\nb\\nc\\nd'],
      [list, 'a\\nb\\nc\\nb\\nc'],
    ] as const) {
      // Selecting the whole document and selecting its text are different selection types in
      // ProseMirror, and both must give the same block and caret.
      for (const isAll of [false, true]) {
        const { editor, session } = openEditor(doc(p('a'), list, last))
        if (isAll) editor.commands.selectAll()
        else editor.commands.setTextSelection({ from: 1, to: editor.state.doc.content.size - 1 })
        toggleCodeBlockMerged(session)
        expect(outline(editor)).toBe(`codeBlock("${code}")`)
        // The document now has a single block, so its text length is also the offset of the end of
        // the code, where typing should continue.
        expect(editor.state.selection.$from.parentOffset).toBe(editor.state.doc.textContent.length)
      }
    }
  })
})

describe('an answer of the assistant', () => {
  const bold = (text: string) => ({ type: 'text', text, marks: [{ type: 'bold' }] })
  const line = (id: string, ...parts: (string | JSONContent)[]) => ({
    ...block('paragraph', ...parts.map((part) => (typeof part === 'string' ? { type: 'text', text: part } : part))),
    attrs: { blockId: id },
  })
  const list = (item: JSONContent) => block('bulletList', block('listItem', item))
  const below = 'paragraph("Good sentence there.")'

  // The answer differs from the prompt in "Bad" and "here". Remote text between or before those
  // words can be combined with it, but "he and she re" splits a word that the answer changes, so
  // the original stays and the answer goes below.
  it.each([
    [
      'replaces the selected text and nothing else',
      line('a', 'Bad sentence here.'),
      'paragraph("Good sentence there.")',
    ],
    [
      'keeps text that others have added within it',
      line('a', 'Bad sentence ', bold('with more'), ' here.'),
      'paragraph("Good sentence ", bold("with more"), " there.")',
    ],
    [
      'keeps text that others have added before it',
      line('a', 'A Bad, long sentence here.'),
      'paragraph("A Good, long sentence there.")',
    ],
    [
      'is inserted below if others have changed the same text',
      line('a', 'Bad sentence he and she re.'),
      `paragraph("Bad sentence he and she re."), ${below}`,
    ],
    [
      'replaces the text if others have converted it to a list',
      list(line('a', 'Bad sentence here, too.')),
      'bulletList(listItem(paragraph("Good sentence there, too.")))',
    ],
    ['is inserted below if others have replaced the paragraph', line('b', 'x'), `paragraph("x"), ${below}`],
  ])('%s', (_, theirs, expected) => {
    const { editor, session } = openEditor(doc(line('a', 'Bad sentence here.'), line('end', 'end')))
    // `openAiAssistant` needs coordinates to place its window. Fixed values make the test
    // independent of layout.
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 0, left: 0, right: 0 })
    select(editor, 'Bad sentence here.', true)
    openAiAssistant(session)
    // `promptRange.document` is the document as it was when the assistant opened. `insertAiResult`
    // compares it with the current text at the anchor to notice the remote edit.
    const { document, from, to } = (session.aiAssistantState.get() as AiAssistantState).promptRange
    editor.view.dispatch(applyRemoteDocument(editor.state, editor.schema.nodeFromJSON(doc(theirs, line('end', 'end')))))
    const { toSlice } = readNoteForAssistant(document, from, to)
    insertAiResult(session, 'Good sentence there.', 'instead', toSlice)
    expect(outline(editor)).toBe(`${expected}, paragraph("end")`)
    // The answer must not stay selected, or the next key typed would replace it.
    expect(editor.state.selection.empty).toBe(true)
  })
})

// The answer needs a space on a side where words would otherwise touch: two spaces in the second
// case, none before the answer where the line already ends with one, and none between Chinese
// sentences.
it.each([
  ['It rained.', '', 'Then *it* stopped.', 'paragraph("It rained. Then ", italic("it"), " stopped.")'],
  ['It rained.', 'We went out.', 'Then it stopped.', 'paragraph("It rained. Then it stopped. We went out.")'],
  ['It rained. ', '', 'Then it stopped.', 'paragraph("It rained. Then it stopped.")'],
  ['下雨了。', '', '后来停了。', 'paragraph("下雨了。后来停了。")'],
])('adds spaces around text that the assistant inserts between "%s" and "%s"', (before, after, answer, expected) => {
  const { editor, session } = openEditor(doc(p(before + after)))
  vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 0, left: 0, right: 0 })
  // For "It rained." this is 1 + 10 = 11, the place between the two parts of the line.
  editor.commands.setTextSelection(1 + before.length)
  openAiAssistant(session)
  const { document, from, to } = (session.aiAssistantState.get() as AiAssistantState).promptRange
  insertAiResult(session, answer, 'behind', readNoteForAssistant(document, from, to).toSlice)
  expect(outline(editor)).toBe(expected)
})

describe('a block that the assistant continues', () => {
  const list = (...items: string[]) => block('bulletList', ...items.map((item) => block('listItem', p(item))))
  const shown = (...items: string[]) =>
    `bulletList(${items.map((item) => `listItem(paragraph("${item}"))`).join(', ')})`

  // The bar marks the caret. At the start of a line with text, `findBlockInsertion` puts the
  // blocks above it; for "|end" it climbs to the list and adds the answer's items at index 1,
  // before that item. In the other cases it returns null and `formatForLine` fits the answer to
  // the line.
  it.each([
    ['is inserted below the line', p('Then|'), '- a\n- b', `paragraph("Then"), ${shown('a', 'b')}`],
    [
      'splits the text at the caret',
      p('Then| we'),
      '- a\n- b',
      `paragraph("Then"), ${shown('a', 'b')}, paragraph(" we")`,
    ],
    [
      'can be a heading with paragraphs',
      p('Then|'),
      '## Sun\n\nIt *shone*.',
      'paragraph("Then"), heading("Sun"), paragraph("It ", italic("shone"), ".")',
    ],
    ['continues the list', list('Then|', 'end'), '- a\n- b', shown('Then', 'a', 'b', 'end')],
    ['splits a list item at the caret', list('Then| we', 'end'), '- a\n- b', shown('Then', 'a', 'b', ' we', 'end')],
    ['fills an empty list item', list('Then', '|'), '- a\n- b', shown('Then', 'a', 'b')],
    [
      'is inserted above the text if the caret is at its start',
      p('|Then'),
      'It *shone*.',
      'paragraph("It ", italic("shone"), "."), paragraph("Then")',
    ],
    [
      'is inserted above a heading',
      block('heading', { type: 'text', text: '|Sun' }),
      'a',
      'paragraph("a"), heading("Sun")',
    ],
    ['is inserted above a list item', list('Then', '|end'), '- a\n- b', shown('Then', 'a', 'b', 'end')],
  ])('%s', (_, before, answer, expected) => {
    const { editor, session } = openEditor(doc(before))
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 0, left: 0, right: 0 })
    select(editor, '|', true)
    // Removes the marker and leaves an empty selection in its place. This must precede opening the
    // assistant, which records both the document and the selection.
    editor.commands.deleteSelection()
    openAiAssistant(session)
    const { document, from, to } = (session.aiAssistantState.get() as AiAssistantState).promptRange
    insertAiResult(session, answer, 'behind', readNoteForAssistant(document, from, to).toSlice)
    expect(outline(editor)).toBe(expected)
  })
})

describe('note links', () => {
  const note = { id: '0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d', title: 'Plan' }

  it('replace the text typed after the brackets', () => {
    const { editor, session } = openEditor(doc(p('see ')))
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 10, left: 5, right: 5 })
    editor.commands.focus('end')
    type(editor, '[[pl')
    updateNoteLinkPicker(editor, session)
    // "see " fills positions 1 to 5, so the brackets start at 5. `triggerFrom` points before them,
    // because the link replaces them together with the query.
    expect(session.noteLinkPicker.get()).toMatchObject({ open: true, query: 'pl', triggerFrom: 5 })
    insertNoteLinkFromPicker(session, note, { blockId: 'blk_abcdef', blockType: 'heading', plainText: '' })
    // Typed right after the insertion to check that the link mark doesn't extend to the text that
    // follows.
    type(editor, ',')
    expect(outline(editor)).toBe('paragraph("see ", link("Plan > heading"), ",")')
    const { attrs } = editor.state.doc.nodeAt(6)?.marks[0] ?? {}
    expect(attrs).toMatchObject({
      href: `note:${note.id}#blk:blk_abcdef`,
      rel: expect.stringMatching(/sorna-title-auto$/),
    })
  })

  it('keep text typed in the meantime, and text in brackets', () => {
    const { editor, session } = openEditor(doc(p('see ')))
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 10, left: 5, right: 5 })
    // Types, lets the picker look at the text before the caret, and returns whether it is open.
    const write = (text: string) => {
      type(editor, text)
      updateNoteLinkPicker(editor, session)
      return session.noteLinkPicker.get().open
    }
    editor.commands.focus('end')
    expect(write('[[a]] b')).toBe(false)
    expect(write(' [[c')).toBe(true)
    dismissNoteLinkPicker(session)
    // "d" continues the dismissed query, so the picker stays closed. A new pair of brackets opens
    // it again.
    expect(write('d')).toBe(false)
    expect(write(' [[pl')).toBe(true)
    write(' and on')
    // The query says how much text belongs to the link: "[[pl" is replaced, while " and on", typed
    // since, stays behind it.
    insertNoteLinkFromPicker(session, note, null, { query: 'pl' })
    expect(outline(editor)).toBe('paragraph("see [[a]] b [[cd ", link("Plan"), " and on")')
    expect(editor.state.selection.$from.parentOffset).toBe(editor.state.doc.firstChild?.content.size)
  })

  it('are inserted late into a line without the caret, and are not offered again after an undo', () => {
    const { editor, session } = openEditor(doc(p('see ')))
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 10, left: 5, right: 5 })
    // Lets the picker react to every document change, including the undo below, without explicit
    // calls.
    editor.on('update', () => updateNoteLinkPicker(editor, session))
    editor.commands.focus('end')
    type(editor, '[[pl')
    // Read before the dismissal and passed on later, because by then the caret is in another line
    // and can't lead back to the brackets.
    const { triggerFrom: from } = session.noteLinkPicker.get()
    dismissNoteLinkPicker(session)
    type(editor, ' now')
    editor.commands.splitBlock()
    type(editor, 'Then')
    insertNoteLinkFromPicker(session, note, null, { query: 'pl', from, isLate: true })
    // The full stop lands behind "Then", which shows that the late insertion left the caret in its
    // own line.
    type(editor, '.')
    expect(outline(editor)).toBe('paragraph("see ", link("Plan"), " now"), paragraph("Then.")')

    // Otherwise the next Enter would create a note titled with the whole line.
    type(editor, ' [[pl')
    insertNoteLinkFromPicker(session, note)
    // Undo brings "[[pl" back into the text. The picker must treat it as already handled, even
    // when typing continues behind it.
    editor.commands.undo()
    type(editor, ' b')
    expect(editor.getText()).toMatch(/\[\[pl b$/)
    expect(session.noteLinkPicker.get().open).toBe(false)
  })

  it('keep their position, and stay dismissed, while others edit above', () => {
    const { editor, session } = openEditor(doc(p('above', { blockId: 'a' }), p('see ', { blockId: 'b' })))
    vi.spyOn(editor.view, 'coordsAtPos').mockReturnValue({ top: 0, bottom: 10, left: 5, right: 5 })
    const write = (text: string) => {
      type(editor, text)
      updateNoteLinkPicker(editor, session)
      // Replaces the first match, in the upper paragraph, so each call adds " and more" there and
      // moves the lower line by nine positions. The stored trigger and the dismissal must move
      // with it.
      const next = JSON.parse(JSON.stringify(editor.getJSON()).replace('above', 'above and more'))
      editor.view.dispatch(applyRemoteDocument(editor.state, editor.schema.nodeFromJSON(next)))
    }
    editor.commands.focus('end')
    write('[[x')
    dismissNoteLinkPicker(session)
    write('y')
    expect(session.noteLinkPicker.get().open).toBe(false)
    write(' [[pl')
    insertNoteLinkFromPicker(session, note)
    expect(editor.state.doc.lastChild?.textContent).toBe('see [[xy Plan')
  })

  it('are not offered in code', () => {
    // The brackets are unclosed, which opens the picker in a paragraph, so the code block is what
    // keeps it closed.
    const { editor, session } = openEditor(doc(block('codeBlock', { type: 'text', text: 'a[[b' })))
    editor.commands.focus('end')
    updateNoteLinkPicker(editor, session)
    expect(session.noteLinkPicker.get().open).toBe(false)
  })
})
