/*
 * Draws the same large tree either with the app's canvas or as absolutely placed boxes, and times
 * how long that takes. Both sides use one layout function and put a `move` function on the window,
 * by which the canvas can be shifted from outside. The first drawing is forced to finish in one
 * go, and only then is `opened` set, which tells whoever waits that the page is ready.
 */
import '@/allTexts'
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { startI18n } from '@/i18n'
import { createCanvasView } from '@/mindmap/canvas/canvasView'
import { MindMapCanvas } from '@/mindmap/canvas/MindMapCanvas'
import type { MindMapNode } from '@/mindmap/document'
import { createMindMapEditor } from '@/mindmap/editor/createEditor'
import { computeMindMapLayout } from '@/mindmap/layout/layout'
import { TooltipProvider } from '@/ui/Tooltip'
import '@/mindmap/mindmap.css'
import '@/ui/styles.css'

/* The page of `mindmap.bench.ts`: 2,000 nodes on the canvas, or as many bare boxes in the same places (`?bare`). */

let made = 0
/**
 * Numbers the nodes parent first. `own` keeps the number, because the calls for the children raise
 * `made` further. With a depth of 3 the first branch is 1, its first child 2, the next below 3,
 * and 4 is the first leaf: that one gets the text that can be searched for.
 */
const branch = (width: number, depth: number): MindMapNode => {
  made += 1
  const own = made
  const id = `node-${own}`
  const children = depth > 0 ? Array.from({ length: width }, () => branch(width, depth - 1)) : []
  return { id, text: own === 4 ? 'Type here' : `Node ${own}`, children }
}

/**
 * A branch of width 5 and depth 3 has 1 + 5 + 25 + 125 = 156 nodes, so 13 of them make 2,028
 * beside the root.
 */
const root: MindMapNode = { id: 'root', text: 'Root', children: Array.from({ length: 13 }, () => branch(5, 3)) }
const map = {
  id: 'map',
  userId: 'u',
  workspaceId: null,
  title: 'Root',
  version: 1,
  createdAt: '',
  updatedAt: '',
  data: JSON.stringify({ root, viewport: { x: 60, y: 20, zoom: 1, userSet: true } }),
}

function Ours() {
  const parts = useRef<{ editor: ReturnType<typeof createMindMapEditor>; view: ReturnType<typeof createCanvasView> }>(
    null,
  )
  // Made on the first render only. A new editor or view on a later render would lose the state of
  // the canvas and leave `move` with an old one.
  if (!parts.current) {
    parts.current = { editor: createMindMapEditor(map, () => {}), view: createCanvasView(() => {}) }
    parts.current.view.set({ x: 60, y: 20, zoom: 1, userSet: true })
    // Sets an absolute place, not a distance: `move(60)` always leads back to the opening view.
    Object.assign(window, { move: (x: number) => parts.current?.view.set({ x, y: 20, zoom: 1, userSet: true }) })
  }
  const isSpaceHeld = useRef(false)
  const fit = useRef(() => {})
  return (
    <div className="mindmap flex flex-1">
      <MindMapCanvas {...parts.current} isMinimapShown={false} isSpaceHeld={isSpaceHeld} fit={fit} />
    </div>
  )
}

function Bare() {
  const world = useRef<HTMLDivElement>(null)
  // The same layout as the canvas has for its tree, so the boxes and lines stand for equal work.
  const { nodes, edges } = computeMindMapLayout({ root }, null, 'right')
  Object.assign(window, {
    // Writes the style straight to the element without a React render, which makes it the least
    // that a move can cost.
    move: (x: number) => {
      if (world.current) world.current.style.transform = `translate(${x}px, 20px)`
    },
  })
  return (
    <div className="relative flex-1 overflow-hidden">
      <div ref={world} style={{ transform: 'translate(60px, 20px)' }}>
        <svg style={{ position: 'absolute', overflow: 'visible', width: 1, height: 1 }}>
          <title>lines</title>
          {edges.map(({ from, to }) => (
            <path key={to.id} d={`M${from.x},${from.y} L${to.x},${to.y}`} stroke="#ccc" />
          ))}
        </svg>
        {nodes.map(({ id, text, x, y, width, height }) => (
          <div key={id} style={{ position: 'absolute', left: x, top: y, width, height, border: '1px solid #ccc' }}>
            {text === 'Type here' ? <input defaultValue={text} className="w-full" /> : text}
          </div>
        ))}
      </div>
    </div>
  )
}

const isBare = location.search.includes('bare')
startI18n()
/**
 * Taken after the texts are set up, so that only the drawing counts.
 */
const start = performance.now()
// Without `flushSync` React would only schedule the render, and the clock would stop before
// anything was drawn.
flushSync(() =>
  createRoot(document.getElementById('root') as HTMLElement).render(
    isBare ? (
      <Bare />
    ) : (
      <TooltipProvider>
        <Ours />
      </TooltipProvider>
    ),
  ),
)
// Reading a box makes the browser work out styles and layout, which then fall within the measured
// time.
document.body.getBoundingClientRect()
Object.assign(window, { opened: performance.now() - start })
