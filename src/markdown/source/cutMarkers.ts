import type { EditorState, Extension, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'

/*
 * The clipboard holds the words alone. Whoever moves a passage by cutting it and pasting it elsewhere in the note moves its
 * blocks all the same: links to them go on leading there.
 */

let cut: { view: EditorView; shown: string; whole: string } | null = null

export const withoutMarkers = (text: string) => stripBlockMarkerTokens(stripBlockMarkers(text))

/** The last marker of a passage that was pasted right before other words: it follows once a line break parts the two. */
let pasted: { view: EditorView; marker: string; end?: number } | null = null

export const rememberCuts: Extension = EditorView.updateListener.of(({ view, transactions }) => {
  for (const transaction of transactions) {
    if (transaction.isUserEvent('delete.cut')) remember(view, transaction)
    if (pasted?.view === view && transaction.docChanged) followPasted(pasted, transaction)
  }
})

function followPasted(passage: NonNullable<typeof pasted>, { changes, newSelection }: Transaction): void {
  const { view, marker, end } = passage
  if (end === undefined) {
    passage.end = newSelection.main.head
    return
  }
  passage.end = changes.mapPos(end, -1)
  changes.iterChanges((from, _to, start, _end, inserted) => {
    if (from !== end) return
    pasted = null
    if (inserted.lines < 2 || inserted.line(1).length > 0) return
    // The editor is still at the line break.
    queueMicrotask(() => {
      if (view.state.sliceDoc(start, start + 1) === '\n') view.dispatch({ changes: { from: start, insert: marker } })
    })
  })
}

function remember(view: EditorView, { startState, changes }: Transaction): void {
  const passages: string[] = []
  changes.iterChangedRanges((from, to) => passages.push(startState.sliceDoc(from, to)))
  const [whole = '', other] = passages
  const hasMarkers = other === undefined && whole.includes('^blk_')
  cut = hasMarkers ? { view, shown: withoutMarkers(whole).trimEnd(), whole: whole.trimEnd() } : null
}

/** What is about to be pasted, with the markers that it had. Within a line, they would belong to other words. */
export function withCutMarkers(text: string, state: EditorState): string {
  const words = text.trimEnd()
  if (!cut || cut.view.state !== state || cut.shown !== words) return stripBlockMarkerTokens(text)
  const { doc, selection } = state
  const { from, to } = selection.main
  const before = doc.sliceString(doc.lineAt(from).from, from)
  const after = withoutMarkers(doc.sliceString(to, doc.lineAt(to).to))
  const isBegun = !before.trim() || text.startsWith('\n')
  const isThere = findBlockMarkers(cut.whole).some(({ blockId }) => doc.toString().includes(blockId))
  if (!isBegun || isThere) return stripBlockMarkerTokens(text)
  if (!after.trim() || text.endsWith('\n')) return cut.whole + text.slice(words.length)
  const marker = /[ \t]*\^blk_[\w-]+$/.exec(cut.whole)?.[0]
  if (marker) pasted = { view: cut.view, marker }
  return cut.whole.slice(0, cut.whole.length - (marker?.length ?? 0)) + text.slice(words.length)
}
