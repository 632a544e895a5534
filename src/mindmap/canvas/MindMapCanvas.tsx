/*
 * Renders the mind map and turns clicks, drags and long presses into editor operations. The
 * document, selection and search come from the editor and yield a layout in map coordinates;
 * position and zoom are kept in `view`, outside of React state. Several hooks move that view: to
 * fit the map, to follow search matches and to keep the edited node in place and visible. They
 * share its `userSet` flag, which stops automatic fitting.
 */
import clsx from 'clsx'
import type { TFunction } from 'i18next'
import {
  type DragEvent,
  type PointerEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { clamp } from '@/lib/clamp'
import { useLongPress } from '@/ui/useLongPress'
import { layoutOf, type MindMapViewport, nodeStyleOf } from '../document'
import { type MindMapEditor, useEditor } from '../editor/createEditor'
import * as ops from '../editor/operations'
import { type EditorState, getPrimaryId } from '../editor/state'
import { findNodeById, updateNodeById } from '../editor/tree'
import type { Box, Size } from '../layout/bounds'
import {
  clampMindMapNodeWidth,
  computeMindMapLayout,
  fitViewportToNodes,
  isValidViewport,
  type MindMapLayoutNode,
  type MindMapLayoutResult,
} from '../layout/layout'
import { MindMapNodeToolbar, MultiSelectionToolbar } from '../nodes/MindMapNodeToolbar'
import { MindMapNodeView, type NodeActions } from '../nodes/MindMapNodeView'
import { type CanvasView, minZoom, useCanvasView } from './canvasView'
import { MindMapLines } from './MindMapLines'
import { Minimap } from './Minimap'
import { useCanvasGestures } from './useCanvasGestures'
import '../texts'

interface MindMapCanvasProps {
  editor: MindMapEditor
  view: CanvasView
  isMinimapShown: boolean
  isSpaceHeld: RefObject<boolean>
  /** Fits the map into the view. Also called by the button in the header. */
  fit: RefObject<(persists: boolean) => void>
}

/**
 * If the map would need a smaller zoom than this, the automatic fit shows the area around the root
 * instead of everything.
 */
const minReadableZoom = 0.6

export function MindMapCanvas({ editor, view, isMinimapShown, isSpaceHeld, fit }: MindMapCanvasProps) {
  const { t } = useTranslation()
  const document = useEditor(editor, ({ document }) => document)
  const selection = useEditor(editor, ({ selection }) => selection)
  const editingId = useEditor(editor, ({ editingId }) => editingId)
  const focusId = useEditor(editor, ({ focusId }) => focusId)
  const search = useEditor(editor, ({ search }) => search)
  const isRelating = useEditor(editor, (state) => state.relation !== null)
  const { root } = document
  const layoutMode = layoutOf(document)
  // The layout doesn't depend on the view, so moving the map doesn't recalculate it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the root of the document matters
  const layout = useMemo(() => computeMindMapLayout(document, focusId, layoutMode), [root, focusId, layoutMode])
  const canvas = useRef<HTMLElement>(null)
  const mapElement = useRef<HTMLDivElement>(null)
  const [dropTarget, setDropTarget] = useState<string | null>(null)

  // `onSelectBox` must not be called while rendering, because `findNodesIn` is declared further
  // down. Without a box, `select` is called with no ids.
  const { marquee, isPanning, handlers } = useCanvasGestures({
    canvas,
    view,
    isSpaceHeld,
    onSelectBox: (box) => editor.run(ops.select(...(box ? findNodesIn(box) : []))),
  })
  // Expects a box in map coordinates and finds nodes that it merely touches. A node from x 100 to
  // 220 matches a box from 200 to 300 if they also overlap vertically.
  const findNodesIn = (box: Box) =>
    layout.nodes
      .filter(
        ({ x, y, width, height }) =>
          x <= box.x + box.width && x + width >= box.x && y <= box.y + box.height && y + height >= box.y,
      )
      .map(({ id }) => id)

  // The order of these hooks matters, because layout effects run in the order of the calls. The
  // edited node is put back in place first, which sets `userSet`, so the fitting after it doesn't
  // override that position.
  useTransform(mapElement, view)
  useKeepEditedNodeInPlace(view, layout, editingId)
  useFitView(canvas, view, layout, isValidViewport(document.viewport) && document.viewport.userSet, fit)
  useEffect(() => canvas.current?.focus({ preventScroll: true }), [])
  useScrollToMatch(view, layout, search)
  useScrollToEditedNode(view, layout, editingId)

  const actions = useNodeActions(editor, view, setDropTarget, t)
  // A press outside of a node finds no id and does nothing.
  const longPressHandlers = useLongPress((_x, _y, target) => {
    const id =
      target instanceof Element && target.closest('[data-mindmap-node-id]')?.getAttribute('data-mindmap-node-id')
    if (id && editor.canWrite) editor.run(ops.startEditing(id))
  })

  const selected = new Set(selection)
  const matches = new Set(search?.results)
  const currentMatchId = search?.results[search.currentIndex]
  // Undefined if the selected node isn't part of the current layout; then no toolbar is shown.
  const primary = layout.byId.get(getPrimaryId({ selection }) ?? '')
  // The toolbar's key below combines the node and the number of selected nodes, so its state
  // starts afresh when either changes.
  const Toolbar = selection.length > 1 ? MultiSelectionToolbar : MindMapNodeToolbar
  return (
    <section
      ref={canvas}
      // Receives the focus instead of the last pressed button.
      tabIndex={-1}
      {...handlers}
      {...longPressHandlers}
      data-swipe-blocker="mindmap-canvas"
      data-mindmap-style={nodeStyleOf(document)}
      className={clsx(
        // `clip` instead of `hidden`, because the browser would scroll to a field outside of the canvas.
        'mindmap-canvas relative min-w-0 flex-1 overflow-clip outline-none',
        isPanning ? 'cursor-grabbing' : isRelating ? 'cursor-crosshair' : 'cursor-default',
      )}
    >
      <div ref={mapElement} className="absolute top-0 left-0 origin-top-left">
        <MindMapLines layout={layout} relations={document.relations} boundaries={document.boundaries} />
        {layout.nodes.map((node) => (
          <MindMapNodeView
            key={node.id}
            node={node}
            selected={selected.has(node.id)}
            isEditing={editingId === node.id}
            match={node.id === currentMatchId ? 'current' : matches.has(node.id) ? 'match' : undefined}
            isDropTarget={dropTarget === node.id}
            canWrite={editor.canWrite}
            isLeftOfParent={node.parent !== null && node.x < node.parent.x}
            actions={actions}
            t={t}
          />
        ))}
      </div>
      {marquee && (
        <div
          style={{ left: marquee.x, top: marquee.y, width: marquee.width, height: marquee.height }}
          className="pointer-events-none absolute border border-accent bg-accent/10"
        />
      )}
      {isMinimapShown && <Minimap layout={layout} view={view} />}
      {primary && editor.canWrite && editingId !== primary.id && !marquee && !isRelating && (
        <Toolbar key={primary.id + selection.length} editor={editor} view={view} node={primary} layout={layout} />
      )}
    </section>
  )
}

/** Sets the transform directly, so that moving the map doesn't render components. */
function useTransform(mapElement: RefObject<HTMLElement | null>, view: CanvasView): void {
  useLayoutEffect(() => {
    const apply = () => {
      const { x, y, zoom } = view.get()
      // The translation comes first and is therefore not scaled: a map point p appears at x + p *
      // zoom. With x = 40 and zoom 0.5, point 100 is at pixel 90. The calculations in the hooks
      // below rely on this and on the origin at the top left.
      if (mapElement.current) mapElement.current.style.transform = `translate(${x}px, ${y}px) scale(${zoom})`
    }
    // Subscribers are only told about later changes, so the current view has to be applied once
    // here.
    apply()
    return view.subscribe(apply)
  }, [mapElement, view])
}

/**
 * Fits the map into the view until the user moves it: completely, or at a readable size around the root. The button in
 * the header always shows it completely.
 */
function useFitView(
  canvas: RefObject<HTMLElement | null>,
  view: CanvasView,
  { nodes }: MindMapLayoutResult,
  isViewStored: boolean,
  fit: RefObject<(persists: boolean) => void>,
): void {
  // Has to stay before the effect that measures the canvas, since that one calls `fit.current`. It
  // runs again for new nodes, so that the map is refitted until the user has moved it.
  useLayoutEffect(() => {
    fit.current = (persists) => {
      const size = view.size()
      const [root] = nodes
      // Before the first measurement the size is 0, so fitting waits until `measure` calls it
      // again.
      if (size.width === 0 || size.height === 0 || !root) return
      // The padding shrinks with the canvas: 50 at a width of 400, 100 at 800, and 120 from 960
      // upwards.
      const options = { padding: Math.min(120, size.width / 8), minZoom: minReadableZoom, maxZoom: 1 }
      const readableView = fitViewportToNodes(nodes, size, options)
      // A zoom at the lower limit counts as not fitting, because the limit may be what stopped it
      // from getting smaller.
      const fitsReadably = readableView.zoom > minReadableZoom
      const wholeMapOptions = { padding: 24, minZoom, maxZoom: minReadableZoom }
      // A fit that persists falls back to the whole map at a smaller zoom and is marked as set by
      // the user. Otherwise the readable zoom is kept and the root is moved into view.
      if (persists) {
        view.set(
          { ...(fitsReadably ? readableView : fitViewportToNodes(nodes, size, wholeMapOptions)), userSet: true },
          { persists },
        )
      } else view.set(fitsReadably ? readableView : moveRootIntoView(readableView, root, size))
    }
    if (!isViewStored && !view.get().userSet) fit.current(false)
  }, [fit, view, nodes, isViewStored])

  // Keeps the nodes of the first render, so that the effect doesn't depend on `nodes` and set up a
  // new observer for every layout. They are needed for the first measurement.
  const initialNodes = useRef(nodes)
  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    const measure = () => {
      // Must be read before `resize`, which replaces the width of 0 that marks an unmeasured
      // canvas.
      const isFirst = view.size().width === 0
      view.resize({ width: element.clientWidth, height: element.clientHeight })
      // A stored view is given up only if it comes from a screen of another size and also doesn't
      // show the whole root.
      const isOutOfSight = isFirst && isFromOtherScreen(view) && !isRootInSight(view, initialNodes.current)
      if (!view.get().userSet || isOutOfSight) fit.current(false)
    }
    // The observer reports after the layout effects of this commit, but `useScrollToEditedNode`
    // already needs the size.
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [canvas, view, fit])
}

