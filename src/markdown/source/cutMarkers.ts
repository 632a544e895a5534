import type { EditorState, Extension, Transaction } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { findBlockMarkers, stripBlockMarkers, stripBlockMarkerTokens } from '@/content/blockMarkers'

/*
 * The clipboard holds the words alone. Whoever moves a passage by cutting it and pasting it elsewhere in the note moves its
 * blocks all the same: links to them go on leading there.
 */

let cut: { view: EditorView; shown: string; whole: string } | null = null

export const withoutMarkers = (text: string) => stripBlockMarkerTokens(stripBlockMarkers(text))

export const rememberCuts: Extension = EditorView.updateListener.of(({ view, transactions }) => {
  for (const transaction of transactions) if (transaction.isUserEvent('delete.cut')) remember(view, transaction)
})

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
  const isApart = (!before.trim() || text.startsWith('\n')) && (!after.trim() || text.endsWith('\n'))
  const isThere = findBlockMarkers(cut.whole).some(({ blockId }) => doc.toString().includes(blockId))
  return isApart && !isThere ? cut.whole + text.slice(words.length) : stripBlockMarkerTokens(text)
}
