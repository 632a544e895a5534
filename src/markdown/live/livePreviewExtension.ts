import { syntaxTree } from '@codemirror/language'
import {
  EditorSelection,
  type EditorState,
  type Extension,
  Prec,
  type Range,
  RangeSet,
  type SelectionRange,
  StateField,
  type Transaction,
} from '@codemirror/state'
import { Decoration, type DecorationSet, EditorView, keymap, WidgetType } from '@codemirror/view'
import { findScroller } from '../source/sourceStateTransfer'
import type { BlockPortals } from './blockPortals'
import { findClickPosition } from './clickPosition'
import { type LiveBlock, liveBlocksFrom, maxLookahead } from './liveBlocks'

/* Live preview: renders every block that doesn't contain the selection. An edit only updates the blocks around it. */

interface LiveState {
  blocks: DecorationSet
  /** The blocks without a selection, which are rendered. */
  rendered: DecorationSet
  parsedTo: number
}

const maxDocument = 350_000
/** Number of characters before an edit that it may affect, for example by underlining a heading. */
const lookbehind = 500
const emptyState: LiveState = { blocks: Decoration.none, rendered: Decoration.none, parsedTo: 0 }
/** The deletion of selected lines when an input method begins to replace them. */
const compositionEvent = 'input.compositionstart'
const interactiveElements = 'input, button, a, video, audio, iframe, summary'
const lineHeight = 26
const lineLength = 90

export function livePreview(portals: BlockPortals): Extension {
  function createDecoration({ from, to, markdown }: LiveBlock): Range<Decoration> {
    return Decoration.replace({ widget: new BlockWidget(markdown, portals), block: true }).range(from, to)
  }

  function create(state: EditorState): LiveState {
    if (state.doc.length > maxDocument) return emptyState
    const blocks = RangeSet.of(Array.from(liveBlocksFrom(state, 0), createDecoration))
    return { blocks, rendered: withoutSelected(blocks, state), parsedTo: syntaxTree(state).length }
  }

  const field = StateField.define<LiveState>({
    create,
    update(live, transaction) {
      const { docChanged, selection, reconfigured, startState, state } = transaction
      const tree = syntaxTree(state)
      const hasParsedMore = tree !== syntaxTree(startState)
      if (!docChanged && !selection && !reconfigured && !hasParsedMore) return live
      if (state.doc.length > maxDocument) return emptyState
      if (startState.doc.length > maxDocument) return create(state)
      const blocks = docChanged || hasParsedMore ? updateBlocks(live, transaction, createDecoration) : live.blocks
      // Chrome would put composed text at the wrong place if blocks before it were rendered now.
      const isComposing = transaction.isUserEvent(compositionEvent)
      const rendered = isComposing ? live.rendered.map(transaction.changes) : withoutSelected(blocks, state)
      return { blocks, rendered, parsedTo: tree.length }
    },
    provide: (field) => EditorView.decorations.from(field, ({ rendered }) => rendered),
  })
  /** Moves the caret, or the end of the selection, into rendered blocks, which the editor would skip. */
  const moveIntoBlock = (isForward: boolean, isSelecting: boolean) => (view: EditorView) => {
    const { state } = view
    const { main, ranges } = state.selection
    const line = state.doc.lineAt(main.head)
    const next = line.number + (isForward ? 1 : -1)
    if (ranges.length > 1 || !(main.empty || isSelecting) || next < 1 || next > state.doc.lines) return false
    const { from, to } = state.doc.line(next)
    let isRendered = false
    state.field(field).rendered.between(from, to, () => {
      isRendered = true
      return false
    })
    // A wrapped line has several rows.
    const target = isRendered ? view.moveVertically(main, isForward).head : main.head
    if (!isRendered || (target !== main.head && target >= line.from && target <= line.to)) return false
    const head = Math.min(from + main.head - line.from, to)
    const anchor = isSelecting ? main.anchor : head
    view.dispatch({ selection: { anchor, head }, scrollIntoView: true, userEvent: 'select' })
    return true
  }
  const keys = Prec.high(
    keymap.of([
      { key: 'ArrowDown', run: moveIntoBlock(true, false), shift: moveIntoBlock(true, true) },
      { key: 'ArrowUp', run: moveIntoBlock(false, false), shift: moveIntoBlock(false, true) },
    ]),
  )
  const updateTargets = EditorView.updateListener.of(({ docChanged, view }) => docChanged && portals.updateSoon(view))
  return [field, keys, typeOverLines, furtherClicks, updateTargets]
}

