import type { EditorState, Extension, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'

/*
 * Keeps block markers when text is moved within a note by cutting and pasting, although the clipboard doesn't contain
 * them. This way, links to the blocks remain valid.
 */

interface Cut {
  view: EditorView
  shown: string
  whole: string
  /** Without a selection, the whole line is cut, and pasted above the line of the caret. */
  isLine: boolean
}

let cut: Cut | null = null

export const withoutMarkers = (text: string) => stripBlockMarkerTokens(stripBlockMarkers(text))

/**
 * The last marker of text pasted directly before other text. It is inserted when a line break separates the two, and
 * immediately for whole lines.
 */
let pasted: { view: EditorView; marker: string; isLine: boolean; end?: number } | null = null

export const rememberCuts: Extension = EditorView.updateListener.of(({ view, transactions }) => {
  for (const transaction of transactions) {
    if (transaction.isUserEvent('delete.cut')) remember(view, transaction)
    if (pasted?.view === view && transaction.docChanged) followPasted(pasted, transaction)
  }
})

function followPasted(passage: NonNullable<typeof pasted>, { changes, newSelection }: Transaction): void {
  const { view, marker, isLine, end } = passage
  if (end === undefined) {
    passage.end = newSelection.main.head
    if (isLine) changes.iterChanges((_from, _to, _start, next) => addMarker(view, next - 1, marker))
    return
  }
  passage.end = changes.mapPos(end, -1)
  changes.iterChanges((from, _to, start, _end, inserted) => {
    if (from !== end) return
    pasted = null
    if (inserted.lines > 1 && inserted.line(1).length === 0) addMarker(view, start, marker)
  })
}

function addMarker(view: EditorView, lineEnd: number, marker: string): void {
  pasted = null
  // The editor is still processing the previous change.
  queueMicrotask(() => {
    if (view.state.sliceDoc(lineEnd, lineEnd + 1) === '\n')
      view.dispatch({ changes: { from: lineEnd, insert: marker } })
  })
}

function remember(view: EditorView, { startState, changes }: Transaction): void {
  const passages: string[] = []
  const { head, empty } = startState.selection.main
  const line = startState.doc.lineAt(head)
  let isLine = false
  changes.iterChangedRanges((from, to) => {
    passages.push(startState.sliceDoc(from, to))
    isLine = empty && from === line.from && to >= line.to && to <= line.to + 1
  })
  const [whole = '', other] = passages
  const hasMarkers = other === undefined && whole.includes('^blk_')
  cut = hasMarkers ? { view, shown: withoutMarkers(whole).trimEnd(), whole: whole.trimEnd(), isLine } : null
}

/** Restores the markers of cut text before it is pasted. Within a line, they would belong to other text. */
export function withCutMarkers(text: string, state: EditorState): string {
  const content = text.trimEnd()
  if (!cut || cut.view.state !== state || cut.shown !== content) return stripBlockMarkerTokens(text)
  const { doc, selection } = state
  const { from, to } = selection.main
  const before = doc.sliceString(doc.lineAt(from).from, from)
  const after = withoutMarkers(doc.sliceString(to, doc.lineAt(to).to))
  const marker = /[ \t]*\^blk_[\w-]+$/.exec(cut.whole)?.[0]
  const isLine = cut.isLine && selection.main.empty
  const isBegun = isLine || !before.trim() || text.startsWith('\n')
  const isThere = findBlockMarkers(cut.whole).some(({ blockId }) => doc.toString().includes(blockId))
  if (!isBegun || isThere) return stripBlockMarkerTokens(text)
  if (!isLine && (!after.trim() || text.endsWith('\n'))) return cut.whole + text.slice(content.length)
  if (marker) pasted = { view: cut.view, marker, isLine }
  return cut.whole.slice(0, cut.whole.length - (marker?.length ?? 0)) + text.slice(content.length)
}
