/*
 * Maps a mouse click on a rendered block to an offset in the Markdown source. The clicked element
 * or table cell narrows the source range. From that range come the characters that the preview
 * shows, each with its own offsets, and from the DOM comes the rendered text with the place of the
 * click. Both are then walked in step, ignoring white space, up to the click. The block's
 * `data-md-from` and `data-md-to` must match the current document, since the offsets start from
 * them.
 */
import { syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import { isInCode } from '../source/isInCode'

interface SourceRange {
  from: number
  to: number
}

/**
 * An entity such as `&amp;` is one character here, whose range covers all five characters of its
 * source.
 */
interface SourceCharacter extends SourceRange {
  text: string
}

interface TextPoint {
  node: Node
  offset: number
}

/** Syntax that the preview doesn't show as text. */
const hiddenNode = /Mark$|^(?:CodeInfo|LinkTitle|LinkLabel|Image|HTMLTag|Comment(?:Block)?|TableDelimiter|TaskMarker)$/
/** The same for what the editor's parser doesn't know: highlights, callouts, footnotes, note links, block markers. */
const hiddenText =
  /(?<=\S)==|==(?=\S)|^[ \t]*(?:>[ \t]*)+\[![\w-]+\][-+]?|\[\^[^\]\s]+\]:?|!?\[\[(?:[^\]|\n]*\|)?|\]\]|\^blk_\S+/gm
/** Elements of a rendered block whose text isn't in the block's source. */
const ignoredElements = '.code-view > header, [data-footnote-ref], [data-footnote-backref], button, style, .sr-only'
/** Number of equal characters required to skip source that isn't rendered. */
const minMatch = 8

