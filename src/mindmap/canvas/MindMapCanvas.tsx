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
import * as act from '../editor/operations'
import { type EditorState, primaryOf } from '../editor/state'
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
import { MindMapNodeToolbar, SeveralNodesBar } from '../nodes/MindMapNodeToolbar'
import { MindMapNodeView, type NodeActions } from '../nodes/MindMapNodeView'
import { MindMapLines } from './MindMapLines'
import { Minimap } from './Minimap'
import { useCanvasGestures } from './useCanvasGestures'
import { type CanvasView, minZoom, useCanvasView } from './view'
import '../texts'

interface MindMapCanvasProps {
  editor: MindMapEditor
  view: CanvasView
  isMinimapShown: boolean
  isSpaceHeld: RefObject<boolean>
  /** Fits the map into the view. Also called by the button in the header. */
  fit: RefObject<(persists: boolean) => void>
}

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
  const mode = layoutOf(document)
  // The layout doesn't depend on the view, so moving the map doesn't recalculate it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only the root of the document matters
  const layout = useMemo(() => computeMindMapLayout(document, focusId, mode), [root, focusId, mode])
  const canvas = useRef<HTMLElement>(null)
  const world = useRef<HTMLDivElement>(null)
  const [dropTarget, setDropTarget] = useState<string | null>(null)

  const { marquee, isPanning, handlers } = useCanvasGestures({
    canvas,
    view,
    isSpaceHeld,
    onFrame: (frame) => editor.run(act.select(...(frame ? nodesIn(frame) : []))),
  })
  const nodesIn = (frame: Box) =>
    layout.nodes
      .filter(
        ({ x, y, width, height }) =>
          x <= frame.x + frame.width && x + width >= frame.x && y <= frame.y + frame.height && y + height >= frame.y,
      )
      .map(({ id }) => id)

  useTransform(world, view)
  useEditedInPlace(view, layout, editingId)
  useFitting(canvas, view, layout, isValidViewport(document.viewport) && document.viewport.userSet, fit)
  useEffect(() => canvas.current?.focus({ preventScroll: true }), [])
  useMatchInSight(view, layout, search)
  useEditedInSight(view, layout, editingId)

  const actions = useNodeActions(editor, view, setDropTarget, t)
  const press = useLongPress((_x, _y, target) => {
    const id =
      target instanceof Element && target.closest('[data-mindmap-node-id]')?.getAttribute('data-mindmap-node-id')
    if (id && editor.canWrite) editor.run(act.startEditing(id))
  })

  const selected = new Set(selection)
  const matches = new Set(search?.results)
  const current = search?.results[search.at]
  const primary = layout.byId.get(primaryOf({ selection }) ?? '')
  const Bar = selection.length > 1 ? SeveralNodesBar : MindMapNodeToolbar
  return (
    <section
      ref={canvas}
      // Receives the focus instead of the last pressed button.
      tabIndex={-1}
      {...handlers}
      {...press}
      data-swipe-blocker="mindmap-canvas"
      data-mindmap-style={nodeStyleOf(document)}
      className={clsx(
        // `clip` instead of `hidden`, because the browser would scroll to a field outside of the canvas.
        'mindmap-canvas relative min-w-0 flex-1 overflow-clip outline-none',
        isPanning ? 'cursor-grabbing' : isRelating ? 'cursor-crosshair' : 'cursor-default',
      )}
    >
      <div ref={world} className="absolute top-0 left-0 origin-top-left">
        <MindMapLines layout={layout} relations={document.relations} boundaries={document.boundaries} />
        {layout.nodes.map((node) => (
          <MindMapNodeView
            key={node.id}
            node={node}
            selected={selected.has(node.id)}
            isEditing={editingId === node.id}
            match={node.id === current ? 'current' : matches.has(node.id) ? 'match' : undefined}
            isDropTarget={dropTarget === node.id}
            canWrite={editor.canWrite}
            isOnTheLeft={node.parent !== null && node.x < node.parent.x}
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
        <Bar key={primary.id + selection.length} editor={editor} view={view} node={primary} layout={layout} />
      )}
    </section>
  )
}

