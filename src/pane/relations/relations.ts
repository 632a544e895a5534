import type { KnowledgeGraph } from '@/api/routes/blocks'
import type { NoteBacklink } from '@/api/routes/notes'

export interface BacklinkGroup {
  sourceNoteId: string
  title: string
  backlinks: NoteBacklink[]
}

export type GraphLinkType = 'all' | 'note' | 'block'

/** Size of the innermost circle: more nodes would overlap. */
const innerCircleSize = 16

/** Groups backlinks by the linking note, in the order of their first links. */
export function groupBacklinks(backlinks: readonly NoteBacklink[]): BacklinkGroup[] {
  const groups = new Map<string, BacklinkGroup>()
  for (const backlink of backlinks) {
    const { sourceNoteId, title } = backlink
    const group = groups.get(sourceNoteId) ?? { sourceNoteId, title, backlinks: [] }
    group.backlinks.push(backlink)
    groups.set(sourceNoteId, group)
  }
  return [...groups.values()]
}

/** Keeps links of this type and the notes they connect. The open note is always included. */
export function filterGraph({ nodes, edges }: KnowledgeGraph, linkType: GraphLinkType, noteId: string): KnowledgeGraph {
  const shownEdges = linkType === 'all' ? edges : edges.filter((edge) => edge.linkType === linkType)
  const linkedNoteIds = new Set(shownEdges.flatMap((edge) => [edge.sourceNoteId, edge.targetNoteId]))
  return { nodes: nodes.filter(({ id }) => id === noteId || linkedNoteIds.has(id)), edges: shownEdges }
}

interface GraphLayout {
  width: number
  height: number
  positions: ReadonlyMap<string, { x: number; y: number }>
}

/** Places the nodes in a circle, starting at the top. Further nodes go into larger circles around it. */
export function layOutGraph(nodes: KnowledgeGraph['nodes']): GraphLayout {
  const circles: KnowledgeGraph['nodes'][] = []
  for (let from = 0; from < nodes.length; ) {
    const to = from + innerCircleSize * (circles.length + 1)
    circles.push(nodes.slice(from, to))
    from = to
  }
  const outerCircleCount = Math.max(0, circles.length - 1)
  const [width, height] = [420 + 2 * 145 * outerCircleCount, 380 + 2 * 135 * outerCircleCount]
  const positions = circles.flatMap((circle, index) =>
    circle.map(({ id }, nodeIndex) => {
      const angle = (2 * Math.PI * nodeIndex) / circle.length - Math.PI / 2
      const x = width / 2 + 145 * (index + 1) * Math.cos(angle)
      const y = height / 2 + 135 * (index + 1) * Math.sin(angle)
      return [id, { x, y }] as const
    }),
  )
  return { width, height, positions: new Map(positions) }
}