/** Returns the source position of a click on a rendered block, or the nearest one that belongs to the block. */
export function findClickPosition(state: EditorState, block: HTMLElement, event: MouseEvent): number {
  const [start, end] = [Number(block.dataset.mdFrom), Number(block.dataset.mdTo)]
  const target = (event.target as Element).closest<HTMLElement>('td, th, [data-md-pos]') ?? block
  // `data-md-pos` counts from the start of the block: with a block at 100 and a value of 12,
  // reading begins at 112.
  const range = { from: start + Number(target.dataset.mdPos ?? 0), to: end }
  const cell = /^T[DH]$/.test(target.tagName) ? findCell(state, range, target as HTMLTableCellElement) : undefined
  const source = readSource(state, cell ?? range)
  const rendered = readRendered(target, findTextPoint(event))
  if (source.length > 0) return align(state, source, rendered)
  if (cell) return Math.min(cell.from + 1, cell.to)
  const line = state.doc.lineAt(range.from)
  // Code without content gets the caret on the line below its opening fence. With a
  // three-character fence at 0, an empty line and a closing fence, `line.to` is 3 and the block
  // ends at 8, so the result is 4.
  return /^[ \t>]*(?:```|~~~)/.test(line.text) && line.to < range.to ? line.to + 1 : line.to
}

function findTextPoint({ clientX, clientY }: MouseEvent): TextPoint | null {
  const position = document.caretPositionFromPoint?.(clientX, clientY)
  if (position) return { node: position.offsetNode, offset: position.offset }
  const range = document.caretRangeFromPoint?.(clientX, clientY)
  return range ? { node: range.startContainer, offset: range.startOffset } : null
}

function findCell(state: EditorState, { from, to }: SourceRange, cell: HTMLTableCellElement): SourceRange | undefined {
  const table = cell.closest('table')
  const row = cell.closest('tr')
  if (!table || !row) return undefined
  let rowIndex = [...table.rows].indexOf(row)
  let found: SourceRange | undefined
  syntaxTree(state).iterate({
    from,
    to,
    enter(node) {
      if (!/^Table(?:Header|Row)$/.test(node.name) || rowIndex-- !== 0) return
      const delimiters = node.node.getChildren('TableDelimiter')
      const borders = delimiters.map((delimiter) => ({ from: delimiter.from, to: delimiter.to }))
      // A row without a leading pipe gets an empty border at its start, so that border n is to the
      // left of cell n. In `a | b`, cell 1 then lies between 3 and 5.
      if (borders[0]?.from !== node.from) borders.unshift({ from: node.from, to: node.from })
      const [left, right] = borders.slice(cell.cellIndex)
      if (left) found = { from: left.to, to: right?.from ?? node.to }
    },
  })
  return found
}

function readSource(state: EditorState, { from, to }: SourceRange): SourceCharacter[] {
  const text = state.doc.sliceString(from, to)
  // One slot per UTF-16 unit, so a source offset minus `from` is its index. Hidden characters are
  // blanked instead of removed to keep that true until the last step.
  const characters: (SourceCharacter | undefined)[] = Array.from({ length: text.length }, (_, index) => ({
    text: text.charAt(index),
    from: from + index,
    to: from + index + 1,
  }))
  // Nodes may begin before the range, and `fill` would count a negative index from the end of the
  // array.
  const hide = (start: number, end: number) =>
    characters.fill(undefined, Math.max(0, start - from), Math.max(0, end - from))
  for (const { index, 0: syntax } of text.matchAll(hiddenText)) {
    if (!isInCode(state, from + index)) hide(from + index, from + index + syntax.length)
  }
  syntaxTree(state).iterate({
    from,
    to,
    enter({ name, from: start, to: end, node }) {
      // A URL is hidden only as the target of a link or image; elsewhere it counts as shown text.
      // Returning false skips the children of a hidden node.
      if (hiddenNode.test(name) || (name === 'URL' && /^(?:Link|Image)$/.test(node.parent?.name ?? ''))) {
        hide(start, end)
        return false
      }
      if (name === 'Escape') hide(start, start + 1)
      if (name === 'Entity' && start >= from) {
        hide(start, end)
        characters[start - from] = { text: decodeEntity(state.sliceDoc(start, end)), from: start, to: end }
      }
      if (name === 'HTMLBlock') {
        for (const { index, 0: tag } of state.sliceDoc(start, end).matchAll(/<[^>]*>/g)) {
          hide(start + index, start + index + tag.length)
        }
      }
    },
  })
  return characters.filter((character) => character !== undefined).filter((character) => character.text.trim())
}

const decodeEntity = (entity: string) =>
  new DOMParser().parseFromString(entity, 'text/html').body.textContent?.charAt(0) ?? ''

interface RenderedText {
  text: string
  clickOffset: number
}

/** Returns the text of a rendered element, with formulas as LaTeX, and the offset of the click in it. */
function readRendered(element: HTMLElement, point: TextPoint | null): RenderedText {
  let text = ''
  let clickOffset: number | undefined
  function read(node: Node): void {
    if (node instanceof Text) {
      if (node === point?.node) clickOffset = text.length + point.offset
      text += node.data
    } else if (node instanceof Element && !node.matches(ignoredElements)) {
      const latex = node.getAttribute('data-latex')
      if (latex !== null) {
        const delimiter = node.matches('.math-view-block') ? '$$' : '$'
        text += delimiter
        if (point && node.contains(point.node)) clickOffset = text.length + findInFormula(latex, node, point)
        text += latex + delimiter
        return
      }
      node.childNodes.forEach((child, index) => {
        if (node === point?.node && index === point.offset) clickOffset = text.length
        read(child)
      })
      if (node === point?.node) clickOffset ??= text.length
    }
  }
  read(element)
  // The click hit nothing that was read: a point after the element counts as its end, and anything
  // else as its start.
  const isAfterElement = point && element.compareDocumentPosition(point.node) === Node.DOCUMENT_POSITION_FOLLOWING
  return { text, clickOffset: clickOffset ?? (isAfterElement ? text.length : 0) }
}

/** Assumes that the nth "x" of the formula is the nth "x" of its source, apart from commands such as `\max`. */
function findInFormula(latex: string, formula: Element, { node, offset }: TextPoint): number {
  const withoutCommands = latex.replace(/\\[a-z]+/gi, (command) => ' '.repeat(command.length))
  const isAfter = offset > 0
  const clicked = node.textContent?.charAt(isAfter ? offset - 1 : 0)
  if (!clicked) return 0
  const before = document.createRange()
  // KaTeX may also output MathML with the same characters, which would then be counted twice.
  before.setStart(formula.querySelector('.katex-html') ?? formula, 0)
  before.setEnd(node, isAfter ? offset - 1 : 0)
  let index = withoutCommands.indexOf(clicked)
  // For `a+a^2` with a click after the second a, one a comes before it, so the index moves from 0
  // to 2 and the result is 3.
  for (let remaining = before.toString().split(clicked).length - 1; remaining > 0 && index !== -1; remaining -= 1) {
    index = withoutCommands.indexOf(clicked, index + 1)
  }
  return index === -1 ? 0 : index + Number(isAfter)
}

/** Maps the click to the source by comparing both texts up to the click, without white space. */
function align({ doc }: EditorState, source: readonly SourceCharacter[], { text, clickOffset }: RenderedText): number {
  const sourceText = source.map((character) => character.text).join('')
  const rendered = text.replace(/\s+/g, '')
  const clickIndex = text.slice(0, clickOffset).replace(/\s+/g, '').length
  // If the characters differ, the next eight rendered ones must be found together further on, or
  // fewer near the end of the text. This skips source that isn't shown without stopping at a
  // chance match of one character.
  const findInSource = (index: number, from: number) =>
    sourceText[from] === rendered[index] ? from : sourceText.indexOf(rendered.slice(index, index + minMatch), from)
  let sourceIndex = 0
  for (let index = 0; index < clickIndex; index += 1) {
    const found = findInSource(index, sourceIndex)
    if (found !== -1) sourceIndex = found + 1
  }
  // In `a **b** c` the source characters are at 0, 4 and 8. A click right after b has two rendered
  // characters before it, so this is the b, and the result is 5, before the closing marks.
  const last = source[sourceIndex - 1]
  const isAfterCharacter = /\S/.test(text.charAt(clickOffset - 1))
  if (last && isAfterCharacter) return last.to
  const following = clickIndex < rendered.length ? source[findInSource(clickIndex, sourceIndex)] : undefined
  if (following && (!last || /\S/.test(text.charAt(clickOffset)))) return following.from
  if (!last) return (source[0] as SourceCharacter).from
  // The click is in white space, so the line breaks since the last character are counted and the
  // caret moves down as many lines. After an a, a line break and two spaces, it gets to column 2
  // of the next line, or to the end of that line if it is shorter.
  const trailingLines = /\s*$/.exec(text.slice(0, clickOffset))?.[0].split('\n') ?? ['']
  const line = doc.line(Math.min(doc.lines, doc.lineAt(last.to).number + trailingLines.length - 1))
  const start = trailingLines.length === 1 ? last.to : line.from
  return Math.min(line.to, start + (trailingLines.at(-1)?.length ?? 0))
}
