/*
 * Finds block markers, hides them and corrects edits that would part a marker from its text. One
 * state field holds their positions and decorations, and the other functions depend on it being
 * installed. A transaction filter looks up markers in the state before an edit, maps them through
 * the changes and appends corrections to the same transaction. Key bindings and clipboard filters
 * handle moving past markers, deleting forward and copying.
 */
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
import { removeMarkers, restoreCutMarkers, trackCuts } from './cutMarkers'

/* Hides block markers and keeps them at the end of their text, also while lines are typed, split and joined. */

const lineClass = 'cm-sorna-internal-block-marker-line'
const hiddenLine = Decoration.line({ class: lineClass })
const hiddenText = Decoration.replace({})

/**
 * The ranges steer editing and, for a marker on its own line, include the line break before it.
 * The decorations only hide, and cover such a marker as a whole line.
 */
interface Markers {
  ranges: RangeSet<typeof hiddenText>
  decorations: DecorationSet
}

const noMarkers: Markers = { ranges: RangeSet.empty, decorations: Decoration.none }

/** The positions of markers. They are only searched again after changes near a marker or a code fence. */
const markersField = StateField.define<Markers>({
  create: ({ doc }) => readMarkers(doc),
  update(markers, { docChanged, changes, startState, newDoc }) {
    if (!docChanged) return markers
    let isStale = false
    const ranges = markers.ranges.size > 0 ? markers.ranges.map(changes) : markers.ranges
    changes.iterChangedRanges((fromA, toA, fromB, toB) => {
      if (isStale) return
      const before = startState.doc.lineAt(fromA)
      const old = startState.doc.sliceString(before.from, startState.doc.lineAt(toA).to)
      const first = newDoc.lineAt(fromB)
      const last = newDoc.lineAt(toB)
      const text = newDoc.sliceString(first.from, last.to)
      const fencePattern = /^[ \t]{0,3}(?:`{3}|~{3})/m
      // A changed fence can alter what counts as code far below the edit, beyond the lines
      // compared here.
      if (fencePattern.test(old) || fencePattern.test(text)) isStale = true
      const count = countMarkers(text)
      const oldCount = countMarkers(old)
      if (count === 0 && oldCount === 0) return
      let unchanged = 0
      // Starts one position early, because the range of a marker on its own line begins at the
      // preceding line break.
      ranges.between(Math.max(0, first.from - 1), last.to, (from, to) => {
        const isWhole = /^\s*\^blk_[\w-]+[ \t]*$/.test(newDoc.sliceString(from, to))
        // The last condition leaves out a marker that ends on the line above and is found only
        // because of the early start.
        if (isWhole && newDoc.lineAt(to).to === to && to > first.from) unchanged += 1
      })
      const isOneLine = first.number === last.number && startState.doc.lineAt(toA).number === before.number
      // Mapped positions are good enough only if the edit stayed within one line and its markers
      // survived whole. Typing a letter before a line's single marker makes all three counts 1, so
      // nothing is read again.
      if (unchanged !== count || oldCount !== count || !isOneLine) isStale = true
    })
    return isStale ? readMarkers(newDoc) : { ranges, decorations: markers.decorations.map(changes) }
  },
  provide: (field) => EditorView.decorations.from(field, ({ decorations }) => decorations),
})

/**
 * Ranges that merely touch hidden text count as visible: with a marker starting at 8, 5 to 8 is
 * visible and 5 to 9 isn't.
 */
export function isVisible(state: EditorState, from: number, to: number): boolean {
  let isHidden = false
  state.field(markersField).ranges.between(from, to, (start, end) => {
    isHidden ||= start < to && from < end
  })
  return !isHidden
}

function readMarkers(doc: Text, text = hasMarkers(doc) ? doc.toString() : ''): Markers {
  const found = findBlockMarkers(text)
  if (found.length === 0) return noMarkers
  function getMarkerRange({ from, kind, to }: BlockMarker) {
    if (kind === 'inline') return hiddenText.range(from, to)
    // On the first line there is no line break to include, so the range starts at 0.
    return hiddenText.range(Math.max(0, from - 1), doc.lineAt(from).to)
  }
  return {
    ranges: RangeSet.of(found.map(getMarkerRange), true),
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

/**
 * Splitting at n occurrences gives n + 1 pieces.
 */
const countMarkers = (text: string) => text.split('^blk_').length - 1

/** Moves the caret out of hidden text to the visible end of the line. */
function keepSelectionVisible({ startState, newSelection }: Transaction): TransactionSpec | null {
  const previous = startState.selection.main.head
  function toVisible(position: number): number {
    // The start state's positions fit the new selection because the filter calls this only when
    // the document is unchanged.
    const markerRange = findMarker(startState, position)
    if (!markerRange || position === markerRange.from) return position
    // Take "abc", a marker line and "def", with the marker range from 3 to 10. A caret going from
    // 2 to 6 lands at 11, the start of "def"; one coming up from 12 lands at 3, the end of "abc".
    const isOwnLine = startState.doc.lineAt(markerRange.to).from > markerRange.from
    // Moving down from the line above skips a hidden line.
    return isOwnLine && previous <= markerRange.from && previous >= startState.doc.lineAt(markerRange.from).from
      ? Math.min(markerRange.to + 1, startState.doc.length)
      : markerRange.from
  }
  const ranges = newSelection.ranges.map(({ anchor, head }) =>
    EditorSelection.range(toVisible(anchor), toVisible(head)),
  )
  const isSame = ranges.every((range, index) => newSelection.ranges[index]?.eq(range))
  return isSame ? null : { selection: EditorSelection.create(ranges, newSelection.mainIndex) }
}

/** A marker including the preceding spaces or line break. */
interface MarkerRange {
  from: number
  to: number
}

/**
 * Both ends of a range count, so a caret at the visible end of a text finds the marker behind it.
 * Callers compare the position with the start of the range to tell the cases apart.
 */
function findMarker(state: EditorState, position: number): MarkerRange | null {
  let found: MarkerRange | null = null
  state.field(markersField).ranges.between(position, position, (from, to) => {
    if (from <= position && position <= to) found = { from, to }
  })
  return found
}

/** Returns changes that move markers back to the end of their text, and delete those whose text was deleted. */
function repairMarkers({ startState, changes, newDoc }: Transaction): ChangeSpec[] {
  const repairs: ChangeSpec[] = []
  // Keyed by position, so that a marker touched by several changes is repaired once.
  const changedMarkers = new Map<number, MarkerRange>()
  changes.iterChangedRanges((fromA, toA) => {
    // Widened to whole lines, because an edit anywhere in a line can affect the marker at its end.
    const from = startState.doc.lineAt(fromA).from
    startState.field(markersField).ranges.between(from, startState.doc.lineAt(toA).to, (markerFrom, markerTo) => {
      changedMarkers.set(markerFrom, { from: markerFrom, to: markerTo })
    })
  })
  for (const markerRange of changedMarkers.values()) {
    const marker = startState.sliceDoc(markerRange.from, markerRange.to)
    const start = markerRange.from + marker.indexOf('^')
    // The opposite mapping sides keep text inserted directly before or behind the marker out of
    // its new range.
    const to = changes.mapPos(markerRange.to, -1)
    let from = changes.mapPos(start, 1)
    // A marker that was itself edited or deleted no longer matches and gets no repair.
    if (newDoc.sliceString(from, to) !== marker.trimStart()) continue
    const originalLine = newDoc.lineAt(changes.mapPos(markerRange.from, -1))
    const lineOfMarker = newDoc.lineAt(from)
    // A marker on its own line is normally one line below its text. For an inline one, Enter right
    // before it gives a difference of 1 and pulls it back up; Enter earlier in the text gives 0,
    // and it stays with the second half.
    const isPushedDown = lineOfMarker.number - originalLine.number > (marker.startsWith('\n') ? 1 : 0)
    // The Enter command removes one space after the caret; another may remain.
    const before = marker.charAt(marker.indexOf('^') - 1)
    const isSpaceKept = changes.mapPos(start - 1, 1) === from - 1 && newDoc.sliceString(from - 1, from) === before
    // The marker is inserted again with its own space or line break, so the old one has to go with
    // it.
    if (before && isSpaceKept) from -= 1
    const rest = newDoc.sliceString(to, lineOfMarker.to)
    const hadText = startState.sliceDoc(startState.doc.lineAt(markerRange.from).from, markerRange.from).trim() !== ''
    const hasText = newDoc.sliceString(originalLine.from, from).trim() !== ''
    if (isPushedDown) repairs.push({ from, to }, { from: originalLine.to, insert: marker })
    else if (rest.trim()) {
      repairs.push({ from, to })
      // Joining "a" and "b", each with a marker, puts two on one line. The first is dropped, and
      // the one behind "b" stays for the joined text.
      if (!rest.includes('^blk_')) repairs.push({ from: lineOfMarker.to, insert: marker })
    } else if (hadText && !hasText) repairs.push({ from, to })
  }
  return repairs
}

/** Identifies changes by others. Correcting markers in these would make the texts differ. */
export const remoteChangePredicate = Facet.define<(transaction: Transaction) => boolean>()

/** Whether a change needs no correction: undo, redo, and changes by others or by the program. */
function needsNoRepair(transaction: Transaction): boolean {
  return (
    transaction.startState.facet(remoteChangePredicate).some((isRemote) => isRemote(transaction)) ||
    transaction.isUserEvent('undo') ||
    transaction.isUserEvent('redo') ||
    transaction.annotation(Transaction.addToHistory) === false
  )
}

const repairFilter = EditorState.transactionFilter.of((transaction) => {
  if (transaction.startState.field(markersField).ranges.size === 0 || needsNoRepair(transaction)) return transaction
  if (!transaction.docChanged) {
    const selection = transaction.selection && keepSelectionVisible(transaction)
    return selection ? [transaction, selection] : transaction
  }
  const repairs = repairMarkers(transaction)
  // Repairs are positions in the document after the user's change, hence sequential. Being part of
  // the same transaction, they are undone together with it.
  return repairs.length > 0 ? [transaction, { changes: repairs, sequential: true }] : transaction
})

/** Initializes the markers from the complete text, which is faster for long texts. */
export const initMarkers = (text: string): Extension => markersField.init(({ doc }) => readMarkers(doc, text))

export const hiddenBlockMarkers: Extension = [
  markersField,
  repairFilter,
  EditorView.baseTheme({ [`.${lineClass}`]: { display: 'none' } }),
  Prec.high(
    keymap.of([
      { key: 'ArrowRight', run: (view) => moveOverMarker(view, false), shift: (view) => moveOverMarker(view, true) },
      { key: 'Delete', run: deleteNextLineBreak },
    ]),
  ),
  // Applies to copying, cutting and dragging.
  EditorView.clipboardOutputFilter.of(removeMarkers),
  EditorView.clipboardInputFilter.of(restoreCutMarkers),
  trackCuts,
]

/** Moves the caret over a marker and the following line break in one step. */
function moveOverMarker({ state, dispatch }: EditorView, isExtending: boolean): boolean {
  const { head, anchor, empty } = state.selection.main
  const markerRange = state.selection.ranges.length === 1 && (empty || isExtending) ? findMarker(state, head) : null
  // Applies only at the visible end of the text. With nothing behind the marker, false leaves the
  // key to other bindings.
  if (!markerRange || markerRange.from !== head || markerRange.to >= state.doc.length) return false
  const next = markerRange.to + 1
  dispatch(state.update({ selection: { anchor: isExtending ? anchor : next, head: next }, scrollIntoView: true }))
  return true
}

function deleteNextLineBreak({ state, dispatch }: EditorView): boolean {
  const { head, empty } = state.selection.main
  const markerRange = empty && !state.readOnly && state.selection.ranges.length === 1 ? findMarker(state, head) : null
  // Without a marker the left side is undefined, which never equals the caret position, so this
  // covers both cases.
  if (markerRange?.from !== head) return false
  if (markerRange.to < state.doc.length) {
    // Deletes the line break behind the marker and spares the marker itself. The filter then sees
    // the joined line and repairs it.
    dispatch(state.update({ changes: { from: markerRange.to, to: markerRange.to + 1 }, userEvent: 'delete.forward' }))
  }
  // Also true at the end of the document, where nothing is deleted: the key counts as handled, so
  // no later binding can delete into the marker.
  return true
}
