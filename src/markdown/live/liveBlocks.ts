/*
 * Cuts the text into blocks of whole lines that are rendered as units, using the top-level nodes
 * of the syntax tree. One block is held back while later nodes may still extend it, by overlapping
 * its lines or by continuing its list, quote or table, and is yielded once a separate one follows.
 * Blocks come in order and on demand, so a caller can stop early.
 */
import { syntaxTree } from '@codemirror/language'
import type { EditorState, Text } from '@codemirror/state'
import { openingTag } from '../preview/segments'

export interface LiveBlock {
  from: number
  to: number
  markdown: string
}

type Range = Pick<LiveBlock, 'from' | 'to'>
type Tree = ReturnType<typeof syntaxTree>

const renderedNodes =
  /^(?:ATXHeading[1-6]|SetextHeading[12]|Paragraph|Blockquote|BulletList|OrderedList|FencedCode|CodeBlock|HorizontalRule|HTMLBlock|Table)$/

const attributeLine = /^\s*\{:.*\}\s*$/
const quoteLine = /^\s*>/
const listItem = /^\s*(?:[-+*]|\d+[.)])\s/
const tableLine = /^\s*\|/
/** Maximum distance to the end of a formula or element that a block opens. */
export const maxLookahead = 10_000

/** Yields the blocks from `start` on, which must not be inside of a block. */
export function* liveBlocksFrom(state: EditorState, start: number): Generator<LiveBlock> {
  const { doc } = state
  const toLiveBlock = ({ from, to }: Range): LiveBlock => ({ from, to, markdown: doc.sliceString(from, to) })
  let block: Range | null = null
  for (let node = syntaxTree(state).topNode.childAfter(start); node; node = node.nextSibling) {
    if (node.from === node.to || !isRendered(node, doc)) continue
    const next = getLineRange(node, doc)
    // A block that was extended to its closing tag or `$$` covers later nodes. If `<details>`, `-
    // a` and `</details>` are separated by blank lines, the first block reaches 26 and takes in
    // the list at 11.
    if (block && next.from <= block.to) {
      block.to = Math.max(block.to, next.to)
      continue
    }
    next.to = Math.max(next.to, findOpenEnd(node, next, doc))
    if (block && belongTogether(block, next, doc)) block.to = next.to
    else {
      if (block) yield toLiveBlock(block)
      block = next
    }
  }
  if (block) yield toLiveBlock(block)
}

type Node = Tree['topNode']

/** Whether a node is rendered. The parser reads footnote definitions of one word as link definitions. */
function isRendered({ name, from }: Node, doc: Text): boolean {
  return renderedNodes.test(name) || (name === 'LinkReference' && doc.sliceString(from, from + 2) === '[^')
}

function getLineRange(node: Node, doc: Text): Range {
  const first = doc.lineAt(node.from)
  let last = doc.lineAt(node.to)
  const isQuote = quoteLine.test(first.text)
  while (last.number < doc.lines) {
    const { text } = doc.line(last.number + 1)
    if (!attributeLine.test(text) && !(isQuote && quoteLine.test(text))) break
    last = doc.line(last.number + 1)
  }
  return { from: first.from, to: last.to }
}

/** Finds the end of a formula or an element such as `<details>`, which may contain blank lines. */
function findOpenEnd({ name }: Node, { from, to }: Range, doc: Text): number {
  // In code, `$$` and tags are plain text and open nothing.
  if (name === 'FencedCode' || name === 'CodeBlock') return to
  const text = doc.sliceString(from, to)
  let end: string | undefined
  // For formulas, an even number of parts means that one `$$` is still open: `$$ a` splits into 2
  // parts, `$$ a $$` into 3. Inline code is left out of the count.
  if (name === 'HTMLBlock') {
    const tag = openingTag.exec(text)?.[1]?.toLowerCase()
    if (tag && !text.toLowerCase().includes(`</${tag}`)) end = `</${tag}`
  } else if (text.includes('$$') && text.replace(/`[^`]*`/g, '').split('$$').length % 2 === 0) end = '$$'
  const found = end
    ? doc
        .sliceString(to, to + maxLookahead)
        .toLowerCase()
        .indexOf(end)
    : -1
  // Without an end within reach the range stays as it is; otherwise it takes the whole line that
  // contains the end.
  return found === -1 ? to : doc.lineAt(to + found).to
}

function belongTogether(block: Range, next: Range, doc: Text): boolean {
  const last = doc.lineAt(block.to).text
  const first = doc.lineAt(next.from).text
  if (quoteLine.test(last) && quoteLine.test(first)) return true
  const areAlike = (listItem.test(last) && listItem.test(first)) || (tableLine.test(last) && tableLine.test(first))
  // Only white space may lie between lists or tables, so a link definition between two lists keeps
  // them apart.
  return areAlike && !doc.sliceString(block.to, next.from).trim()
}
