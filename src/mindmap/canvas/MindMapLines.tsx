/*
 * Draws the connections and frames of the map as one SVG in the same coordinates as the nodes.
 * Branches come from the edges of the layout, while relations and boundaries refer to nodes by id
 * and are looked up in `layout.byId`. Being memoized, it isn't drawn again when just the selection
 * or the view changes.
 */
import { memo } from 'react'
import type { MindMapDocument } from '../document'
import { getLayoutBounds } from '../layout/bounds'
import { type MindMapLayoutNode, type MindMapLayoutResult, mindMapEdgeGeometry } from '../layout/layout'

interface MindMapLinesProps {
  layout: MindMapLayoutResult
  relations: MindMapDocument['relations']
  boundaries: MindMapDocument['boundaries']
}

interface Point {
  x: number
  y: number
}

/**
 * Distance in map units between a node's border and the end of a relation.
 */
const gap = 3

/** Branches, relations between nodes, and frames around several nodes, drawn below the nodes. */
export const MindMapLines = memo(function MindMapLines({ layout, relations = [], boundaries = [] }: MindMapLinesProps) {
  // The SVG measures one pixel and lets its content overflow, so shapes can use map coordinates
  // directly, including negative ones.
  return (
    <svg
      aria-hidden
      data-mindmap-canvas-svg
      className="pointer-events-none absolute top-0 left-0 size-px overflow-visible"
    >
      <g fill="none" stroke="var(--mindmap-line)" strokeWidth="1.5">
        {layout.edges.map(({ from, to }) => {
          // Both control points share `controlX`, so the curve leaves the parent and reaches the
          // child horizontally.
          const { x1, y1, x2, y2, controlX } = mindMapEdgeGeometry(from, to)
          return <path key={to.id} d={`M${x1},${y1} C${controlX},${y1} ${controlX},${y2} ${x2},${y2}`} />
        })}
      </g>
      <defs>
        <marker
          id="arrowhead"
          markerWidth="10"
          markerHeight="7"
          refX="10"
          refY="3.5"
          orient="auto"
          markerUnits="userSpaceOnUse"
        >
          <polygon points="0 0, 10 3.5, 0 7" fill="#f59e0b" />
        </marker>
      </defs>
      {relations.map(({ id, fromId, toId, label }) => {
        const [from, to] = [layout.byId.get(fromId), layout.byId.get(toId)]
        // A relation is left out while one of its ends isn't in the layout.
        if (!from || !to) return null
        const [start, end] = [centerOf(from), centerOf(to)]
        // Lies 40 above the middle of both centers. A quadratic curve gets about halfway to its
        // control point, so the line bows by roughly 20.
        const controlPoint = { x: (start.x + end.x) / 2, y: (start.y + end.y) / 2 - 40 }
        // Lines end at the border, because the node would hide the arrow.
        const [a, b] = [borderPoint(from, controlPoint), borderPoint(to, controlPoint)]
        return (
          <g key={id}>
            <path
              d={`M${a.x},${a.y} Q${controlPoint.x},${controlPoint.y} ${b.x},${b.y}`}
              fill="none"
              stroke="#f59e0b"
              strokeWidth="2"
              strokeDasharray="6 3"
              markerEnd="url(#arrowhead)"
            />
            {label && (
              <text x={controlPoint.x} y={controlPoint.y - 6} textAnchor="middle" fontSize="11" fill="#f59e0b">
                {label}
              </text>
            )}
          </g>
        )
      })}
      {boundaries.map(({ id, nodeIds, color = '#6366f1', label }) => {
        // The empty array makes `flatMap` drop ids that the layout doesn't contain.
        const nodes = nodeIds.flatMap((nodeId) => layout.byId.get(nodeId) ?? [])
        // Counted after that, so a frame also disappears when fewer than two of its nodes are left
        // in the layout.
        if (nodes.length < 2) return null
        const { minX, minY, width, height } = getLayoutBounds(nodes, 16)
        return (
          <g key={id}>
            <rect
              x={minX}
              y={minY}
              width={width}
              height={height}
              rx={8}
              fill={color}
              fillOpacity={16 / 255}
              stroke={color}
              strokeWidth={2}
              strokeDasharray={'8 4'}
            />
            {label && (
              <text x={minX + 8} y={minY - 4} fontSize="11" fill={color}>
                {label}
              </text>
            )}
          </g>
        )
      })}
    </svg>
  )
})

const centerOf = ({ x, y, width, height }: MindMapLayoutNode): Point => ({ x: x + width / 2, y: y + height / 2 })

/** The point at which a line from the center of the box to another point crosses its border. */
function borderPoint(box: MindMapLayoutNode, target: Point): Point {
  const center = centerOf(box)
  const [dx, dy] = [target.x - center.x, target.y - center.y]
  // The axis whose border is reached first decides. For a box of 120 by 40 and a target 100 right
  // and 60 up, the ratios are 63/100 and 23/60; the smaller one, 0.383, gives a point 38 right and
  // 23 up. The tiny number replaces an offset of 0 to avoid dividing by it, and the limit of 1
  // keeps the point from passing a target inside the box.
  const scale = Math.min((box.width / 2 + gap) / Math.abs(dx || 1e-9), (box.height / 2 + gap) / Math.abs(dy || 1e-9), 1)
  return { x: center.x + dx * scale, y: center.y + dy * scale }
}
