/*
 * Checks pasting and dropping by feeding fake clipboard data to a real editor and comparing an
 * outline of the resulting document. Two helpers drive most cases: one calls the paste handler
 * directly with the given clipboard flavours, the other dispatches a drop event on the editor's
 * DOM. Both return before uploads, title lookups or dialogs have finished, so tests of those wait
 * for the result. Server calls are replaced by spies, which are restored before each test, whereas
 * the answer of the mocked dialog is shared state that a test sets itself. The helpers for text
 * kinds, colours and HTML normalisation are also tested alone, with tables of inputs.
 */
import { Slice } from '@tiptap/pm/model'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Attachment } from '@/api/records'
import { noteLinkRel } from '@/content/noteLink'
import { subscribeToasts, type Toast } from '@/shell/feedback'
import { doc, openEditor, outline, p, select, type } from '../testEditor'
import { analyzePasteColorRisk, fontColorToSpan, parseCssColor, stripTextColors } from './colors'
import { handlePaste } from './handlePaste'
import { normalizePastedHtmlForBlocks } from './normalizeHtml'
import { fillEmptyImageSources } from './pastedImages'
import { looksLikeCode, looksLikeMarkdown } from './textKinds'

/**
 * Vitest moves mock factories above the imports, so a plain constant wouldn't be initialised when
 * the factory needs it. The value sits in an object because tests change it later and the mock
 * must see the change.
 */
const ask = vi.hoisted(() => ({ answer: null as string | null }))
// Only the dialog is replaced. The rest of the module stays real, so the upload test can subscribe
// to actual toasts.
vi.mock('@/shell/feedback', async (original) => ({
  ...(await original<object>()),
  // The answer is read when the dialog opens, not when the mock is created.
  showChoiceDialog: async () => ask.answer,
}))

