import type { EditorState, Extension, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'

/*
 * Keeps block markers when text is moved within a note by cutting and pasting, although the clipboard doesn't contain
 * them. This way, links to the blocks remain valid.
 */

interface CutText {
  view: EditorView
  visibleText: string
  fullText: string
  /** Without a selection, the whole line is cut, and pasted above the line of the caret. */
  isWholeLine: boolean
}

let cut: CutText | null = null

export const removeMarkers = (text: string) => stripBlockMarkerTokens(stripBlockMarkers(text))

/** The last marker of pasted text. It is inserted when a line break separates it from the text behind. */
let pendingMarker: { view: EditorView; marker: string; isWholeLine: boolean; end?: number } | null = null

export const trackCuts: Extension = EditorView.updateListener.of(({ view, transactions }) => {
  for (const transaction of transactions) {
    if (transaction.isUserEvent('delete.cut')) storeCut(view, transaction)
    if (pendingMarker?.view === view && transaction.docChanged) trackPendingMarker(pendingMarker, transaction)
  }
})

function trackPendingMarker(pending: NonNullable<typeof pendingMarker>, { changes, newSelection }: Transaction): void {
  const { view, marker, isWholeLine, end } = pending
  if (end === undefined) {
    pending.end = newSelection.main.head
    if (isWholeLine) changes.iterChanges((_from, _to, _start, toB) => addMarker(view, toB - 1, marker))
    return
  }
  pending.end = changes.mapPos(end, -1)
  changes.iterChanges((from, _to, start, _end, inserted) => {
    if (from !== end) return
    pendingMarker = null
    if (inserted.lines > 1 && inserted.line(1).length === 0) addMarker(view, start, marker)
  })
}

function addMarker(view: EditorView, lineEnd: number, marker: string): void {
  pendingMarker = null
  // The editor is still processing the previous change.
  queueMicrotask(() => {
    if (view.state.sliceDoc(lineEnd, lineEnd + 1) === '\n')
      view.dispatch({ changes: { from: lineEnd, insert: marker } })
  })
}

function storeCut(view: EditorView, { startState, changes }: Transaction): void {
  const cutTexts: string[] = []
  const { head, empty } = startState.selection.main
  const line = startState.doc.lineAt(head)
  let isWholeLine = false
  changes.iterChangedRanges((from, to) => {
    cutTexts.push(startState.sliceDoc(from, to))
    isWholeLine = empty && from === line.from && to >= line.to && to <= line.to + 1
  })
  const [fullText = '', other] = cutTexts
  const hasMarkers = other === undefined && fullText.includes('^blk_')
  cut = hasMarkers
    ? {
        view,
        visibleText: removeMarkers(fullText).trimEnd(),
        fullText: fullText.trimEnd(),
        isWholeLine,
      }
    : null
}

/** Restores the markers of cut text before it is pasted. Within a line, they would belong to other text. */
export function restoreCutMarkers(text: string, state: EditorState): string {
  const content = text.trimEnd()
  if (!cut || cut.view.state !== state || cut.visibleText !== content) return stripBlockMarkerTokens(text)
  const { doc, selection } = state
  const { from, to } = selection.main
  const before = doc.sliceString(doc.lineAt(from).from, from)
  const after = removeMarkers(doc.sliceString(to, doc.lineAt(to).to))
  const marker = /[ \t]*\^blk_[\w-]+$/.exec(cut.fullText)?.[0]
  const isWholeLine = cut.isWholeLine && selection.main.empty
  const isAtBlockStart = isWholeLine || !before.trim() || text.startsWith('\n')
  const isIdInUse = findBlockMarkers(cut.fullText).some(({ blockId }) => doc.toString().includes(blockId))
  if (!isAtBlockStart || isIdInUse) return stripBlockMarkerTokens(text)
  if (!isWholeLine && (!after.trim() || text.endsWith('\n'))) return cut.fullText + text.slice(content.length)
  if (marker) pendingMarker = { view: cut.view, marker, isWholeLine }
  return cut.fullText.slice(0, cut.fullText.length - (marker?.length ?? 0)) + text.slice(content.length)
}
