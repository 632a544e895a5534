import { ensureSyntaxTree } from '@codemirror/language'
import { type ChangeSpec, EditorSelection, type EditorState, type SelectionRange, type Text } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import type { SyntaxNode } from '@lezer/common'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'
import { createFence } from '@/content/codeRanges'
import { clamp } from '@/lib/clamp'

/**
 * A formatting command of the toolbar, the selection bubble, the shortcuts and the slash menu. It edits the source in
 * one undo step, focuses the editor, and returns whether it changed something.
 */
export type MarkdownCommand = (view: EditorView) => boolean

const taskPrefix = /^[-*+] \[[ xX]\]\s+/
const bulletPrefix = /^[-*+]\s+/
const numberPrefix = /^\d+\.\s+/
const quotePrefix = '> '
/** In milliseconds. Usually, the text around the caret is already parsed. */
const maxParseTime = 1000
/** Syntax of quotes, headings, lists and tasks at the start of a line. Inline formatting begins after it. */
const blockPrefixes = /^(?:[ \t]*(?:>|(?:#{1,6}|[-*+]|\d+[.)])(?=[ \t])))*[ \t]*(?:\[[ xX]\][ \t]+)?/

/** Focuses the editor after the click on a button has been handled. */
export function focusAfterClick(view: EditorView): void {
  queueMicrotask(() => {
    if (view.dom.isConnected) view.focus()
  })
}

export const toggleBold = toggleWrap('**')
export const toggleItalic = toggleWrap('*')
export const toggleStrikethrough = toggleWrap('~~')
export const toggleUnderline = toggleWrap('<u>', '</u>')
export const toggleInlineCode = toggleWrap('`')

/** Adds delimiters around each selected range without the white space at its ends, or removes them. */
function toggleWrap(opening: string, closing = opening): MarkdownCommand {
  return (view) => {
    const { state } = view
    function unwrap(range: SelectionRange, outer: { from: number; to: number }) {
      const from = outer.from
      const to = outer.to - opening.length - closing.length
      return {
        changes: [
          { from: outer.from, to: outer.from + opening.length },
          { from: outer.to - closing.length, to: outer.to },
        ],
        range: range.empty ? EditorSelection.cursor(from) : EditorSelection.range(from, to),
      }
    }
    const change = state.changeByRange((range) => {
      const selected = state.sliceDoc(range.from, range.to)
      const trimmed = selected.trim() || selected
      const trimmedFrom = range.from + selected.indexOf(trimmed)
      const to = trimmedFrom + trimmed.length
      const line = state.doc.lineAt(trimmedFrom)
      const start = line.from + (blockPrefixes.exec(line.text)?.[0].length ?? 0)
      const from = trimmedFrom < start && start < to ? start : trimmedFrom
      const text = state.sliceDoc(from, to)
      const before = state.sliceDoc(line.from, from)
      const after = state.sliceDoc(to, state.doc.lineAt(to).to)
      if (endsWithDelimiter(before, opening) && startsWithDelimiter(after, closing)) {
        return unwrap(range, { from: from - opening.length, to: to + closing.length })
      }
      // While typing formatted text, the second press moves the caret behind the closing delimiter.
      if (range.empty && startsWithDelimiter(after, closing) && hasOpenDelimiter(before, opening, closing)) {
        return { range: EditorSelection.cursor(to + closing.length) }
      }
      const isLongEnough = text.length >= opening.length + closing.length
      if (isLongEnough && startsWithDelimiter(text, opening) && endsWithDelimiter(text, closing))
        return unwrap(range, { from, to })
      return {
        changes: [
          { from, insert: opening },
          { from: to, insert: closing },
        ],
        range: EditorSelection.range(from + opening.length, to + opening.length),
      }
    })
    view.dispatch(change, { userEvent: 'input.format', scrollIntoView: true })
    focusAfterClick(view)
    return true
  }
}

/** Whether the text ends with the delimiter. In a run of asterisks, pairs are bold and a remaining one is italic. */
function endsWithDelimiter(text: string, delimiter: string): boolean {
  if (!text.endsWith(delimiter)) return false
  return !/^\*+$/.test(delimiter) || containsDelimiter(/\**$/.exec(text)?.[0].length ?? 0, delimiter)
}

const containsDelimiter = (stars: number, delimiter: string) => (delimiter.length === 1 ? stars % 2 === 1 : stars >= 2)

function startsWithDelimiter(text: string, delimiter: string): boolean {
  if (!text.startsWith(delimiter)) return false
  return !/^\*+$/.test(delimiter) || containsDelimiter(/^\**/.exec(text)?.[0].length ?? 0, delimiter)
}

function hasOpenDelimiter(before: string, opening: string, closing: string): boolean {
  if (opening !== closing) return before.lastIndexOf(opening) > before.lastIndexOf(closing)
  const delimiterCount = /^\*+$/.test(opening)
    ? (before.match(/\*+/g) ?? []).filter(({ length }) => containsDelimiter(length, opening)).length
    : before.split(opening).length - 1
  return delimiterCount % 2 === 1
}

export function setHeadingPrefix(level: number): MarkdownCommand {
  const depth = Number.isFinite(level) ? clamp(Math.trunc(level), 1, 6) : 1
  return toggleLinePrefix(`${'#'.repeat(depth)} `, [/^#{1,6}\s+/])
}

/** Toggles a prefix on the selected lines, replacing others that match `patterns`. List items keep their indent. */
function toggleLinePrefix(prefix: string, patterns: readonly RegExp[]): MarkdownCommand {
  return changeLines((text, isOnlyLine) => {
    // Empty lines between selected paragraphs get no prefix, except in quotes.
    if (!isOnlyLine && prefix !== quotePrefix && !stripBlockMarkerTokens(text).trim()) return { length: 0, insert: '' }
    const indentation = /^[ \t]*/.exec(text)?.[0].length ?? 0
    const current = patterns
      .map((pattern) => pattern.exec(text.slice(indentation))?.[0])
      .find((match) => match !== undefined)
    return {
      offset: current ? indentation : 0,
      length: current?.length ?? 0,
      insert: current === prefix ? '' : prefix,
    }
  })
}

export const removeHeadingPrefix = changeLines((text) => ({
  length: /^#{1,6}(?:\s+|$)/.exec(text)?.[0].length ?? 0,
  insert: '',
}))

export const toggleMarkdownBulletList = toggleLinePrefix('- ', [taskPrefix, bulletPrefix, numberPrefix])
export const toggleMarkdownOrderedList = toggleLinePrefix('1. ', [numberPrefix, bulletPrefix])
export const toggleMarkdownTaskList = toggleLinePrefix('- [ ] ', [taskPrefix, bulletPrefix, numberPrefix])
export const toggleMarkdownBlockquote = toggleLinePrefix(quotePrefix, [/^>\s+/])

/** Returns which part of a line to replace. `isOnlyLine`: the selection is within this line. */
type LineEdit = (text: string, isOnlyLine: boolean) => { offset?: number; length: number; insert: string }

function changeLines(edit: LineEdit): MarkdownCommand {
  return (view) => {
    const { doc, selection } = view.state
    const lines = new Map<number, boolean>()
    for (const range of selection.ranges) {
      for (let offset = range.from; offset <= range.to; ) {
        const line = doc.lineAt(offset)
        lines.set(line.from, range.from >= line.from && range.to <= line.to)
        offset = line.to + 1
      }
    }
    const changes = [...lines].flatMap(([from, isOnlyLine]) => {
      const { offset = 0, length, insert } = edit(doc.lineAt(from).text, isOnlyLine)
      return length || insert ? [{ from: from + offset, to: from + offset + length, insert }] : []
    })
    if (changes.length > 0) {
      const changeSet = view.state.changes(changes)
      // Moves a caret at the start of the line behind the new prefix.
      view.dispatch({
        changes: changeSet,
        selection: selection.map(changeSet, 1),
        userEvent: 'input.format',
        scrollIntoView: true,
      })
    }
    focusAfterClick(view)
    return changes.length > 0
  }
}

/** Removes the fences of the code block around the selection, or else adds fences around the selected lines. */
export const toggleCodeFence: MarkdownCommand = (view) => {
  const { doc, selection } = view.state
  const { from, to, anchor, head } = selection.main
  const first = doc.lineAt(from)
  const last = doc.lineAt(to)
  const block = findFencedCode(view.state, first.from, last.to)
  if (block) {
    view.dispatch({ changes: removeFences(doc, block), userEvent: 'input.format', scrollIntoView: true })
  } else {
    const followsBlankLine = first.number === 1 || doc.line(first.number - 1).text === ''
    const text = doc.sliceString(first.from, last.to)
    const fence = createFence(text)
    const opening = `${followsBlankLine ? '' : '\n'}${fence}\n`
    // Inside the fence, a block marker would be code, so it is moved below.
    const marker = findBlockMarkers(text).at(-1)
    const insert = `${opening}${stripBlockMarkers(text)}\n${fence}\n${marker ? `^${marker.blockId}\n` : ''}`
    const mapPosition = (position: number) =>
      first.from + opening.length + stripBlockMarkers(text.slice(0, position - first.from)).length
    view.dispatch({
      changes: { from: first.from, to: last.to, insert },
      selection: { anchor: mapPosition(anchor), head: mapPosition(head) },
      userEvent: 'input.format',
      scrollIntoView: true,
    })
  }
  focusAfterClick(view)
  return true
}

/** The fenced code block that contains these whole lines. */
function findFencedCode(state: EditorState, from: number, to: number): SyntaxNode | null {
  let block: SyntaxNode | null = null
  ensureSyntaxTree(state, to, maxParseTime)?.iterate({
    from,
    to,
    enter({ name, node }) {
      if (name !== 'FencedCode') return
      if (state.doc.lineAt(node.from).from <= from && to <= state.doc.lineAt(node.to).to) block = node
    },
  })
  return block
}

/** Keeps the list marker before the opening fence: the first line of code takes the place of the fence. */
function removeFences(doc: Text, block: SyntaxNode): ChangeSpec[] {
  const opening = doc.lineAt(block.from)
  const last = doc.lineAt(block.to)
  if (opening.number === last.number) return [{ from: block.from, to: opening.to }]
  const nextLine = doc.line(opening.number + 1)
  const indent = /^[ \t>]*/.exec(nextLine.text.slice(0, block.from - opening.from))?.[0].length ?? 0
  const changes = [{ from: block.from, to: nextLine.from + indent }]
  const [, closing] = block.getChildren('CodeMark')
  if (closing) {
    const from = Math.max(last.from, nextLine.from + indent)
    changes.push({ from, to: Math.min(last.to + 1, doc.length) })
  }
  return changes
}
