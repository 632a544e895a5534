/*
 * Computes where the nodes of a mind map are drawn. `computeMindMapLayout` builds a layout tree
 * from the document, which gives each node its size and subtree height, then places the nodes and
 * finally flattens the tree into nodes, edges and bounds. The heights have to exist before
 * placing, because stacking siblings reads them. Two further functions check a stored viewport and
 * fit one to placed nodes.
 */
import { clamp } from '@/lib/clamp'
import { mindMapMarkers } from '../appearance'
import type { MindMapDocument, MindMapLayout, MindMapNode, MindMapViewport } from '../document'
import { findNodeById } from '../editor/tree'
import { type Bounds, type FitOptions, fitViewportToBounds, getLayoutBounds, type Size } from './bounds'

export interface MindMapLayoutNode {
  id: string
  text: string
  x: number
  y: number
  width: number
  height: number
  /** 0 for the topmost node of the layout. */
  depth: number
  collapsed: boolean
  /** Only visible children. */
  children: MindMapLayoutNode[]
  parent: MindMapLayoutNode | null
  data: MindMapNode
  /** Cached, because the recursion needs it at each level. */
  subtreeHeight: number
}

interface MindMapEdge {
  from: MindMapLayoutNode
  to: MindMapLayoutNode
}

export interface MindMapLayoutResult {
  nodes: readonly MindMapLayoutNode[]
  byId: ReadonlyMap<string, MindMapLayoutNode>
  edges: readonly MindMapEdge[]
  bounds: Bounds
}

type SizedNode = Pick<MindMapNode, 'text' | 'width' | 'markers' | 'link' | 'note'>
/**
 * Receives the depth so that a caller can size levels differently. The default, `mindMapNodeSize`,
 * ignores it.
 */
type SizeOf = (node: MindMapNode, depth: number) => Size

const nodeHeight = 36
const [minNodeWidth, maxNodeWidth, maxAutomaticWidth] = [80, 520, 260]
const [characterWidth, textPadding] = [14, 32]
/** Width of an icon including its gap. */
const iconWidth = 16
const levelGap = 50
const siblingGap = 12
const toolbarHeight = 36

export const clampMindMapNodeWidth = (width: number) => clamp(Math.round(width), minNodeWidth, maxNodeWidth)

export function mindMapEdgeGeometry(
  from: MindMapLayoutNode,
  to: MindMapLayoutNode,
): { x1: number; y1: number; x2: number; y2: number; controlX: number } {
  // The side follows from the positions, not from the mode, so both nodes must have been placed.
  // If `from` starts at 0 and `to` ends at -50, the edge runs from 0 to -50 with its control point
  // at -25.
  const isLeft = to.x + to.width < from.x
  const x1 = isLeft ? from.x : from.x + from.width
  const x2 = isLeft ? to.x + to.width : to.x
  return { x1, y1: from.y + from.height / 2, x2, y2: to.y + to.height / 2, controlX: (x1 + x2) / 2 }
}

export function computeMindMapLayout(
  document: MindMapDocument,
  focusId: string | null,
  mode: MindMapLayout,
  sizeOf: SizeOf = mindMapNodeSize,
): MindMapLayoutResult {
  // Without a focused node, or if it isn't found, the whole map is laid out.
  const topNode = buildMindMapLayoutNode((focusId && findNodeById(document.root, focusId)) || document.root, sizeOf)
  placeTree(topNode, mode)
  const nodes = flattenLayoutTree(topNode)
  return {
    nodes,
    byId: new Map(nodes.map((node) => [node.id, node])),
    edges: nodes.flatMap((from) => from.children.map((to) => ({ from, to }))),
    bounds: getLayoutBounds(
      nodes.map(({ x, y, width, height }) => ({ x, y, width, height: height + toolbarHeight })),
      80,
    ),
  }
}

function flattenLayoutTree(node: MindMapLayoutNode): MindMapLayoutNode[] {
  const nodes: MindMapLayoutNode[] = []
  function add(one: MindMapLayoutNode): void {
    nodes.push(one)
    one.children.forEach(add)
  }
  add(node)
  return nodes
}

function buildMindMapLayoutNode(
  data: MindMapNode,
  sizeOf: SizeOf,
  depth = 0,
  parent: MindMapLayoutNode | null = null,
): MindMapLayoutNode {
  const { id, text } = data
  const isCollapsed = !!data.collapsed
  const node: MindMapLayoutNode = {
    id,
    text,
    x: 0,
    y: 0,
    ...sizeOf(data, depth),
    depth,
    collapsed: isCollapsed,
    children: [],
    parent,
    data,
    subtreeHeight: 0,
  }
  // The children of a collapsed node are never built, so they take up no height and have no edges.
  if (!isCollapsed) node.children = data.children.map((child) => buildMindMapLayoutNode(child, sizeOf, depth + 1, node))
  // The children are complete at this point, so their cached heights are final. Two leaves of 36
  // need 36 + 12 + 36 = 84.
  node.subtreeHeight = Math.max(node.height, stackHeight(node.children))
  return node
}