/**
 * Replaces or deletes selected lines. The browser would do it in the DOM, and the editor reads that back without the line
 * breaks between rendered blocks.
 */
const typeOverLines = [
  EditorView.domEventHandlers({
    beforeinput({ inputType, data }, view) {
      // "Delete" in a menu. On touch devices, also iPads with a mouse, it may be a key, which the editor handles itself.
      const isDeletion = inputType.startsWith('deleteContent') && navigator.maxTouchPoints === 0
      const text = isDeletion ? '' : inputType === 'insertText' && data
      if (typeof text !== 'string' || !hasSelectedLines(view.state)) return false
      const userEvent = isDeletion ? 'delete.selection' : 'input.type'
      view.dispatch(view.state.replaceSelection(text), { userEvent, scrollIntoView: true })
      return true
    },
  }),
  // Before the editor does the same, which would render blocks at once.
  EditorView.domEventObservers({
    compositionstart(_, view) {
      if (hasSelectedLines(view.state)) view.dispatch(view.state.replaceSelection(''), { userEvent: compositionEvent })
    },
  }),
]

const hasSelectedLines = ({ doc, selection: { main } }: EditorState) => doc.lineAt(main.from).to < main.to

/**
 * The latest press on a rendered block, and the caret that it has set. Firefox may not count it as a first click, because
 * its element is replaced, and moves the caret at the second one.
 */
let blockPress = { time: Number.NEGATIVE_INFINITY, x: 0, y: 0, caret: 0 }
/** Milliseconds between two presses. */
const doubleClickTime = 500

/** Before the other styles, one of which selects the line at the mouse. */
const furtherClicks = Prec.high(
  EditorView.mouseSelectionStyle.of((view, event) => {
    const { clientX: x, clientY: y, timeStamp } = event
    const isSecond = timeStamp - blockPress.time < doubleClickTime && Math.hypot(x - blockPress.x, y - blockPress.y) < 5
    const clicks = Math.max(event.detail, isSecond ? 2 : 1)
    let range = findClicked(view.state, clicks, isSecond ? blockPress.caret : undefined)
    const position = view.posAtCoords({ x, y }, false)
    if (clicks < 2 || (!isSecond && position >= range.from && position <= range.to)) return null
    return {
      get: () => EditorSelection.create([range]),
      update({ changes }) {
        range = range.map(changes)
      },
    }
  }),
)

/**
 * What a double or triple click selects: the word or line at the caret. The first click has shown the source of its
 * block, so that other text may be below the mouse.
 */
function findClicked(state: EditorState, clicks: number, caret = state.selection.main.head): SelectionRange {
  const position = Math.min(caret, state.doc.length)
  if (clicks === 2) return state.wordAt(position) ?? EditorSelection.cursor(position)
  const { from, to } = state.doc.lineAt(position)
  return EditorSelection.range(from, to)
}

type CreateDecoration = (block: LiveBlock) => Range<Decoration>

function updateBlocks(
  live: LiveState,
  { changes, docChanged, startState, state }: Transaction,
  createDecoration: CreateDecoration,
): DecorationSet {
  let blocks = live.blocks.map(changes)
  if (docChanged) {
    let [from, to] = [state.doc.length, 0]
    let isFarReaching = false
    changes.iterChangedRanges((oldFrom, oldTo, newFrom, newTo) => {
      from = Math.min(from, newFrom)
      to = Math.max(to, newTo)
      isFarReaching ||= /[$<]/.test(linesAround(startState, oldFrom, oldTo) + linesAround(state, newFrom, newTo))
    })
    blocks = updateRange(blocks, state, from - (isFarReaching ? maxLookahead : lookbehind), to, createDecoration)
  }
  const parsedTo = changes.mapPos(live.parsedTo)
  if (syntaxTree(state).length <= parsedTo) return blocks
  return updateRange(blocks, state, parsedTo - lookbehind, state.doc.length, createDecoration)
}