/** Moves the view as little as necessary to show the root. */
function moveRootIntoView(viewport: MindMapViewport, root: Box, size: Size): MindMapViewport {
  const { x, y, zoom } = viewport
  const margin = size.width / 8
  // Returns the distance to the nearest allowed position. With a canvas of 800, an edge of 100 and
  // a root of 150, the start may lie between 100 and 550: a start of 700 is shifted by -150, one
  // of 300 by 0.
  function getShift(start: number, length: number, canvasLength: number, edge: number): number {
    return clamp(start, edge, canvasLength - edge - length) - start
  }
  return {
    ...viewport,
    x: x + getShift(x + root.x * zoom, root.width * zoom, size.width, margin),
    y: y + getShift(y + root.y * zoom, root.height * zoom, size.height, size.height / 4),
  }
}

/** Whether a view was saved on a screen of another size. Views without a width are treated as those of a desktop. */
function isFromOtherScreen(view: CanvasView): boolean {
  const currentWidth = view.size().width
  const { width } = view.get()
  // Differences up to a quarter of the current width are tolerated. A view saved at 1200 still
  // belongs to a canvas of 1000 (200 against 250), but not to one of 900 (300 against 225).
  return width === undefined ? currentWidth < 600 : Math.abs(width - currentWidth) > currentWidth / 4
}

