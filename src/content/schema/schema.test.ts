/*
 * Runs the schema's extensions in a real Tiptap editor and checks typed shortcuts, formatting
 * commands, footnote numbers, image attributes and tables. The tests share one editor variable:
 * open fills it, type and the commands act on it, and the hook destroys it after the test. A test
 * that types or runs commands must therefore call open first. The image and font size tests call
 * their functions directly and need no editor.
 */
import { Editor } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'
import { afterEach, expect, test } from 'vitest'
import { getTiptapExtensions } from '../headlessExtensions'
import { nextFootnoteId } from './footnotes'
import {
  imageTransformCss,
  normalizeImageRotation,
  parseBooleanAttr,
  parseImageFlipX,
  parseImageRotation,
} from './image'
import { normalizeTableAligns, sanitizeColgroupValue } from './tables'
import { clearInlineFormats, isValidFontSize } from './textStyle'

/**
 * Undefined until the first open, whatever its type says, hence the optional call in the hook: the
 * font size test can run alone.
 */
let editor: Editor
afterEach(() => editor?.destroy())

function open(html: string): Editor {
  editor = new Editor({ extensions: getTiptapExtensions(), content: html })
  return editor
}

/** Simulates the keyboard: each character runs through the input rules. */
function type(text: string): void {
  const { view } = editor
  for (const character of text) {
    // Read again for each character, because an input rule may have replaced text or moved the
    // cursor.
    const { from, to } = view.state.selection
    const insert = () => view.state.tr.insertText(character, from, to)
    // A handler that returns true has dealt with the character itself. Inserting it here as well
    // would double it.
    if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, character, insert))) {
      view.dispatch(insert())
    }
  }
}

const target = 'note:0a1b2c3d-1111-4222-8333-444455556666'

// In the expected strings, braces hold a formula, square brackets a footnote identifier, angle
// brackets a block without editable content, and a bar separates blocks. So '<x>|' is an empty
// formula block followed by an empty paragraph.
test.each([
  ['公式$x^2$ ', '公式{x^2} '],
  ['\\$x$ ', '\\$x$ '],
  ['a $$x$ ', 'a $$x$ '],
  ['$ $ ', '$ $ '],
  ['a[^n-1] b', 'a[n-1] b'],
  ['a[^n 1] b', 'a[^n 1] b'],
  ['$$', '<x>|'],
  [`![[${target}#blk:blk_1]] after`, `<${target}#blk:blk_1>|after`],
  [`a ![[${target}#blk:blk_1]] b`, `a |<${target}#blk:blk_1>|b`],
  [`![[${target}]] `, `![[${target}]] `],
])('typing %j gives %j', (typed, expected) => {
  open('<p></p>')
  type(typed)
  const written: string[] = []
  editor.state.doc.forEach((block) => {
    // Blocks without an href fall through to their formula; an empty formula is written as x to
    // stay visible in the result.
    if (block.isAtom) written.push(`<${block.attrs.href ?? (block.attrs.latex || 'x')}>`)
    else {
      const parts: string[] = []
      block.forEach((node) => {
        parts.push(node.text ?? (node.attrs.identifier ? `[${node.attrs.identifier}]` : `{${node.attrs.latex}}`))
      })
      written.push(parts.join(''))
    }
  })
  expect(written.join('|')).toBe(expected)
})

test('splits a paragraph where a block is typed, and moves the cursor after it', () => {
  open('<p>onetwo</p>')
  // Text starts at position 1, so 4 lies between "one" and "two".
  editor.commands.setTextSelection(4)
  type(`![[${target}#blk:blk_1]] x`)
  expect(editor.state.doc.toString()).toBe('doc(paragraph("one"), blockEmbed, paragraph("xtwo"))')
})

test('keeps a typed formula block in its list item, selected, with a paragraph below', () => {
  open('<ul><li><p></p></li></ul><p>after</p>')
  // List, item and paragraph each open with one position, so 3 is inside the empty paragraph.
  editor.commands.setTextSelection(3)
  type('$$')
  editor.state.doc.check()
  expect(editor.isActive('mathBlock')).toBe(true)
  // The emptied paragraph stays in front of the formula here, whereas at the top level, as in the
  // '$$' case above, the formula takes its place.
  expect(editor.state.doc.firstChild?.firstChild?.toString()).toBe('listItem(paragraph, mathBlock, paragraph)')
})

test('assigns the first free number to a new footnote', () => {
  open('<p><sup data-footnote-ref="b"></sup></p>')
  editor.commands.setContent(
    '<p>x<sup data-footnote-identifier="2" data-footnote-ref></sup><span data-identifier="a" data-footnote-ref></span><sup data-footnote-identifier="2" data-footnote-ref></sup></p><div data-footnote-def data-footnote-identifier="1">text</div>',
  )
  // The definition holds 1 and two references share 2, while "a" is no number, so 3 is free.
  expect(nextFootnoteId(editor)).toBe('3')
  expect(nextFootnoteId(null)).toBe('1')
})