function linesAround({ doc }: EditorState, from: number, to: number): string {
  return doc.sliceString(doc.lineAt(from).from, doc.lineAt(to).to)
}

/** Updates the blocks from the change up to the first unchanged block after it. */
function updateRange(
  blocks: DecorationSet,
  state: EditorState,
  from: number,
  changedTo: number,
  createDecoration: CreateDecoration,
): DecorationSet {
  let start = Math.max(0, from)
  blocks.between(start, start, (blockFrom) => {
    start = Math.min(start, blockFrom)
  })
  const add: Range<Decoration>[] = []
  let end = Math.max(syntaxTree(state).length, changedTo + 1)
  for (const block of liveBlocksFrom(state, start)) {
    const existing = findSame(blocks, block)
    if (existing && block.from > changedTo) {
      end = block.from
      break
    }
    // An existing decoration keeps its measured height.
    add.push(existing ?? createDecoration(block))
    end = Math.max(end, block.to + 1)
  }
  return blocks.update({ filter: (at) => at < start || at >= end, filterFrom: start, filterTo: end, add })
}

function findSame(blocks: DecorationSet, { from, to, markdown }: LiveBlock): Range<Decoration> | undefined {
  let same: Range<Decoration> | undefined
  blocks.between(from, to, (knownFrom, knownTo, decoration) => {
    if (knownFrom !== from || knownTo !== to || decoration.spec.widget.markdown !== markdown) return
    same = decoration.range(from, to)
    return false
  })
  return same
}

/** Removes blocks with a selection. In read-only notes, only non-empty selections (search matches) count. */
function withoutSelected(blocks: DecorationSet, { selection, readOnly }: EditorState): DecorationSet {
  let rendered = blocks
  for (const { from, to, empty } of selection.ranges) {
    if (readOnly && empty) continue
    rendered = rendered.update({ filter: () => false, filterFrom: from, filterTo: to })
  }
  return rendered
}

export class BlockWidget extends WidgetType {
  height = 0

  constructor(
    readonly markdown: string,
    private readonly portals: BlockPortals,
  ) {
    super()
  }

  override eq({ markdown }: BlockWidget): boolean {
    return markdown === this.markdown
  }

  override get estimatedHeight(): number {
    return this.height || estimateHeight(this.markdown)
  }

  override toDOM(view: EditorView): HTMLElement {
    const element = document.createElement('div')
    element.className = 'cm-live-preview-block'
    element.style.minHeight = `${this.estimatedHeight}px`
    element.addEventListener('mousedown', (event) => {
      if (event.button !== 0 || view.state.readOnly || (event.target as Element).closest(interactiveElements)) return
      event.preventDefault()
      if (event.detail > 1) {
        view.dispatch({ selection: findClicked(view.state, event.detail) })
        return
      }
      const anchor = findClickPosition(view.state, element, event)
      blockPress = { time: event.timeStamp, x: event.clientX, y: event.clientY, caret: anchor }
      // The source has other line heights. The clicked line stays under the mouse, so a double click selects its word.
      const top = findScroller(view)?.getBoundingClientRect().top ?? 0
      const yMargin = event.clientY - top - view.defaultLineHeight / 2
      view.dispatch({ selection: { anchor }, effects: EditorView.scrollIntoView(anchor, { y: 'start', yMargin }) })
      view.focus()
    })
    this.portals.add(element, this, view)
    return element
  }

  override updateDOM(element: HTMLElement, view: EditorView): boolean {
    this.portals.add(element, this, view)
    return true
  }

  override destroy(element: HTMLElement): void {
    this.portals.remove(element)
  }
}

function estimateHeight(markdown: string): number {
  const lines = markdown.split('\n').reduce((sum, { length }) => sum + Math.max(1, Math.ceil(length / lineLength)), 0)
  return lines * lineHeight + 4
}