function isRootInSight(view: CanvasView, [root]: readonly Box[]): boolean {
  const { x, y, zoom } = view.get()
  const { width, height } = view.size()
  // Without nodes there is nothing to look for, so the view isn't considered out of sight.
  if (!root) return true
  const [left, top] = [x + root.x * zoom, y + root.y * zoom]
  return left >= 0 && top >= 0 && left + root.width * zoom <= width && top + root.height * zoom <= height
}

function useScrollToMatch(view: CanvasView, layout: MindMapLayoutResult, search: EditorState['search']): void {
  const steps = search?.stepCount
  // biome-ignore lint/correctness/useExhaustiveDependencies: only stepping moves the view
  useEffect(() => {
    // The effect also runs on mount and when the search ends. Without a match there is no node,
    // and the view stays where it is.
    const node = layout.byId.get(search?.results[search.currentIndex] ?? '')
    // Without `persists`, `centerOn` leaves `userSet` as it was, so an automatic fit may still
    // replace this position.
    if (node) view.centerOn(node.x + node.width / 2, node.y + node.height / 2, { persists: false })
  }, [steps])
}

/**
 * Typing can change the layout and thereby the node's position. The view is shifted by the
 * opposite amount before the browser paints, so the field doesn't jump.
 */
function useKeepEditedNodeInPlace(view: CanvasView, layout: MindMapLayoutResult, editingId: string | null): void {
  const last = useRef<MindMapLayoutNode>(null)
  useLayoutEffect(() => {
    const node = (editingId !== null && layout.byId.get(editingId)) || null
    const before = last.current
    last.current = node
    // A shift needs two layouts of the same node. When editing starts or moves to another node,
    // the position has just been recorded above and nothing is moved.
    if (!node || before === node || before?.id !== node.id) return
    const { x, y, zoom } = view.get()
    // Map distances are scaled to pixels: if the node moved from x 200 to 230 at zoom 0.5, the
    // view moves by -15.
    view.set({ x: x + (before.x - node.x) * zoom, y: y + (before.y - node.y) * zoom, zoom, userSet: true })
  }, [view, layout, editingId])
}