// Restoring must come first: after the two console spies it would remove them again. It doesn't
// touch the dialog's answer, which keeps its last value until a test assigns another.
beforeEach(() => {
  vi.restoreAllMocks()
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

/**
 * Opens a new editor and pastes into it. With an empty position the editor's initial selection is
 * used. Otherwise the caret goes behind the found text, or, if whole is true, the text itself is
 * selected and the paste replaces it. The handler gets an empty slice, so the result comes from
 * the clipboard flavours and not from content that ProseMirror has parsed.
 */
function pasteInto(
  start: ReturnType<typeof doc>,
  flavours: { text?: string; html?: string; rtf?: string; files?: File[] },
  at = '',
  whole = false,
) {
  const { editor, session } = openEditor(start)
  if (at) select(editor, at, whole)
  const texts: Record<string, string | undefined> = {
    'text/plain': flavours.text,
    'text/html': flavours.html,
    'text/rtf': flavours.rtf,
  }
  // A missing flavour yields an empty string, as in the browser's own getData, so the handler
  // can't tell it from an empty one.
  const clipboardData = { files: flavours.files ?? [], getData: (type: string) => texts[type] ?? '' }
  const event = { clipboardData, preventDefault() {} } as unknown as ClipboardEvent
  handlePaste(session, editor.view, event, Slice.empty)
  return { editor, session }
}

/**
 * The position is mocked because the event has no pointer coordinates. Dispatching on the editor's
 * DOM element runs the registered drop handling instead of calling a function directly. The event
 * must be cancelable, or preventDefault would have no effect. Flavours other than HTML return the
 * word "text", so a result with the HTML's content proves that the HTML was used.
 */
function dropInto({ view }: ReturnType<typeof openEditor>['editor'], pos: number, html: string) {
  vi.spyOn(view, 'posAtCoords').mockReturnValue({ pos, inside: pos - 1, affinity: 0 })
  const getData = (type: string) => (type === 'text/html' ? html : 'text')
  const dataTransfer = { types: ['text/html'], files: [], getData }
  view.dom.dispatchEvent(Object.assign(new Event('drop', { cancelable: true }), { dataTransfer }))
}

const png = new File(['picture'], 'a.png', { type: 'image/png' })
/**
 * The text stroke width is the mark by which removeBrowserStyles recognises styles added by the
 * browser. It removes the whole style attribute, including the colour and font size here, so the
 * word arrives unformatted.
 */
const pageStyle = 'color: rgb(0, 0, 0); font-size: 16px; -webkit-text-stroke-width: 0px'

it('uploads copied files again if the user has no access to the originals', async () => {
  // Builds ids in the form of a UUID: the digit 1 gives 11111111-1111-4111-8111-111111111111.
  const [picture, paper] = ['1', '2'].map((digit) => `${digit.repeat(8)}-1111-4111-8111-${digit.repeat(12)}`)
  // Each request for an original fails. The picture can still be uploaded, since its bytes are in
  // the data address of the HTML, but the linked paper has only its address and is reported as the
  // one file that failed.
  vi.spyOn(window, 'fetch').mockResolvedValue(new Response(null, { status: 404 }))
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const upload = vi.spyOn(api.attachments, 'upload').mockResolvedValue({ url: '/api/attachments/new' } as Attachment)
  // The brackets are escaped because this tag is stored inside an attribute. The HTML parser
  // decodes them, and the attribute's value is then a tag again.
  const stored = `&lt;img src='/api/attachments/${picture}' data-image-rotation='90'&gt;`
  const at = `${location.origin}/api`
  const html =
    `<p data-pm-slice="0 0 []">b <img src="data:image/png;base64,AAAA" data-stored-picture="${stored}" ` +
    `data-stored-at="${at}"> <a href="/api/attachments/${paper}">paper</a></p>`
  const { editor, session } = openEditor(doc(p('a')))
  const clipboardData = { files: [], getData: (type: string) => (type === 'text/html' ? html : '') }
  // Unlike the helper above, this goes through ProseMirror's own paste processing, which parses
  // the HTML to a slice and then offers it to the paste handlers.
  editor.view.pasteHTML(html, { clipboardData, preventDefault() {} } as unknown as ClipboardEvent)
  await vi.waitFor(() => expect(session.notices.current.get()?.message).toMatch(/One file/))
  expect(upload.mock.calls).toMatchObject([['n1', { name: 'image.png', type: 'image/png' }]])
  const images: unknown[] = []
  editor.state.doc.descendants(({ type, attrs }) => void (type.name === 'image' && images.push(attrs)))
  // The stored tag has a rotation of 90, but the new upload is expected with 0. Matching an array
  // also checks its length, so a second image would fail here.
  expect(images).toMatchObject([{ src: '/api/attachments/new', rotation: 0 }])
})

describe('the clipboard is pasted as', () => {
  it.each([
    ['a word of a sentence', { text: 'big', html: `<span style="${pageStyle}">big</span>` }, 'paragraph("a bigcat")'],
    [
      'an article, though its text looks like Markdown',
      { text: '# A\n* b\n* c', html: '<h2>A</h2><ul><li>b</li><li><b>c</b></li></ul>' },
      'paragraph("a A"), bulletList(listItem(paragraph("b")), listItem(paragraph(bold("c"), "cat")))',
    ],
    ['prose of several lines', { text: 'One line.\nAnother.' }, 'paragraph("a One line."), paragraph("Another.cat")'],
    [
      'Markdown marks and addresses in prose',
      { text: 'is ~~not~~ ==so==\n(see https://a.b/c_(d)).' },
      'paragraph("a is ", strike("not"), " ", highlight("so")), paragraph("(see ", link("https://a.b/c_(d)"), ").cat")',
    ],
    ['code', { text: 'if x:\n  run(x)' }, 'paragraph("a "), codeBlock("if x:\\n  run(x)"), paragraph("cat")'],
    [
      'note links, line by line',
      { text: 'see [[note:0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d|A\\]B]]\nnow' },
      'paragraph("a see ", link("A]B")), paragraph("nowcat")',
    ],
    [
      'one cell of a spreadsheet',
      {
        text: 'big\r\n',
        html: '<html xmlns:x="urn:schemas-microsoft-com:office:excel"><body><!--StartFragment--><table><col width=64><tr><td height=20>big</td></tr></table><!--EndFragment-->',
      },
      'paragraph("a bigcat")',
    ],
    [
      'a single column of a spreadsheet',
      {
        text: 'a\nb',
        html: '<meta name="generator" content="LibreOffice 24.2 (Linux)"/><table><tr><td>a<br></td></tr><tr><td>b<br></td></tr></table>',
      },
      'paragraph("a "), table(tableRow(tableCell(paragraph("a"))), tableRow(tableCell(paragraph("b")))), paragraph("cat")',
    ],
    [
      'a mail with blank lines',
      {
        text: 'Hi\n\nBye\n\nMe',
        html: '<div dir="ltr"><div>Hi<br></div><div><span><br></span></div><div>Bye</div><div><br></div>Me</div>',
      },
      'paragraph("a Hi"), paragraph, paragraph("Bye"), paragraph, paragraph("Mecat")',
    ],
    [
      'a document with a blank line between its paragraphs',
      { text: 'Hi\n\nBye', html: '<b style="font-weight:normal"><p>Hi</p><br><p>Bye</p></b>' },
      'paragraph("a Hi"), paragraph, paragraph("Byecat")',
    ],
    [
      'superscripts and subscripts from web pages and word processors',
      {
        text: '108 H2O 105',
        html: '<p>10<sup>8</sup> H<sub><span lang="EN">2</span></sub>O 10<span style="font-size:0.6em;vertical-align:super">5</span></p>',
      },
      'paragraph("a 10⁸ H₂O 10⁵cat")',
    ],
    [
      'formulas, though their text looks like code',
      { text: '{\n2\n;\nx\n}\n\n', html: '<math><mo>{</mo><mn>2</mn><mo>;</mo><mi>x</mi><mo>}</mo></math>' },
      'paragraph("a ", mathInline, "cat")',
    ],
    [
      'superscripts in a text that looks like Markdown',
      { text: '* 102\n* 103\n* 104', html: '<p>* 10<sup>2</sup><br>* 10<sup>3</sup><br>* 10<sup>4</sup></p>' },
      'paragraph("a * 10²"), paragraph("* 10³"), paragraph("* 10⁴cat")',
    ],
    [
      'a part of our own preview, with its formulas, code and footnotes',
      {
        text: '3\n500\nPython\nprint()\nb1\n\nFootnote\nWhat ↩',
        html:
          '<p><span class="math-view-inline" data-latex="\\frac{500}{3}"><span class="katex">3500</span></span></p>' +
          '<div class="code-view" style="color: #fff"><header><span>Python</span><button>Copy</button></header>' +
          '<pre style="color: #fff"><code class="language-python">print()</code></pre></div>' +
          '<p>b<sup><a data-footnote-ref="true" href="http://localhost:3000/#fn-x">1</a></sup></p>' +
          '<section data-footnotes="true"><h2>Footnote</h2><ol><li id="fn-x"><p>What <b>is</b> ' +
          '<a data-footnote-backref href="#fnref-x">↩</a></p></li></ol></section>',
      },
      'paragraph("a ", mathInline), codeBlock("print()"), paragraph("b", footnoteReference), footnoteDefinition, paragraph("cat")',
    ],
    [
      'a sentence of a shared page without its footnote',
      {
        text: '3\n500\nb[1]',
        html:
          '<p><span class="shared-math-inline" data-math-source="XGZyYWN7NTAwfXszfQ==" data-math-display="0">3500</span> ' +
          'b<sup data-footnote-ref=""><a href="http://a.test/share/x#fn-1" data-footnote-jump="1">[1]</a></sup></p>',
      },
      'paragraph("a ", mathInline, " b¹cat")',
    ],
    [
      'an answer of the chat with formulas and prices',
      { text: '$\\frac{1}{2}$ of $5 or $6', html: '<p>$\\frac{1}{2}$ of <b>$5</b> or $6</p>' },
      'paragraph("a ", mathInline, " of ", bold("$5"), " or $6cat")',
    ],
    [
      'HTML with scripts',
      {
        text: 'x',
        html: '<p>x<img src="javascript:alert(1)" onerror="alert(1)"><a href="javascript:alert(1)">y</a></p>',
      },
      'paragraph("a xycat")',
    ],
  ])('%s', (_, flavours, expected) => {
    // The caret is between "a " and "cat" in all cases, so the outlines also show how both ends
    // join. Two lines of prose give "a One line." and "Another.cat": the first line continues the
    // paragraph before the caret, and the last one takes the text after it. A block such as code
    // instead splits the paragraph, and "cat" gets one of its own.
    expect(outline(pasteInto(doc(p('a cat')), flavours, 'a ').editor)).toBe(expected)
  })

  // Ordinary selected text keeps its words and becomes a link, and an address without a protocol
  // gets https. If the selected text is itself an address, keeping it would show the old address
  // on a link to the new one, so the text is replaced too.
  it('an address pasted over text links it, and replaces another address', () => {
    const { editor } = pasteInto(doc(p('a cat')), { text: 'www.b.c' }, 'cat', true)
    expect(outline(editor)).toBe('paragraph("a ", link("cat"))')
    expect(editor.getAttributes('link').href).toBe('https://www.b.c')
    const address = doc(p('https://old.one'))
    expect(outline(pasteInto(address, { text: 'https://new.one' }, 'https://old.one', true).editor)).toBe(
      'paragraph(link("https://new.one"))',
    )
  })

  // Spreadsheets may put a picture of the range next to its HTML. The table must win over the
  // file, and its empty cell must keep an empty paragraph.
  it('a table, for a range of a spreadsheet that also contains an image', () => {
    const html = '<table><tr><td>Fruit</td><td>3</td></tr><tr><td></td><td>x</td></tr></table>'
    const { editor } = pasteInto(doc(p()), { text: 'Fruit\t3\n\tx', html, files: [png] })
    expect(outline(editor)).toBe(
      'table(tableRow(tableCell(paragraph("Fruit")), tableCell(paragraph("3"))), tableRow(tableCell(paragraph), tableCell(paragraph("x"))))',
    )
  })

  // In a code block the HTML is ignored and Markdown signs stay as they are. Only the line ending
  // changes, from a carriage return with a line feed to a line feed alone.
  it('plain text, in a code block', () => {
    const code = { type: 'codeBlock', content: [{ type: 'text', text: 'a' }] }
    const { editor } = pasteInto(doc(code), { text: '# b\r\n<i>', html: '<i>b</i>' }, 'a')
    expect(outline(editor)).toBe('codeBlock("a# b\\n<i>")')
  })

  it.each([
    [null, 'paragraph("a")'],
    ['keep', 'paragraph("a", textStyle("b"))'],
    ['strip', 'paragraph("ab")'],
  ])('text with a fixed colour, if the user chooses %s', async (answer, expected) => {
    // Must be set before pasting, because the paste may open the dialog at once. Null stands for a
    // closed dialog and cancels the paste, "keep" leaves the colour as a text style, and "strip"
    // pastes the bare text.
    ask.answer = answer
    const { editor } = pasteInto(doc(p('a')), { text: 'b', html: '<span style="color: #000000">b</span>' }, 'a')
    // With null the expected outline equals the initial document, so the first check would already
    // succeed. Waiting here first lets callbacks that are already queued run.
    await Promise.resolve()
    await vi.waitFor(() => expect(outline(editor)).toBe(expected))
  })
})

it('links to notes get the titles of their targets, and one undo removes them', async () => {
  const [garden, gone] = ['0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d', '1b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d']
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (link) => {
    if (link.includes(gone)) throw new Error('gone')
    return { note: { id: garden, title: 'Garden' }, block: null }
  })
  const { editor } = pasteInto(doc(p('a cat')), { text: `[[note:${gone}]] and [[note:${garden}]]` }, 'a ')
  await vi.waitFor(() => expect(outline(editor)).toContain('" and ", link("Garden")'))
  // Typing after the titles have arrived checks that the caret is still behind the second link,
  // although its label has changed, and that the new text doesn't become part of the link.
  type(editor, '!')
  expect(outline(editor)).toMatch(/^paragraph\("a ", link\("[^"]+"\), " and ", link\("Garden"\), "!cat"\)$/)
  // A single undo takes back the typed character, the titles and the paste together. The titles
  // must therefore not be a separate step in the history.
  editor.commands.undo()
  expect(outline(editor)).toBe('paragraph("a cat")')
})

// The pasted link has no title, so "Garden" can only come from the selected link with the same
// address. The outline doesn't show attributes, hence the second check for the rel value.
it('a link to a note keeps its title when the same link is pasted over it', () => {
  const href = 'note:0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d'
  const link = { type: 'link', attrs: { href, rel: noteLinkRel('auto') } }
  const line = { type: 'paragraph', content: [{ type: 'text', text: 'Garden', marks: [link] }] }
  const { editor } = pasteInto(doc(line), { text: `see [[${href}]]` }, 'Garden', true)
  expect(outline(editor)).toBe('paragraph("see ", link("Garden"))')
  expect(editor.getHTML()).toContain(noteLinkRel('auto'))
})

it('converts Markdown on request, with edits made in it and without text typed after it', () => {
  const { editor, session } = pasteInto(doc(p()), { text: '# A\n- **b**\n- c\n' })
  // Changes the document twice before the conversion: "mine" is typed after the pasted text and
  // must stay outside of it, while the "!" is added within the last item and must be converted
  // with it.
  type(editor, 'mine')
  select(editor, '- c')
  type(editor, '!')
  const notice = session.notices.current.get()
  // The notice is kept in a variable before it is cleared, and its action must still work
  // afterwards. If no confirm notice was shown, nothing is converted and the outline below fails.
  session.notices.clear()
  if (notice?.type === 'confirm') notice.onAction()
  expect(outline(editor)).toBe(
    'heading("A"), bulletList(listItem(paragraph(bold("b"))), listItem(paragraph("c!"))), paragraph("mine")',
  )
})

it('converts Markdown with links to notes, and keeps the links', () => {
  vi.spyOn(api, 'resolveNoteLink').mockRejectedValue(new Error('away'))
  const [id, other] = ['0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d', '1b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d']
  const text = `# A\n- b\n  - see [[note:${id}|C\\]D]], [[note:${other}#blk:blk_1]]`
  const { editor, session } = pasteInto(doc(p()), { text })
  // The lookup fails and this link has no title of its own, so its label is read from the document
  // instead of being fixed here. The conversion must leave that label unchanged.
  const label = editor.state.doc.lastChild?.lastChild?.text
  const notice = session.notices.current.get()
  session.notices.clear()
  if (notice?.type === 'confirm') notice.onAction()
  expect(outline(editor)).toBe(
    `heading("A"), bulletList(listItem(paragraph("b"), bulletList(listItem(paragraph("see ", link("C]D"), ", ", link("${label}"))))))`,
  )
  // The address must keep the part after the hash, which names a block in the note. The outline
  // shows only labels.
  expect(JSON.stringify(editor.getJSON())).toContain(`"note:${other}#blk:blk_1"`)
})

describe('footnotes of pasted text are renumbered', () => {
  const footnote = (identifier: string) => ({ type: 'footnoteReference', attrs: { identifier } })
  // The note already has a footnote 1, with its definition at the end, so pasting another footnote
  // 1 at "here" collides with it.
  const own = doc({ type: 'paragraph', content: [{ type: 'text', text: 'mine' }, footnote('1')] }, p('here'), {
    type: 'footnoteDefinition',
    attrs: { identifier: '1', content: 'my source' },
  })
  // Lists footnotes in document order. References have no content and give a bare number such as
  // "2", definitions give the number and their text, such as "2 another".
  const footnotesOf = ({ editor }: ReturnType<typeof pasteInto>) => {
    const found: string[] = []
    editor.state.doc.descendants(({ type, attrs }) => {
      if (type.name.startsWith('footnote')) found.push(`${attrs.identifier} ${attrs.content ?? ''}`.trim())
    })
    return found
  }
  // The order follows the positions: the note's own reference, then the pasted reference and
  // definition at "here", then the own definition at the end.
  const expected = ['1', '2', '2 another', '1 my source']

  it('when copied from another note', () => {
    const html =
      '<p>theirs<sup data-footnote-ref="1" data-footnote-identifier="1">[^1]</sup></p><div data-footnote-def="1" data-footnote-identifier="1" data-footnote-content="another, as [^1] says"></div>'
    expect(footnotesOf(pasteInto(own, { text: 'theirs', html: `${html}<ul><li>x</li></ul>` }, 'here'))).toEqual([
      '1',
      '2',
      '2 another, as [^2] says',
      '1 my source',
    ])
  })

  it('when only the reference was copied, but not in their own note', () => {
    const theirs = doc({ type: 'paragraph', content: [{ type: 'text', text: 'theirs' }, footnote('1')] }, p('end'), {
      type: 'footnoteDefinition',
      attrs: { identifier: '1', content: 'another' },
    })
    const source = openEditor(theirs)
    const { view } = source.editor
    // The six letters of "theirs" take positions 1 to 7 and the reference 7 to 8, so the slice
    // ends before the definition. The last argument keeps the surrounding paragraph in the slice.
    const html = view.serializeForClipboard(view.state.doc.slice(1, 8, true)).dom.innerHTML
    const clipboardData = { files: [], getData: (type: string) => (type === 'text/html' ? html : 'theirs') }
    const event = { clipboardData, preventDefault() {} } as unknown as ClipboardEvent
    const target = openEditor(own)
    // Pasting twice into the target checks that the second reference reuses number 2 and that the
    // definition is added only once. In the source note the number 1 already means the same
    // footnote and must stay.
    for (const { editor } of [target, target, source]) {
      select(editor, editor === source.editor ? 'end' : 'here')
      editor.view.pasteHTML(html, event)
    }
    expect(footnotesOf(target)).toEqual(['1', '2', '2', '1 my source', '2 another'])
    expect(footnotesOf(source)).toEqual(['1', '1', '1 another'])
  })

  it('when dragged from another note', () => {
    const theirs = { type: 'paragraph', content: [{ type: 'text', text: 'theirs' }, footnote('1')] }
    const definition = { type: 'footnoteDefinition', attrs: { identifier: '1', content: 'another' } }
    const { view } = openEditor(doc(theirs, definition)).editor
    const html = view.serializeForClipboard(view.state.doc.slice(0)).dom.innerHTML
    const { editor, session } = openEditor(own)
    // Position 8 is the start of "here": the first paragraph takes 0 to 7, with four letters and
    // the reference inside, and the second one opens at 7.
    dropInto(editor, 8, html)
    expect(footnotesOf({ editor, session })).toEqual(expected)
  })

  it.each(['', ' and [[note:0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d]]'])('converted from Markdown%s', (link) => {
    const pasted = pasteInto(own, { text: `theirs[^1]${link}\n\n[^1]: another` }, 'here')
    const notice = pasted.session.notices.current.get()
    if (notice?.type === 'confirm') notice.onAction()
    expect(footnotesOf(pasted)).toEqual(expected)
  })
})

it('numbered lists from Word continue after a paragraph in between', () => {
  // Word writes list items as paragraphs. The inner span contains the visible number, which must
  // become the list's numbering and not part of the text.
  const step = (label: string, text: string) =>
    `<p class=MsoListParagraph style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>${label}</span>${text}</p>`
  const html = `${step('1.', 'a')}${step('2.', 'b')}<p class=MsoNormal>remark</p>${step('3.', 'c')}`
  const { editor } = pasteInto(doc(p()), { text: 'a', html })
  const startsOf = ({ state }: typeof editor) => state.doc.children.map(({ attrs }) => attrs.start)
  expect(startsOf(editor)).toEqual([1, undefined, 3])
  const joined = pasteInto(doc(p('here')), { text: 'a', html }, 'here').editor
  expect(outline(joined)).toMatch(/^paragraph\("herea"\), orderedList\(listItem\(paragraph\("b"\)\)\)/)
  // The first item merges into "here", so the remaining list has to start at 2 for "b" to keep its
  // number. Paragraphs have no start and give undefined.
  expect(startsOf(joined)).toEqual([undefined, 2, undefined, 3])
})

it('inserts files in order, and reports a refused one', async () => {
  vi.spyOn(api.attachments, 'upload').mockImplementation(async (_, { name }) => {
    if (name === 'b.pdf') throw new Error('max 1024 MB')
    // A size of 1536 bytes is shown as 1.5 KB, as 1536 / 1024 = 1.5.
    const id = name === 'a.png' ? '1' : '2'
    return { id, url: `/api/attachments/${id}`, filename: name, size: 1536, category: 'file' } as Attachment
  })
  let toasts: Toast[] = []
  const stop = subscribeToasts((next) => {
    toasts = next
  })
  const files = [png, new File(['b'], 'b.pdf'), new File(['c'], 'c<i>.pdf')]
  const { editor, session } = pasteInto(doc(p('first'), p('second')), { files }, 'first')
  // Moves the caret away while the uploads are pending. The files must still land after "first",
  // in their original order and without the refused one.
  select(editor, 'second')
  type(editor, '!')
  await vi.waitFor(() => expect(session.notices.current.get()?.type).toBe('error'))
  stop()
  expect(outline(editor)).toBe(
    'paragraph("first", image, link("📎 c<i>.pdf (1.5 KB)"), "\u00a0"), paragraph("second!")',
  )
  expect(session.notices.current.get()?.message).toMatch(/b\.pdf$/)
  expect(toasts.map(({ type }) => type)).toEqual(['error'])
})

it.each([
  ['plain prose, nothing else\nand (really) no more', false, false],
  ['const a = 1;\nrun(a)', true, false],
  ['第一行文字\n第二行文字()', false, false],
  ['We need:\n    • milk\n    - eggs (ten)\nThanks', false, false],
  ['for name in list\n  print name\nend', true, false],
  ['services:\n  web:\n    image: nginx\n    ports:\n      - "80:80"', true, false],
  ['  1. const a = 1;\n  2. run(a);', true, false],
  ['# One heading', false, false],
  ['# Heading\n- item', false, true],
  ['- [ ] task\n- plain', false, true],
  ['(a) the buyer pays;\n(b) the seller delivers;\nboth parties sign.', false, false],
  ['delete from users where name is null;', true, false],
  ['case $1 in\n a) start;;\n b) stop;;\nesac', true, false],
  ['see [the page](https://a.test)', false, true],
  ['| a | b |\n|---|---|', false, true],
])('distinguishes code and Markdown: %j', (text, isCode, isMarkdown) => {
  // Both functions run on each text, so a text recognised as one kind is also checked against the
  // other. No case expects both.
  expect([looksLikeCode(text), looksLikeMarkdown(text)]).toEqual([isCode, isMarkdown])
})

describe('colours', () => {
  it.each([
    ['#abc', [170, 187, 204, 1]],
    ['#0008', [0, 0, 0, 136 / 255]],
    ['#12345', null],
    ['rgb(100% 0% 0% / 50%)', [255, 0, 0, 0.5]],
    ['rgba(0,0,0,0.04)', [0, 0, 0, 0.04]],
    ['hsl(120, 100%, 25%)', [0, 128, 0, 1]],
    ['hsl(120, 100, 25)', null],
    ['var(--x)', null],
    ['CurrentColor', null],
    [' Orange ', [255, 165, 0, 1]],
  ])('reads %s', (text, expected) => {
    // Short hex digits are doubled: the last 8 of #0008 becomes 88, which is 136 of 255. For the
    // green with 25% lightness, half of 255 is 127.5, rounded to 128.
    const color = parseCssColor(text)
    expect(color && [color.red, color.green, color.blue, color.alpha]).toEqual(expected)
  })

  it('counts and removes colours that are unreadable in one theme', () => {
    const html = fontColorToSpan(
      '<font color="#111">a</font><b style="color: white; width: 1px">b</b><i style="color: rgb(60, 60, 60)">c</i>',
    )
    // The grey of 60 isn't counted as a risk, so the total is 2. Stripping still removes it along
    // with the others, but keeps the width, and style attributes left empty disappear.
    expect(analyzePasteColorRisk(html)).toEqual({ total: 2, dark: 1, light: 1 })
    expect(stripTextColors(html)).toBe('<span>a</span><b style="width: 1px;">b</b><i>c</i>')
  })
})

it('text dropped from another program is pasted at the pointer, without a question that could lose it', () => {
  const { editor } = openEditor(doc(p('Take of it')))
  // Position 6 is behind "Take ", as position 1 is before the first letter.
  dropInto(editor, 6, '<p><font color="#000000"><sup>1</sup>50 <b>kg</b></font></p>')
  expect(outline(editor)).toBe('paragraph("Take ¹50 ", bold("kg"), "of it")')
  expect(editor.getHTML()).not.toContain('color')
})

describe('HTML of other programs', () => {
  it.each([
    ['<p>a<br>b</p>', '<p>a</p><p>b</p>'],
    ['<h2 title="t">a<br><br>b<br></h2>', '<h2 title="t">a</h2><h2 title="t"></h2><h2 title="t">b</h2>'],
    ['<div>a</div><div><div>b</div></div>', '<p>a</p><div><div>b</div></div>'],
    [
      '<a href="https://a.test/x">l</a><img src="/spacer.gif" data-src="/b.png">',
      '<a href="https://a.test/x">l</a><img src="https://a.test/b.png" data-src="/b.png">',
    ],
    [
      '<a href="https://a.test/x">l</a><img src="file:///c:/a.png" srcset="a_files/a.png 2x"><img src="c:\\b.png">',
      '<a href="https://a.test/x">l</a>',
    ],
    ['<img srcset="https://a.test/a.jpg 800w, https://a.test/b.jpg 2x">', '<img src="https://a.test/b.jpg">'],
    ['a<img src="data:image/gif;base64,R0lG">', 'a'],
    ['a<img src="data:image/svg+xml,%3Csvg%2F%3E">', 'a'],
    ['<img src="data:image/svg+xml,%3Crect%2F%3E">', '<img src="data:image/svg+xml,%3Crect%2F%3E">'],
    [
      '<img src="data:image/svg+xml;base64,PHJlY3QvPg==" srcset="https://a.test/a.png">',
      '<img src="https://a.test/a.png">',
    ],
    [
      `<img src="${location.origin}/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d?exp=1&amp;sig=2">`,
      '<img src="/api/attachments/0b54a3a4-58e6-4d5b-9c4e-0d1f6a8b7c9d">',
    ],
  ])('%s', (html, expected) => {
    // Two line breaks in a heading give three headings, because only blank parts at the ends are
    // dropped, and each copy keeps the title attribute. Relative image addresses are completed
    // with the origin of a link in the same HTML, while images on a local disk are removed. The
    // attachment's address loses its origin and query, since only the id is used to rebuild it.
    expect(normalizePastedHtmlForBlocks(html).html).toBe(expected)
  })

  it('is detected as Word HTML, and gets its missing images', () => {
    expect(normalizePastedHtmlForBlocks('<p class=MsoNormal>a<img src="file:///c:/a.png"></p>')).toMatchObject({
      isWordSource: true,
      imageStats: { total: 1, failed: 1 },
    })
    // Only the image without a source takes an entry from the list. Existing addresses stay, even
    // one that points to a local file.
    const filled = fillEmptyImageSources('<img src="http://a/"><img><img src="file://b">', ['data:1'])
    expect(filled).toBe('<img src="http://a/"><img src="data:1"><img src="file://b">')
  })
})

describe('text with images from a word processor', () => {
  // Both pictures share this id and the same bytes, yet each is expected as an image of its own.
  const id = '0123456789abcdef0123456789abcdef'
  const picture = (bytes: string) => `{\\*\\shppict{\\pict\\picw10{\\*\\blipuid ${id}}\\pngblip\n${bytes}}}`
  // The line break within the hex digits must be skipped when the bytes are read.
  const pixel = `89504e470d0a1a0a\n${'00'.repeat(200)}`
  // RTF writers may add a second version of a picture for older readers. The metafile group here
  // is such a copy and must not count as a third image.
  const rtf = `{\\rtf1 a ${picture(pixel)}{\\nonshppict{\\pict\\wmetafile8 0102}} b ${picture(pixel)}}`
  const html = '<p>One</p><p><img src="file:///C:/a.png"></p><p>Two</p><p><img src="file:///C:/b.png"></p>'
  const images = (editor: ReturnType<typeof pasteInto>['editor']) => {
    const found: string[] = []
    editor.state.doc.descendants(({ type, attrs }) => void (type.name === 'image' && found.push(attrs.src)))
    return found
  }

  it('is inserted where it was pasted, after the upload', async () => {
    let count = 0
    vi.spyOn(api.attachments, 'upload').mockImplementation(async () => {
      count += 1
      return { url: `/api/attachments/${count}`, category: 'image' } as Attachment
    })
    const { editor } = pasteInto(doc(p('start'), p('end')), { rtf, html, text: 'One\nTwo' }, 'start')
    // Typed while the uploads are still running, so the insertion must follow a document that has
    // changed since the paste.
    type(editor, '!')
    await vi.waitFor(() => expect(images(editor)).toEqual(['/api/attachments/1', '/api/attachments/2']))
    expect(editor.state.doc.textContent).toMatch(/^start.*One.*Two.*end$/)
  })

  it('is also inserted if the server is unreachable', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    vi.spyOn(api.attachments, 'upload').mockRejectedValue(new Error('away'))
    const { editor } = pasteInto(doc(p()), { rtf, html, text: 'One\nTwo' })
    await vi.waitFor(() => expect(images(editor)).toHaveLength(2))
    // Without an upload the image keeps its bytes in a data address, converted from the hex digits
    // of the RTF.
    expect(images(editor)[0]).toMatch(/^data:image\/png;base64,iVBORw0KGgo/)
  })

  it('is pasted as normal text if no image can be displayed', async () => {
    const { editor } = pasteInto(doc(p()), {
      rtf: `{\\rtf1 ${picture('0102')}}`,
      html: '<p>Only text</p>',
      text: 'Only text',
    })
    await vi.waitFor(() => expect(editor.state.doc.textContent).toBe('Only text'))
  })
})