/** Sets the transform directly, so that moving the map doesn't render components. */
function useTransform(world: RefObject<HTMLElement | null>, view: CanvasView): void {
  useLayoutEffect(() => {
    const apply = () => {
      const { x, y, zoom } = view.get()
      if (world.current) world.current.style.transform = `translate(${x}px, ${y}px) scale(${zoom})`
    }
    apply()
    return view.subscribe(apply)
  }, [world, view])
}

/**
 * Fits the map into the view until the user moves it: completely, or at a readable size around the root. The button in the
 * header always shows it completely.
 */
function useFitting(
  canvas: RefObject<HTMLElement | null>,
  view: CanvasView,
  { nodes }: MindMapLayoutResult,
  isStored: boolean,
  fit: RefObject<(persists: boolean) => void>,
): void {
  useLayoutEffect(() => {
    fit.current = (persists) => {
      const size = view.size()
      const [root] = nodes
      if (size.width === 0 || size.height === 0 || !root) return
      const options = { padding: Math.min(120, size.width / 8), minZoom: minReadableZoom, maxZoom: 1 }
      const readable = fitViewportToNodes(nodes, size, options)
      const isWhole = readable.zoom > minReadableZoom
      const whole = { padding: 24, minZoom, maxZoom: minReadableZoom }
      if (persists) {
        view.set({ ...(isWhole ? readable : fitViewportToNodes(nodes, size, whole)), userSet: true }, { persists })
      } else view.set(isWhole ? readable : withRootInSight(readable, root, size))
    }
    if (!isStored && !view.get().userSet) fit.current(false)
  }, [fit, view, nodes, isStored])

  const opened = useRef(nodes)
  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    const measure = () => {
      const isFirst = view.size().width === 0
      view.resize({ width: element.clientWidth, height: element.clientHeight })
      const isLost = isFirst && isFromOtherScreen(view) && !isRootInSight(view, opened.current)
      if (!view.get().userSet || isLost) fit.current(false)
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [canvas, view, fit])
}

/** Moves the view as little as necessary to show the root. */
function withRootInSight(viewport: MindMapViewport, root: Box, size: Size): MindMapViewport {
  const { x, y, zoom } = viewport
  const room = size.width / 8
  function moved(start: number, length: number, whole: number, edge: number): number {
    return clamp(start, edge, whole - edge - length) - start
  }
  return {
    ...viewport,
    x: x + moved(x + root.x * zoom, root.width * zoom, size.width, room),
    y: y + moved(y + root.y * zoom, root.height * zoom, size.height, size.height / 4),
  }
}

/** Whether a view was saved on a screen of another size. Views without a width are treated as those of a desktop. */
function isFromOtherScreen(view: CanvasView): boolean {
  const here = view.size().width
  const { width } = view.get()
  return width === undefined ? here < 600 : Math.abs(width - here) > here / 4
}

function isRootInSight(view: CanvasView, [root]: readonly Box[]): boolean {
  const { x, y, zoom } = view.get()
  const { width, height } = view.size()
  if (!root) return true
  const [left, top] = [x + root.x * zoom, y + root.y * zoom]
  return left >= 0 && top >= 0 && left + root.width * zoom <= width && top + root.height * zoom <= height
}

/** Moves the view to a match when the user steps through the results, but not after edits. */
function useMatchInSight(view: CanvasView, layout: MindMapLayoutResult, search: EditorState['search']): void {
  const steps = search?.steps
  // biome-ignore lint/correctness/useExhaustiveDependencies: only stepping moves the view
  useEffect(() => {
    const node = layout.byId.get(search?.results[search.at] ?? '')
    if (node) view.centerOn(node.x + node.width / 2, node.y + node.height / 2, { persists: false })
  }, [steps])
}