/** Brings the edited node into view, also when the on-screen keyboard reduces the canvas. */
function useScrollToEditedNode(view: CanvasView, layout: MindMapLayoutResult, editingId: string | null): void {
  // Reads just the height, so moving or zooming the map doesn't render the canvas through this
  // subscription.
  const height = useCanvasView(view, ({ size }) => size().height)
  // biome-ignore lint/correctness/useExhaustiveDependencies: typing doesn't move the view
  useLayoutEffect(() => {
    const node = editingId !== null && layout.byId.get(editingId)
    // With a height of 0 the canvas isn't measured yet; the effect runs again as soon as the
    // height is known.
    if (node && height > 0) view.bringInSight(node)
  }, [view, editingId, height])
}

function useNodeActions(
  editor: MindMapEditor,
  view: CanvasView,
  setDropTarget: (id: string | null) => void,
  t: TFunction,
): NodeActions {
  // The actions share `draggedId` through this closure. If a dependency changed during a drag, the
  // new actions wouldn't know the dragged node, so the dependencies have to be stable.
  return useMemo(() => {
    let draggedId: string | null = null
    const canDropOn = (id: string) => {
      const { selection } = editor.getState()
      // Selected nodes can't be dropped on each other. While "a" is dragged with "a" and "b"
      // selected, "b" refuses the drop and "c" accepts it.
      const isInSelection = selection.length > 1 && draggedId && selection.includes(draggedId) && selection.includes(id)
      return draggedId !== null && draggedId !== id && !isInSelection
    }
    const endDrag = () => {
      draggedId = null
      setDropTarget(null)
    }
    return {
      click: (id, { ctrlKey, metaKey, shiftKey }) => {
        // While a relation is being drawn, clicks go to it and leave the selection alone.
        if (editor.getState().relation) editor.run(ops.handleRelationClick(id))
        else editor.run(ctrlKey || metaKey || shiftKey ? ops.toggleSelected(id) : ops.select(id))
      },
      startEditing: (id) => editor.run(ops.startEditing(id)),
      toggleCollapsed: (id) => editor.runViewOperation(ops.toggleNodeCollapse(id)),
      changeText: editor.changeText,
      commit: editor.commit,
      commitAndAddChild: (id) => {
        editor.commit()
        editor.run(ops.addChildNode(id, t('mindMap.newNode')))
      },
      bringInSight: view.bringInSight,
      startResize: (id, width, event) => startResize(editor, view, id, width, event),
      dragStart: (id, event: DragEvent) => {
        event.stopPropagation()
        // Dragging a node outside of the selection selects it first; dragging a selected one keeps
        // the whole selection.
        if (!editor.getState().selection.includes(id)) editor.run(ops.select(id))
        draggedId = id
        event.dataTransfer.effectAllowed = 'move'
        // Some browsers don't start a drag without data. The handlers here use `draggedId`, as the
        // data can't be read during `dragover`.
        event.dataTransfer.setData('text/plain', id)
      },
      dragOver: (id, event: DragEvent) => {
        if (!canDropOn(id)) {
          setDropTarget(null)
          return
        }
        // Browsers refuse a drop unless this event is canceled, so the early return above is what
        // rejects a target.
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        setDropTarget(id)
      },
      drop: (id, event: DragEvent) => {
        event.preventDefault()
        event.stopPropagation()
        if (draggedId && draggedId !== id) editor.run(ops.moveNodesByDrop(draggedId, id))
        endDrag()
      },
      dragEnd: endDrag,
    }
  }, [editor, view, setDropTarget, t])
}