test('keeps links when formatting is cleared, and rejects font sizes out of range', () => {
  open(
    '<p><a href="https://a.b"><strong><mark><span style="color:red;font-size:200px">x</span></mark></strong></a></p>',
  )
  // Parsing doesn't check the range, so 200px survives although setFontSize would refuse it.
  expect(editor.getHTML()).toContain('font-size: 200px')
  editor.commands.selectAll()
  expect(editor.commands.setFontSize('97px')).toBe(false)
  expect(editor.commands.setFontSize('96px')).toBe(true)
  // Positions 1 to 2 enclose the single character, so the marks are removed from the text and not
  // just from the stored marks.
  editor.view.dispatch(editor.state.tr.setSelection(TextSelection.create(editor.state.doc, 1, 2)))
  editor.commands.keyboardShortcut('Mod-Shift-x')
  expect(editor.state.doc.firstChild?.firstChild?.marks.map((mark) => mark.type.name)).toEqual(['link'])
})

test('clears all formats of the text typed next', () => {
  open('<p><strong><em>bold</em></strong></p>')
  editor.commands.setTextSelection(3)
  clearInlineFormats(editor)
  // An empty list differs from null: with null, the next character would take on bold and italic
  // from the text around the cursor.
  expect(editor.state.storedMarks).toEqual([])
})

test('validates font sizes', () => {
  const valid = ['8px', '96px', '0.5em', '6rem', '50%', '600%']
  // The last entry has a size within the range, but its 13 characters exceed the limit of 12.
  const invalid = [
    '7.9px',
    '97px',
    '0.4em',
    '6.5rem',
    '49%',
    '601%',
    '12PX',
    '12 px',
    '-8px',
    '12',
    '',
    '10.00000000px',
  ]
  expect(valid.every(isValidFontSize)).toBe(true)
  expect(invalid.some(isValidFontSize)).toBe(false)
})

test('reads rotation and mirroring from attributes, else from the style', () => {
  // Angles go to the nearest quarter turn, halves upwards, then into 0 to 270: -135 becomes -90,
  // thus 270, and 315 becomes 360, thus 0.
  const turns = [45, -45, 135, -135, 225, 315, 360, '', '90deg', ' 90 ', undefined].map(normalizeImageRotation)
  expect(turns).toEqual([90, 0, 180, 270, 270, 0, 0, 0, 0, 90, 0])
  expect(['TRUE', ' true', 'yes', 1, '0', true].map(parseBooleanAttr)).toEqual([true, false, false, true, false, true])
  expect(imageTransformCss(450, '1')).toBe('rotate(90deg) scaleX(-1)')
  const read = (attributes: string) => {
    const element = document.createElement('div')
    element.innerHTML = `<img ${attributes}>`
    const image = element.firstElementChild as Element
    return [parseImageRotation(image), parseImageFlipX(image)]
  }
  expect(read('style="transform: rotate(-90deg) scaleX( -1 )"')).toEqual([270, true])
  // An attribute that is present wins even when empty or false, so the style's 90 degrees and
  // mirroring are ignored.
  expect(read('data-image-rotation="" data-image-flip-x="false" style="transform:rotate(90deg) scaleX(-1)"')).toEqual([
    0,
    false,
  ])
})

test('preserves row heights and alignments of tables in HTML', () => {
  open(
    `<table data-sorna-table-aligns='["LEFT",null,3]' data-sorna-table-colgroup='{"__proto__":1,"a":[" b ",""]}'>
     <tr style="height: 31.6px"><td style="color: red; text-align: Center">a</td><td align="justify">b</td></tr>
     <tr height="40px" style="height: auto"><td align="right" data-sorna-cell-align="left">c</td><td>d</td></tr></table>`,
  )
  const table = editor.state.doc.firstChild
  expect(table?.attrs).toMatchObject({ tableAligns: ['left', null, 'right'], colgroup: { a: ['b'] } })
  // The first height is 31.6 rounded. In the second row, auto has no digits, so the height
  // attribute counts.
  expect([table?.child(0).attrs.height, table?.child(1).attrs.height]).toEqual([32, 40])
  const aligns = [0, 1].flatMap((row) => [0, 1].map((column) => table?.child(row).child(column).attrs.align))
  // The cell's own data attribute beats align="right" in the third cell, and "justify" is no known
  // alignment.
  expect(aligns).toEqual(['center', null, 'left', null])
  const written = editor.getHTML()
  editor.commands.setContent(written)
  expect(editor.getHTML()).toBe(written)
  expect(written).toContain('data-sorna-cell-align="center" style="text-align: center')
  expect(normalizeTableAligns('left,center | right')).toEqual(['left', 'center', 'right'])
  expect(normalizeTableAligns([null, 'none'])).toBeNull()
  // 'deep' sits at depth 5 and is dropped, which empties its array and removes that too; the 1
  // beside it is at depth 4 and stays.
  expect(sanitizeColgroupValue([[[[['deep'], 1]]], Number.NaN, 'x'.repeat(300)])).toEqual([[[[1]]], 'x'.repeat(256)])
})
