/*
 * Finds the table row whose lower edge is near the mouse, shows a handle there and turns a drag
 * into the row's `height` attribute. Outside a drag, pointer moves only look for a row, at most
 * once per frame. Pressing the button on the handle fills `drag`, and from then on moves change
 * the height without history. Releasing it puts the old height back and sets the final one as a
 * single step to undo. Whether `drag` is null decides how the move, mouse and release handlers
 * act.
 */
import { Plugin, PluginKey, Selection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

const handleHeight = 12
const minRowHeight = 24
/** In pixels: distance below a row's lower edge at which it can still be dragged. */
const hitMargin = 4

/** Lets the user resize a table row by dragging its lower edge with the mouse. A finger there scrolls, or sets the caret. */
export function createTableRowResizePlugin(): Plugin {
  return new Plugin({ key: new PluginKey('tableRowResize'), view: (view) => new RowResizer(view) })
}

/**
 * Measurements from the start of the drag, in viewport pixels. `rowPosition` isn't updated
 * afterwards, so `setRowHeight` looks up the node there each time and ignores anything but a table
 * row.
 */
interface Drag {
  rowPosition: number
  startY: number
  renderedHeight: number
  top: number
  /** The node's height before the drag, restored by one undo; null if it had none. */
  heightAttribute: number | null
}

/**
 * One instance belongs to one editor view. `row` is the row last found near the pointer, and
 * `drag` exists only while the button is held.
 */
class RowResizer {
  private readonly handle = createBar('tiptap-row-resize-handle')
  private readonly guide = createBar('tiptap-row-resize-guide')
  private readonly abortController = new AbortController()
  private row: HTMLTableRowElement | null = null
  private drag: Drag | null = null
  private pointer = { x: 0, y: 0 }
  /**
   * Id of the requested animation frame, or 0 if none is waiting.
   */
  private frame = 0

  /**
   * Listens on the window so that a drag continues outside the editor, and in the capture phase so
   * that presses arrive here before the editor's own handlers. The shared signal removes all
   * listeners at once.
   */
  constructor(private readonly view: EditorView) {
    const { signal } = this.abortController
    window.addEventListener('pointermove', this.onMove, { signal, passive: true })
    window.addEventListener('pointerdown', this.onDown, { signal, capture: true })
    window.addEventListener('mousedown', this.onMouseDown, { signal, capture: true })
    window.addEventListener('pointerup', this.onUp, { signal, capture: true })
  }

  destroy() {
    this.abortController.abort()
    cancelAnimationFrame(this.frame)
    this.handle.remove()
    this.guide.remove()
    // The class is on the page's body, which outlives the editor, so a drag cut short must remove
    // it here.
    if (this.drag) document.body.classList.remove('is-resizing-row')
  }

  private readonly onMove = (event: PointerEvent) => {
    if (event.pointerType !== 'mouse') return
    this.pointer = { x: event.clientX, y: event.clientY }
    if (this.drag) this.resize(this.drag)
    else if (!this.frame && this.view.editable) this.frame = requestAnimationFrame(this.updateHandle)
  }

  /** Shows the handle while the pointer is near a row's lower edge. */
  private readonly updateHandle = () => {
    this.frame = 0
    this.row = this.findRowNear()
    this.handle.hidden = !this.row
    if (!this.row) return
    const rowRect = this.row.getBoundingClientRect()
    // The handle's offsets count from this element, so the handle has to be its child.
    const parent = (this.view.dom.offsetParent as HTMLElement | null) ?? document.body
    if (this.handle.parentElement !== parent) parent.append(this.handle)
    const parentRect = parent.getBoundingClientRect()
    // Converts viewport to parent coordinates: with a row bottom at 300, a parent top at 100 and a
    // scroll offset of 50, `top` is 300 - 6 - 100 + 50 = 244.
    setPosition(this.handle, {
      top: rowRect.bottom - handleHeight / 2 - parentRect.top + parent.scrollTop,
      left: rowRect.left - parentRect.left + parent.scrollLeft,
      width: rowRect.width,
    })
  }

  /** The row whose lower edge is near the pointer. Just below that edge, the pointer is already in the next row. */
  private findRowNear(): HTMLTableRowElement | null {
    const { x, y } = this.pointer
    // With an edge at 200 and the pointer at 203, the first probe hits the next row, whose own
    // edge is usually too far away. The second, at 199, finds the row above with a distance of -3,
    // which is within -4 to 18.
    for (const pointY of [y, y - hitMargin]) {
      const row = this.elementAt(x, pointY)?.closest('tr')
      if (!row || !this.view.dom.contains(row)) continue
      const distance = row.getBoundingClientRect().bottom - y
      if (distance >= -hitMargin && distance <= handleHeight + 6) return row
    }
    return null
  }

  private elementAt(x: number, y: number): Element | undefined {
    // Skips the handle, which lies over the row and would otherwise be found instead of it.
    return document.elementsFromPoint(x, y).find((element) => element !== this.handle)
  }

  private readonly onDown = (event: PointerEvent) => {
    const { view } = this
    // A finger reaches the cell below the handle that the mouse has left there.
    if (event.pointerType !== 'mouse') this.handle.hidden = true
    if (event.pointerType !== 'mouse' || event.button !== 0 || !view.editable) return
    const { clientX: x, clientY: y } = event
    this.pointer = { x, y }
    // Searches again at once, as the handle may still be where an earlier frame put it.
    this.updateHandle()
    const { row } = this
    if (!row) return
    const handleRect = this.handle.getBoundingClientRect()
    if (x < handleRect.left || x > handleRect.right || y < handleRect.top - 2 || y > handleRect.bottom + 2) return
    const rowPosition = findRowPosition(view, row)
    if (rowPosition === null) return
    const { top, bottom, height } = row.getBoundingClientRect()
    const table = row.closest('table')?.getBoundingClientRect()
    // Read from the document, not measured: a row without a set height must get null back.
    const heightAttribute = view.state.doc.nodeAt(rowPosition)?.attrs.height ?? null
    this.drag = { rowPosition, startY: y, renderedHeight: height, top, heightAttribute }
    this.handle.hidden = true
    document.body.append(this.guide)
    this.guide.hidden = false
    setPosition(this.guide, { top: bottom - 1, left: table?.left ?? 0, width: table?.width ?? window.innerWidth })
    document.body.classList.add('is-resizing-row')
  }

  /** Keeps the caret and the selection during a drag. */
  private readonly onMouseDown = (event: MouseEvent) => {
    // The browser sends mousedown after pointerdown, so `drag` is already set if the press was on
    // the handle.
    if (!this.drag) return
    event.preventDefault()
    event.stopPropagation()
  }

  private resize(drag: Drag) {
    // The guide stops where the row reaches its minimum: for a row top at 100 it never goes above
    // 123px.
    this.guide.style.top = `${Math.max(this.pointer.y, drag.top + minRowHeight) - 1}px`
    this.setRowHeight(drag, this.getDraggedHeight(drag), false)
  }

  private readonly onUp = (event: PointerEvent) => {
    const { drag } = this
    if (!drag) return
    this.drag = null
    this.pointer = { x: event.clientX, y: event.clientY }
    this.guide.hidden = true
    document.body.classList.remove('is-resizing-row')
    // Restores the old height without history first, so that undo returns to it.
    this.setRowHeight(drag, drag.heightAttribute, false)
    // Only vertical movement counts. A release at the starting height is a click, which sets the
    // caret since `onMouseDown` has blocked the editor's own handling.
    if (event.clientY === drag.startY) setCaretAtPointer(this.view, event)
    else this.setRowHeight(drag, this.getDraggedHeight(drag), true)
  }

  private getDraggedHeight({ startY, renderedHeight }: Drag): number {
    // A row of 40 pixels dragged from 200 to 230 becomes 70; dragged to 170 it would be 10, so it
    // gets 24.
    return Math.round(Math.max(minRowHeight, renderedHeight + this.pointer.y - startY))
  }

  private setRowHeight({ rowPosition }: Drag, height: number | null, isUndoable: boolean) {
    const { state } = this.view
    const row = state.doc.nodeAt(rowPosition)
    // An unchanged height dispatches nothing, which also keeps empty steps out of the history.
    if (row?.type.name !== 'tableRow' || row.attrs.height === height || !this.view.editable) return
    this.view.dispatch(state.tr.setNodeAttribute(rowPosition, 'height', height).setMeta('addToHistory', isUndoable))
  }
}

/** For a click on an edge that resizes nothing. */
export function setCaretAtPointer(view: EditorView, { clientX: left, clientY: top }: MouseEvent): void {
  const { doc, tr } = view.state
  // Outside the text, `posAtCoords` gives null and the selection's current head is used.
  const $pos = doc.resolve(view.posAtCoords({ left, top })?.pos ?? tr.selection.head)
  // Searches forward if a node follows the position, otherwise backward.
  view.dispatch(tr.setSelection(Selection.near($pos, $pos.nodeAfter ? 1 : -1)))
  view.focus()
}

function findRowPosition(view: EditorView, row: HTMLTableRowElement): number | null {
  // Takes the document position one pixel inside the row's corner and walks outwards to the
  // nearest `tableRow`, so in nested tables the inner row wins. `before` gives the position at
  // which `nodeAt` returns that row.
  const { left, top } = row.getBoundingClientRect()
  const inside = view.posAtCoords({ left: left + 1, top: top + 1 })
  if (!inside) return null
  const position = view.state.doc.resolve(inside.pos)
  for (let depth = position.depth; depth > 0; depth -= 1) {
    if (position.node(depth).type.name === 'tableRow') return position.before(depth)
  }
  return null
}

function createBar(className: string): HTMLElement {
  const element = document.createElement('div')
  element.className = className
  // Stays hidden and outside the page until it is first needed.
  element.hidden = true
  return element
}

function setPosition(element: HTMLElement, box: { top: number; left: number; width: number }): void {
  for (const side of ['top', 'left', 'width'] as const) element.style[side] = `${box[side]}px`
}
