/*
 * Shows the whole map at a small scale with a frame around the visible area, and moves the view on
 * a click. The view box is set to the bounds of the layout, so everything inside is drawn in map
 * coordinates. Moving the map changes just the frame, because the nodes and edges are in a
 * memoized component.
 */
import { type MouseEvent, memo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { MindMapLayoutResult } from '../layout/layout'
import { type CanvasView, useCanvasView } from './canvasView'
import '../texts'

/** Lines that stay visible at any scale. */
const thinLine = { strokeWidth: 1, vectorEffect: 'non-scaling-stroke' } as const

export function Minimap({ layout, view }: { layout: MindMapLayoutResult; view: CanvasView }) {
  const { t } = useTranslation()
  const svgRef = useRef<SVGSVGElement>(null)
  const { minX, minY, width, height } = layout.bounds
  // Returns the four numbers as one string, because a new array would count as a change on every
  // read. The view is converted back to map units: x = -100, zoom 0.5 and a width of 800 give a
  // start of 200 and a width of 1600.
  const visibleArea = useCanvasView(view, (currentView) => {
    const { x, y, zoom } = currentView.get()
    const size = currentView.size()
    return [-x / zoom, -y / zoom, size.width / zoom, size.height / zoom].join(' ')
  })
  const [x = 0, y = 0, w = 0, h = 0] = visibleArea.split(' ').map(Number)

  const centerOnClick = (event: MouseEvent) => {
    // Keeps the click from also reaching the canvas around the minimap.
    event.stopPropagation()
    // The matrix covers the scale of the view box as well as the empty space beside it. Its
    // inverse therefore turns the pointer position into map coordinates.
    const matrix = svgRef.current?.getScreenCTM()
    if (!matrix) return
    const point = new DOMPoint(event.clientX, event.clientY).matrixTransform(matrix.inverse())
    // Uses the default of `centerOn`, so the position is saved like any other move by the user.
    view.centerOn(point.x, point.y)
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: only an additional way for the pointer
    <svg
      ref={svgRef}
      role="img"
      aria-label={t('mindMap.miniMap')}
      data-sorna-mindmap-minimap
      viewBox={`${minX} ${minY} ${width} ${height}`}
      onClick={centerOnClick}
      className="absolute right-2 bottom-2 z-[1] h-[90px] w-[140px] cursor-pointer rounded-card border border-line bg-elevated md:right-3 md:bottom-3 md:h-[120px] md:w-[180px]"
    >
      <MinimapContent layout={layout} />
      <rect x={x} y={y} width={w} height={h} rx={3} fill="#6366f10f" stroke="#6366f199" {...thinLine} />
    </svg>
  )
}

const MinimapContent = memo(function MinimapContent({ layout }: { layout: MindMapLayoutResult }) {
  // The colors end at the third level: a node at depth 5 uses the same variable as one at depth 3.
  return (
    <>
      {layout.edges.map(({ from, to }) => (
        <line
          key={to.id}
          x1={from.x + from.width}
          y1={from.y + from.height / 2}
          x2={to.x}
          y2={to.y + to.height / 2}
          stroke="var(--mindmap-line)"
          {...thinLine}
        />
      ))}
      {layout.nodes.map(({ id, x, y, width, height, depth }) => (
        <rect
          key={id}
          x={x}
          y={y}
          width={width}
          height={height}
          rx={4}
          fill={depth === 0 ? '#6366f1' : `var(--mindmap-${Math.min(depth, 3)})`}
          stroke={depth === 0 ? '#6366f1' : 'var(--mindmap-line)'}
          {...thinLine}
        />
      ))}
    </>
  )
})