/** Keeps the edited node in place when changes by others move the layout. */
function useEditedInPlace(view: CanvasView, layout: MindMapLayoutResult, editingId: string | null): void {
  const last = useRef<MindMapLayoutNode>(null)
  useLayoutEffect(() => {
    const node = (editingId !== null && layout.byId.get(editingId)) || null
    const before = last.current
    last.current = node
    if (!node || before === node || before?.id !== node.id) return
    const { x, y, zoom } = view.get()
    view.set({ x: x + (before.x - node.x) * zoom, y: y + (before.y - node.y) * zoom, zoom, userSet: true })
  }, [view, layout, editingId])
}

/** Brings the edited node into view, also when the on-screen keyboard reduces the canvas. */
function useEditedInSight(view: CanvasView, layout: MindMapLayoutResult, editingId: string | null): void {
  const height = useCanvasView(view, ({ size }) => size().height)
  // biome-ignore lint/correctness/useExhaustiveDependencies: typing doesn't move the view
  useLayoutEffect(() => {
    const node = editingId !== null && layout.byId.get(editingId)
    if (node && height > 0) view.bringInSight(node)
  }, [view, editingId, height])
}

function useNodeActions(
  editor: MindMapEditor,
  view: CanvasView,
  setDropTarget: (id: string | null) => void,
  t: TFunction,
): NodeActions {
  return useMemo(() => {
    let dragged: string | null = null
    const mayDropOn = (id: string) => {
      const { selection } = editor.getState()
      const isOneOfMany = selection.length > 1 && dragged && selection.includes(dragged) && selection.includes(id)
      return dragged !== null && dragged !== id && !isOneOfMany
    }
    const endDrag = () => {
      dragged = null
      setDropTarget(null)
    }
    return {
      click: (id, { ctrlKey, metaKey, shiftKey }) => {
        if (editor.getState().relation) editor.run(act.handleRelationClick(id))
        else editor.run(ctrlKey || metaKey || shiftKey ? act.toggleSelected(id) : act.select(id))
      },
      edit: (id) => editor.run(act.startEditing(id)),
      fold: (id) => editor.look(act.toggleNodeCollapse(id)),
      type: editor.type,
      commit: editor.commit,
      writeChild: (id) => {
        editor.commit()
        editor.run(act.addChildNode(id, t('mindMap.newNode')))
      },
      grow: view.bringInSight,
      startResize: (id, width, event) => startResize(editor, view, id, width, event),
      dragStart: (id, event: DragEvent) => {
        event.stopPropagation()
        if (!editor.getState().selection.includes(id)) editor.run(act.select(id))
        dragged = id
        event.dataTransfer.effectAllowed = 'move'
        event.dataTransfer.setData('text/plain', id)
      },
      dragOver: (id, event: DragEvent) => {
        if (!mayDropOn(id)) {
          setDropTarget(null)
          return
        }
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        setDropTarget(id)
      },
      drop: (id, event: DragEvent) => {
        event.preventDefault()
        event.stopPropagation()
        if (dragged && dragged !== id) editor.run(act.moveNodesByDrop(dragged, id))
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
  const firstWidth = findNodeById(editor.getState().document.root, id)?.width
  let last = clampMindMapNodeWidth(width)

  function move(now: globalThis.PointerEvent): void {
    if (now.pointerId !== pointerId) return
    const next = clampMindMapNodeWidth(width + (now.clientX - startX) / zoom)
    if (next !== last) editor.run(act.resizeNode(id, next))
    last = next
  }

  function end(now: globalThis.PointerEvent): void {
    if (now.pointerId !== pointerId) return
    listening.abort()
    if (last === clampMindMapNodeWidth(width)) return
    // Others may have changed the map since the drag started.
    const { document } = editor.getState()
    const root = updateNodeById(document.root, id, (node) => ({ ...node, width: firstWidth }))
    editor.record({ ...document, root })
  }

  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('pointermove', move, { signal })
  window.addEventListener('pointerup', end, { signal })
  window.addEventListener('pointercancel', end, { signal })
}