/** Resizes a node while the pointer is pressed. The whole drag is one undo step. */
function startResize(editor: MindMapEditor, view: CanvasView, id: string, width: number, event: PointerEvent): void {
  event.preventDefault()
  event.stopPropagation()
  const { clientX: startX, pointerId } = event
  const { zoom } = view.get()
  // May be undefined if the node has no width of its own; undoing then restores exactly that.
  const originalWidth = findNodeById(editor.getState().document.root, id)?.width
  let lastWidth = clampMindMapNodeWidth(width)

  function resize(pointerEvent: globalThis.PointerEvent): void {
    // Ignores other fingers that touch the screen during the drag.
    if (pointerEvent.pointerId !== pointerId) return
    // Calculated from the starting width instead of the last one, so errors don't add up. Pixels
    // become map units: 60 pixels at zoom 0.5 widen the node by 120.
    const next = clampMindMapNodeWidth(width + (pointerEvent.clientX - startX) / zoom)
    if (next !== lastWidth) editor.run(ops.resizeNode(id, next))
    lastWidth = next
  }

  function end(pointerEvent: globalThis.PointerEvent): void {
    if (pointerEvent.pointerId !== pointerId) return
    controller.abort()
    // A drag that ends at its starting width isn't recorded as a step.
    if (lastWidth === clampMindMapNodeWidth(width)) return
    // Others may have changed the map since the drag started.
    const { document } = editor.getState()
    // The recorded step is the current document with just this node's old width, so undoing the
    // resize keeps changes made elsewhere in the meantime.
    const root = updateNodeById(document.root, id, (node) => ({ ...node, width: originalWidth }))
    editor.recordStep({ ...document, root })
  }

  const controller = new AbortController()
  const { signal } = controller
  // Listening on the window lets the drag continue when the pointer leaves the node. Aborting the
  // controller removes all three listeners at once.
  window.addEventListener('pointermove', resize, { signal })
  window.addEventListener('pointerup', end, { signal })
  window.addEventListener('pointercancel', end, { signal })
}
