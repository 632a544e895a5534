import { EditorSelection, type SelectionRange } from '@codemirror/state'
import type { EditorView } from '@codemirror/view'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'
import { clamp } from '@/lib/clamp'

/**
 * A formatting command of the toolbar, the selection bubble, the shortcuts and the slash menu. It edits the source in
 * one undo step, focuses the editor, and returns whether it changed something.
 */
export type MarkdownCommand = (view: EditorView) => boolean

const task = /^[-*+] \[[ xX]\]\s+/
const bullet = /^[-*+]\s+/
const number = /^\d+\.\s+/
const quote = '> '
/** Syntax of quotes, headings, lists and tasks at the start of a line. Inline formatting begins after it. */
const blockMarks = /^(?:[ \t]*(?:>|(?:#{1,6}|[-*+]|\d+[.)])(?=[ \t])))*[ \t]*(?:\[[ xX]\][ \t]+)?/

/** Focuses the editor after the click on a button has been handled. */
export function focusLater(view: EditorView): void {
  queueMicrotask(() => {
    if (view.dom.isConnected) view.focus()
  })
}

export const toggleBold = toggleWrap('**')
export const toggleItalic = toggleWrap('*')
export const toggleStrikethrough = toggleWrap('~~')
export const toggleUnderline = toggleWrap('<u>', '</u>')
export const toggleInlineCode = toggleWrap('`')

/** Adds delimiters around each selected range, or removes them. */
function toggleWrap(before: string, after = before): MarkdownCommand {
  return (view) => {
    const { state } = view
    function unwrap(range: SelectionRange, outer: { from: number; to: number }) {
      const from = outer.from
      const to = outer.to - before.length - after.length
      return {
        changes: [
          { from: outer.from, to: outer.from + before.length },
          { from: outer.to - after.length, to: outer.to },
        ],
        range: range.empty ? EditorSelection.cursor(from) : EditorSelection.range(from, to),
      }
    }
    const change = state.changeByRange((range) => {
      const { to } = range
      const line = state.doc.lineAt(range.from)
      const start = line.from + (blockMarks.exec(line.text)?.[0].length ?? 0)
      const from = range.from < start && start < to ? start : range.from
      const text = state.sliceDoc(from, to)
      const left = state.sliceDoc(line.from, from)
      const right = state.sliceDoc(to, state.doc.lineAt(to).to)
      if (endsWithMark(left, before) && startsWithMark(right, after)) {
        return unwrap(range, { from: from - before.length, to: to + after.length })
      }
      // While typing formatted text, the second press moves the caret behind the closing delimiter.
      if (range.empty && startsWithMark(right, after) && isOpen(left, before, after)) {
        return { range: EditorSelection.cursor(to + after.length) }
      }
      const holdsMarks = text.length >= before.length + after.length
      if (holdsMarks && startsWithMark(text, before) && endsWithMark(text, after)) return unwrap(range, { from, to })
      return {
        changes: [
          { from, insert: before },
          { from: to, insert: after },
        ],
        range: EditorSelection.range(from + before.length, to + before.length),
      }
    })
    view.dispatch(change, { userEvent: 'input.format', scrollIntoView: true })
    focusLater(view)
    return true
  }
}

/** Whether the text ends with the delimiter. In a run of asterisks, pairs are bold and a remaining one is italic. */
function endsWithMark(text: string, mark: string): boolean {
  if (!text.endsWith(mark)) return false
  return !/^\*+$/.test(mark) || hasMark(/\**$/.exec(text)?.[0].length ?? 0, mark)
}

const hasMark = (stars: number, mark: string) => (mark.length === 1 ? stars % 2 === 1 : stars >= 2)

function startsWithMark(text: string, mark: string): boolean {
  if (!text.startsWith(mark)) return false
  return !/^\*+$/.test(mark) || hasMark(/^\**/.exec(text)?.[0].length ?? 0, mark)
}

/** Whether the last opening delimiter before the caret isn't closed. */
function isOpen(left: string, before: string, after: string): boolean {
  if (before !== after) return left.lastIndexOf(before) > left.lastIndexOf(after)
  const marks = /^\*+$/.test(before)
    ? (left.match(/\*+/g) ?? []).filter(({ length }) => hasMark(length, before)).length
    : left.split(before).length - 1
  return marks % 2 === 1
}

export function setHeadingPrefix(level: number): MarkdownCommand {
  const depth = Number.isFinite(level) ? clamp(Math.trunc(level), 1, 6) : 1
  return toggleLinePrefix(`${'#'.repeat(depth)} `, [/^#{1,6}\s+/])
}

/**
 * Toggles a prefix on the selected lines. The same prefix is removed, and others that match `patterns` are replaced.
 * List items keep their indentation.
 */
function toggleLinePrefix(prefix: string, patterns: readonly RegExp[]): MarkdownCommand {
  return changeLines((text, isAlone) => {
    // Empty lines between selected paragraphs get no prefix, except in quotes.
    if (!isAlone && prefix !== quote && !stripBlockMarkerTokens(text).trim()) return { length: 0, insert: '' }
    const depth = /^[ \t]*/.exec(text)?.[0].length ?? 0
    const found = patterns.map((pattern) => pattern.exec(text.slice(depth))?.[0]).find((match) => match !== undefined)
    return { at: found ? depth : 0, length: found?.length ?? 0, insert: found === prefix ? '' : prefix }
  })
}

export const removeHeadingPrefix = changeLines((text) => ({
  length: /^#{1,6}(?:\s+|$)/.exec(text)?.[0].length ?? 0,
  insert: '',
}))

export const toggleMarkdownBulletList = toggleLinePrefix('- ', [task, bullet, number])
export const toggleMarkdownOrderedList = toggleLinePrefix('1. ', [number, bullet])
export const toggleMarkdownTaskList = toggleLinePrefix('- [ ] ', [task, bullet, number])
export const toggleMarkdownBlockquote = toggleLinePrefix(quote, [/^>\s+/])

/** Returns which part of a line to replace. `isAlone`: the selection is within this line. */
type LineEdit = (text: string, isAlone: boolean) => { at?: number; length: number; insert: string }

function changeLines(edit: LineEdit): MarkdownCommand {
  return (view) => {
    const { doc, selection } = view.state
    const lines = new Map<number, boolean>()
    for (const range of selection.ranges) {
      for (let at = range.from; at <= range.to; ) {
        const line = doc.lineAt(at)
        lines.set(line.from, range.from >= line.from && range.to <= line.to)
        at = line.to + 1
      }
    }
    const changes = [...lines].flatMap(([from, isAlone]) => {
      const { at = 0, length, insert } = edit(doc.lineAt(from).text, isAlone)
      return length || insert ? [{ from: from + at, to: from + at + length, insert }] : []
    })
    if (changes.length > 0) {
      const set = view.state.changes(changes)
      // Moves a caret at the start of the line behind the new prefix.
      view.dispatch({ changes: set, selection: selection.map(set, 1), userEvent: 'input.format', scrollIntoView: true })
    }
    focusLater(view)
    return changes.length > 0
  }
}

/** Adds a code fence around the selected lines, or removes it if the selection includes both fences. */
export const toggleCodeFence: MarkdownCommand = (view) => {
  const { doc, selection } = view.state
  const first = doc.lineAt(selection.main.from)
  const last = doc.lineAt(selection.main.to)
  if (first.number !== last.number && first.text.startsWith('```') && last.text.startsWith('```')) {
    view.dispatch({
      changes: [
        { from: first.from, to: first.to + 1 },
        last.to < doc.length
          ? { from: last.from, to: last.to + 1 }
          : { from: Math.max(last.from, first.to + 1), to: last.to },
      ],
      userEvent: 'input.format',
    })
  } else {
    const isApart = first.number === 1 || doc.line(first.number - 1).text === ''
    const opening = `${isApart ? '' : '\n'}\`\`\`\n`
    const text = doc.sliceString(first.from, last.to)
    // Inside the fence, a block marker would be code, so it is moved below.
    const marker = findBlockMarkers(text).at(-1)
    const insert = `${opening}${stripBlockMarkers(text)}\n\`\`\`\n${marker ? `^${marker.blockId}\n` : ''}`
    view.dispatch({
      changes: { from: first.from, to: last.to, insert },
      selection: { anchor: first.from + opening.length },
      userEvent: 'input.format',
      scrollIntoView: true,
    })
  }
  focusLater(view)
  return true
}