function stackHeight(nodes: readonly MindMapLayoutNode[]): number {
  // Starts at minus one gap, because there is one gap fewer than nodes. An empty list gives -12,
  // which loses against the node's own height in `buildMindMapLayoutNode`.
  return nodes.reduce((sum, node) => sum + measureSubtreeHeight(node) + siblingGap, -siblingGap)
}

const measureSubtreeHeight = (node: MindMapLayoutNode) => node.subtreeHeight

export function mindMapNodeSize({ text, width, ...icons }: SizedNode): Size {
  // A width set on the node replaces the automatic one, and icons don't widen it.
  if (typeof width === 'number' && Number.isFinite(width)) {
    return { width: clampMindMapNodeWidth(width), height: nodeHeight }
  }
  const iconsWidth = countIcons(icons) * iconWidth
  // 5 characters give 5 * 14 + 32 = 102. 20 characters would give 312 and are limited to 260, or
  // to 276 with one icon, so icons don't take space from a long text.
  const automaticWidth = text.length * characterWidth + textPadding + iconsWidth
  return { width: clamp(automaticWidth, minNodeWidth, maxAutomaticWidth + iconsWidth), height: nodeHeight }
}

function countIcons({ markers = [], link, note }: Omit<SizedNode, 'text' | 'width'>): number {
  const knownMarkers = markers.filter((marker) => mindMapMarkers.some(({ key }) => key === marker))
  return knownMarkers.length + (link ? 1 : 0) + (note ? 1 : 0)
}

/** Sets the position of each node. With two sides, the children of the top node alternate between right and left. */
function placeTree(topNode: MindMapLayoutNode, mode: MindMapLayout): void {
  const { children } = topNode
  // This height is that of all children in one column, even if they are split between two sides
  // below. Both sides are centered on the same line as the top node.
  const centerY = topNode.subtreeHeight / 2
  if (mode === 'right' || children.length < 2) {
    layoutRightBranch(topNode, 0, centerY)
    return
  }
  const right = children.filter((_, index) => index % 2 === 0)
  const left = children.filter((_, index) => index % 2 === 1)
  // `layoutRightBranch` places all children of a node, so the top node has only the right ones
  // meanwhile. Of five children, 0, 2 and 4 go right, 1 and 3 left. Afterwards the list is in that
  // order instead of the document's.
  topNode.children = right
  layoutRightBranch(topNode, 0, centerY)
  stackVertically(left, centerY, (child, y) => layoutLeftBranch(child, -levelGap, y))
  topNode.children = [...right, ...left]
}

function stackVertically(
  nodes: readonly MindMapLayoutNode[],
  centerY: number,
  place: (node: MindMapLayoutNode, centerY: number) => void,
): void {
  // Two leaves of 36 around the center 42 start at 42 - 84 / 2 = 0, which puts their centers at 18
  // and 66.
  let top = centerY - stackHeight(nodes) / 2
  for (const node of nodes) {
    place(node, top + node.subtreeHeight / 2)
    top += node.subtreeHeight + siblingGap
  }
}

/** Mirrors `layoutRightBranch`: `rightX` is the right edge of the node. */
function layoutLeftBranch(node: MindMapLayoutNode, rightX: number, centerY: number): void {
  node.x = rightX - node.width
  node.y = centerY - node.height / 2
  stackVertically(node.children, centerY, (child, y) => layoutLeftBranch(child, rightX - node.width - levelGap, y))
}

/** `x` is the left edge of the node. Its children are to the right, vertically centered. */
function layoutRightBranch(node: MindMapLayoutNode, x: number, centerY: number): void {
  node.x = x
  node.y = centerY - node.height / 2
  stackVertically(node.children, centerY, (child, y) => layoutRightBranch(child, x + node.width + levelGap, y))
}

export function isValidViewport(value: unknown): value is MindMapViewport {
  if (typeof value !== 'object' || value === null) return false
  const { x, y, zoom } = value as Record<string, unknown>
  // `Number.isFinite` doesn't convert its argument, so strings and missing values fail before the
  // comparisons.
  return [x, y, zoom].every(Number.isFinite) && (zoom as number) >= 0.05 && (zoom as number) <= 4
}

export function fitViewportToNodes(
  nodes: readonly MindMapLayoutNode[],
  canvas: Size,
  options?: FitOptions,
): MindMapViewport {
  return fitViewportToBounds(getLayoutBounds(nodes), canvas, options)
}
