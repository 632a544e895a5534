import {
  type ChangeSpec,
  EditorSelection,
  EditorState,
  type Extension,
  Facet,
  Prec,
  RangeSet,
  StateField,
  type Text,
  Transaction,
  type TransactionSpec,
} from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, keymap } from '@codemirror/view'
import { type BlockMarker, findBlockMarkers } from '@/content/blockMarkers'
import { rememberCuts, withCutMarkers, withoutMarkers } from './cutMarkers'

/*
 * Hides block markers in the text and keeps them with the text before them: text typed at the visible end of a line is
 * inserted before the marker, line breaks after it, and joined lines keep one marker.
 */

const lineClass = 'cm-sorna-internal-block-marker-line'
const hiddenLine = Decoration.line({ class: lineClass })
const hiddenText = Decoration.replace({})

interface Markers {
  tails: RangeSet<typeof hiddenText>
  decorations: DecorationSet
}

const none: Markers = { tails: RangeSet.empty, decorations: Decoration.none }

/** The positions of markers. They are only searched again after changes near a marker or a code fence. */
const markersField = StateField.define<Markers>({
  create: ({ doc }) => readMarkers(doc),
  update(markers, { docChanged, changes, startState, newDoc }) {
    if (!docChanged) return markers
    let isStale = false
    const tails = markers.tails.size > 0 ? markers.tails.map(changes) : markers.tails
    changes.iterChangedRanges((fromA, toA, fromB, toB) => {
      if (isStale) return
      const before = startState.doc.lineAt(fromA)
      const old = startState.doc.sliceString(before.from, startState.doc.lineAt(toA).to)
      const first = newDoc.lineAt(fromB)
      const last = newDoc.lineAt(toB)
      const text = newDoc.sliceString(first.from, last.to)
      const mayFence = /^[ \t]{0,3}(?:`{3}|~{3})/m
      if (mayFence.test(old) || mayFence.test(text)) isStale = true
      const count = countMarkers(text)
      if (count === 0 && countMarkers(old) === 0) return
      let kept = 0
      tails.between(Math.max(0, first.from - 1), last.to, (from, to) => {
        const isWhole = /^\s*\^blk_[\w-]+[ \t]*$/.test(newDoc.sliceString(from, to))
        if (isWhole && newDoc.lineAt(to).to === to && to > first.from) kept += 1
      })
      if (kept !== count || first.number !== last.number || startState.doc.lineAt(toA).number !== before.number) {
        isStale = true
      }
    })
    return isStale ? readMarkers(newDoc) : { tails, decorations: markers.decorations.map(changes) }
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
})

export function isShown(state: EditorState, from: number, to: number): boolean {
  let isHidden = false
  state.field(markersField).tails.between(from, to, (start, end) => {
    isHidden ||= start < to && from < end
  })
  return !isHidden
}

function readMarkers(doc: Text, text = hasMarkers(doc) ? doc.toString() : ''): Markers {
  const found = findBlockMarkers(text)
  if (found.length === 0) return none
  function tailOf({ from, kind, to }: BlockMarker) {
    if (kind === 'inline') return hiddenText.range(from, to)
    return hiddenText.range(Math.max(0, from - 1), doc.lineAt(from).to)
  }
  return {
    tails: RangeSet.of(found.map(tailOf), true),
    decorations: Decoration.set(
      found.map(({ kind, from, to }) => (kind === 'line' ? hiddenLine.range(from) : hiddenText.range(from, to))),
    ),
  }
}

/** Whether the text contains markers. Checked line by line, which is faster than creating the whole text. */
function hasMarkers(doc: Text): boolean {
  for (const line of doc.iter()) if (line.includes('^blk_')) return true
  return false
}

const countMarkers = (text: string) => text.split('^blk_').length - 1

/** Moves the caret out of hidden text to the visible end of the line. */
function keepSelectionVisible({ startState, newSelection }: Transaction): TransactionSpec | null {
  const previous = startState.selection.main.head
  function clip(position: number): number {
    const tail = tailAt(startState, position)
    if (!tail || position === tail.from) return position
    const isOwnLine = startState.doc.lineAt(tail.to).from > tail.from
    // Moving down from the line above skips a hidden line.
    return isOwnLine && previous <= tail.from && previous >= startState.doc.lineAt(tail.from).from
      ? Math.min(tail.to + 1, startState.doc.length)
      : tail.from
  }
  const ranges = newSelection.ranges.map(({ anchor, head }) => EditorSelection.range(clip(anchor), clip(head)))
  const isSame = ranges.every((range, index) => newSelection.ranges[index]?.eq(range))
  return isSame ? null : { selection: EditorSelection.create(ranges, newSelection.mainIndex) }
}

/** A marker including the preceding spaces or line break. */
interface Tail {
  from: number
  to: number
}

function tailAt(state: EditorState, position: number): Tail | null {
  let found: Tail | null = null
  state.field(markersField).tails.between(position, position, (from, to) => {
    if (from <= position && position <= to) found = { from, to }
  })
  return found
}

/** Returns changes that move markers back to the end of their text, and delete those whose text was deleted. */
function repairMarkers({ startState, changes, newDoc }: Transaction): ChangeSpec[] {
  const repairs: ChangeSpec[] = []
  const touched = new Map<number, Tail>()
  changes.iterChangedRanges((fromA, toA) => {
    const from = startState.doc.lineAt(fromA).from
    startState.field(markersField).tails.between(from, startState.doc.lineAt(toA).to, (tailFrom, tailTo) => {
      touched.set(tailFrom, { from: tailFrom, to: tailTo })
    })
  })
  for (const tail of touched.values()) {
    const marker = startState.sliceDoc(tail.from, tail.to)
    const caret = tail.from + marker.indexOf('^')
    const to = changes.mapPos(tail.to, -1)
    let from = changes.mapPos(caret, 1)
    if (newDoc.sliceString(from, to) !== marker.trimStart()) continue
    const home = newDoc.lineAt(changes.mapPos(tail.from, -1))
    const lineOfMarker = newDoc.lineAt(from)
    const isPushedDown = lineOfMarker.number - home.number > (marker.startsWith('\n') ? 1 : 0)
    // The Enter command removes one space after the caret; another may remain.
    const before = marker.charAt(marker.indexOf('^') - 1)
    const isLeft = changes.mapPos(caret - 1, 1) === from - 1 && newDoc.sliceString(from - 1, from) === before
    if (before && isLeft) from -= 1
    const rest = newDoc.sliceString(to, lineOfMarker.to)
    const hadText = startState.sliceDoc(startState.doc.lineAt(tail.from).from, tail.from).trim() !== ''
    const hasText = newDoc.sliceString(newDoc.lineAt(from).from, from).trim() !== ''
    if (isPushedDown) repairs.push({ from, to }, { from: home.to, insert: marker })
    else if (rest.trim()) {
      repairs.push({ from, to })
      if (!rest.includes('^blk_')) repairs.push({ from: lineOfMarker.to, insert: marker })
    } else if (hadText && !hasText) repairs.push({ from, to })
  }
  return repairs
}

/** Identifies changes by others. Correcting markers in these would make the texts differ. */
export const remoteChangePredicate = Facet.define<(transaction: Transaction) => boolean>()

/** Whether a change needs no correction: undo, redo, and changes by others or by the program. */
function isOwnWriting(transaction: Transaction): boolean {
  return (
    transaction.startState.facet(remoteChangePredicate).some((isOthers) => isOthers(transaction)) ||
    transaction.isUserEvent('undo') ||
    transaction.isUserEvent('redo') ||
    transaction.annotation(Transaction.addToHistory) === false
  )
}

const guardMarkers = EditorState.transactionFilter.of((transaction) => {
  if (transaction.startState.field(markersField).tails.size === 0 || isOwnWriting(transaction)) return transaction
  if (!transaction.docChanged) {
    const selection = transaction.selection && keepSelectionVisible(transaction)
    return selection ? [transaction, selection] : transaction
  }
  const repairs = repairMarkers(transaction)
  return repairs.length > 0 ? [transaction, { changes: repairs, sequential: true }] : transaction
})

/** Initializes the markers from the complete text, which is faster for long texts. */
export const markersIn = (text: string): Extension => markersField.init(({ doc }) => readMarkers(doc, text))

export const blockMarkerSet: Extension = [
  markersField,
  guardMarkers,
  EditorView.baseTheme({ [`.${lineClass}`]: { display: 'none' } }),
  Prec.high(
    keymap.of([
      { key: 'ArrowRight', run: (view) => stepOver(view, false), shift: (view) => stepOver(view, true) },
      { key: 'Delete', run: deleteBreakBehind },
    ]),
  ),
  // Applies to copying, cutting and dragging.
  EditorView.clipboardOutputFilter.of(withoutMarkers),
  EditorView.clipboardInputFilter.of(withCutMarkers),
  rememberCuts,
]

/** Moves the caret over a marker and the following line break in one step. */
function stepOver({ state, dispatch }: EditorView, isExtending: boolean): boolean {
  const { head, anchor, empty } = state.selection.main
  const tail = state.selection.ranges.length === 1 && (empty || isExtending) ? tailAt(state, head) : null
  if (!tail || tail.from !== head || tail.to >= state.doc.length) return false
  const next = tail.to + 1
  dispatch(state.update({ selection: { anchor: isExtending ? anchor : next, head: next }, scrollIntoView: true }))
  return true
}

function deleteBreakBehind({ state, dispatch }: EditorView): boolean {
  const { head, empty } = state.selection.main
  const tail = empty && !state.readOnly && state.selection.ranges.length === 1 ? tailAt(state, head) : null
  if (tail?.from !== head) return false
  if (tail.to < state.doc.length) {
    dispatch(state.update({ changes: { from: tail.to, to: tail.to + 1 }, userEvent: 'delete.forward' }))
  }
  return true
}
