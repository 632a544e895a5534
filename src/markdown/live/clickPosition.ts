import { syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import { isInCode } from '../source/isInCode'

interface SourceRange {
  from: number
  to: number
}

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
/** Text in a drawn block that isn't part of the note, or comes from another one. */
const foreignText = '.code-view > header, [data-footnote-ref], [data-footnote-backref], button, style, .sr-only'
/** Length of equal text required to skip source that isn't rendered. */
const minMatch = 8

/** The source position of a click on a drawn block: at the clicked letter, or at the nearest place in the block. */
export function findClickPosition(state: EditorState, block: HTMLElement, event: MouseEvent): number {
  const [start, end] = [Number(block.dataset.mdFrom), Number(block.dataset.mdTo)]
  const target = (event.target as Element).closest<HTMLElement>('td, th, [data-md-pos]') ?? block
  const range = { from: start + Number(target.dataset.mdPos ?? 0), to: end }
  const cell = /^T[DH]$/.test(target.tagName) ? findCell(state, range, target as HTMLTableCellElement) : undefined
  const source = readSource(state, cell ?? range)
  const drawn = readDrawn(target, findTextPoint(event))
  if (source.length > 0) return align(state, source, drawn)
  if (cell) return Math.min(cell.from + 1, cell.to)
  const line = state.doc.lineAt(range.from)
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
      const bars = node.node.getChildren('TableDelimiter')
      const borders = bars.map((bar) => ({ from: bar.from, to: bar.to }))
      if (borders[0]?.from !== node.from) borders.unshift({ from: node.from, to: node.from })
      const [left, right] = borders.slice(cell.cellIndex)
      if (left) found = { from: left.to, to: right?.from ?? node.to }
    },
  })
  return found
}

function readSource(state: EditorState, { from, to }: SourceRange): SourceCharacter[] {
  const text = state.doc.sliceString(from, to)
  const characters: (SourceCharacter | undefined)[] = Array.from({ length: text.length }, (_, index) => ({
    text: text.charAt(index),
    from: from + index,
    to: from + index + 1,
  }))
  const hide = (start: number, end: number) =>
    characters.fill(undefined, Math.max(0, start - from), Math.max(0, end - from))
  for (const { index, 0: syntax } of text.matchAll(hiddenText)) {
    if (!isInCode(state, from + index)) hide(from + index, from + index + syntax.length)
  }
  syntaxTree(state).iterate({
    from,
    to,
    enter({ name, from: start, to: end, node }) {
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

interface DrawnText {
  text: string
  at: number
}

/** Formulas are read as their source. */
function readDrawn(element: HTMLElement, point: TextPoint | null): DrawnText {
  let text = ''
  let at: number | undefined
  function read(node: Node): void {
    if (node instanceof Text) {
      if (node === point?.node) at = text.length + point.offset
      text += node.data
    } else if (node instanceof Element && !node.matches(foreignText)) {
      const latex = node.getAttribute('data-latex')
      if (latex !== null) {
        const delimiter = node.matches('.math-view-block') ? '$$' : '$'
        text += delimiter
        if (point && node.contains(point.node)) at = text.length + findInFormula(latex, node, point)
        text += latex + delimiter
        return
      }
      node.childNodes.forEach((child, index) => {
        if (node === point?.node && index === point.offset) at = text.length
        read(child)
      })
      if (node === point?.node) at ??= text.length
    }
  }
  read(element)
  const isBehind = point && element.compareDocumentPosition(point.node) === Node.DOCUMENT_POSITION_FOLLOWING
  return { text, at: at ?? (isBehind ? text.length : 0) }
}

/** The clicked character of a typeset formula in its source: the same one in the same order. */
function findInFormula(latex: string, formula: Element, { node, offset }: TextPoint): number {
  const letters = latex.replace(/\\[a-z]+/gi, (command) => ' '.repeat(command.length))
  const isAfter = offset > 0
  const clicked = node.textContent?.charAt(isAfter ? offset - 1 : 0)
  if (!clicked) return 0
  const before = document.createRange()
  before.setStart(formula.querySelector('.katex-html') ?? formula, 0)
  before.setEnd(node, isAfter ? offset - 1 : 0)
  let index = letters.indexOf(clicked)
  for (let rest = before.toString().split(clicked).length - 1; rest > 0 && index !== -1; rest -= 1) {
    index = letters.indexOf(clicked, index + 1)
  }
  return index === -1 ? 0 : index + Number(isAfter)
}

/** Walks through both texts, without their blanks, up to the click. */
function align({ doc }: EditorState, source: readonly SourceCharacter[], { text, at }: DrawnText): number {
  const written = source.map((character) => character.text).join('')
  const drawn = text.replace(/\s+/g, '')
  const end = text.slice(0, at).replace(/\s+/g, '').length
  const find = (index: number, from: number) =>
    written[from] === drawn[index] ? from : written.indexOf(drawn.slice(index, index + minMatch), from)
  let next = 0
  for (let index = 0; index < end; index += 1) {
    const found = find(index, next)
    if (found !== -1) next = found + 1
  }
  const last = source[next - 1]
  const isBehindLetter = /\S/.test(text.charAt(at - 1))
  if (last && isBehindLetter) return last.to
  const following = end < drawn.length ? source[find(end, next)] : undefined
  if (following && (!last || /\S/.test(text.charAt(at)))) return following.from
  if (!last) return (source[0] as SourceCharacter).from
  const blanks = /\s*$/.exec(text.slice(0, at))?.[0].split('\n') ?? ['']
  const line = doc.line(Math.min(doc.lines, doc.lineAt(last.to).number + blanks.length - 1))
  const start = blanks.length === 1 ? last.to : line.from
  return Math.min(line.to, start + (blanks.at(-1)?.length ?? 0))
}
