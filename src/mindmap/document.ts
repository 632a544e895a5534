import { isRecord } from '@/lib/isRecord'

export interface MindMapDocument {
  root: MindMapNode
  /** Defaults to "right". */
  layout?: MindMapLayout
  viewport?: MindMapViewport
  theme?: string
  relations?: readonly MindMapRelation[]
  boundaries?: readonly MindMapBoundary[]
  appearance?: { nodeStyle?: MindMapNodeStyle }
}

export type MindMapLayout = 'right' | 'left-right'
/** With "minimal", only the root has a box. */
export type MindMapNodeStyle = 'card' | 'minimal'

export interface MindMapNode {
  id: string
  text: string
  children: readonly MindMapNode[]
  collapsed?: boolean
  markers?: readonly string[]
  link?: string
  note?: string
  style?: MindMapColors
  width?: number
}

export interface MindMapColors {
  bg: string
  color: string
  border: string
}

interface MindMapRelation {
  id: string
  fromId: string
  toId: string
  label?: string
}

interface MindMapBoundary {
  id: string
  nodeIds: readonly string[]
  color: string
  label?: string
}

/** A point of the map is drawn at `x + zoom * point`. */
export interface MindMapViewport {
  x: number
  y: number
  zoom: number
  /** The user has moved the view, so the map isn't fitted when it is opened. */
  userSet: boolean
  width?: number
}

export function parseMindMapData(data: string | undefined): MindMapDocument | null {
  try {
    const stored = JSON.parse(data ?? '') as { root?: unknown } | null
    if (!stored || typeof stored !== 'object' || !isRecord(stored.root)) return null
    const seen = new Set<string>()
    const document = { ...stored, root: normalizeNode(stored.root, seen, 'node') } as MindMapDocument
    return {
      ...document,
      ...(document.relations && { relations: toArray(document.relations).filter(hasEndIds) }),
      ...(document.boundaries && { boundaries: toArray(document.boundaries).filter(hasNodeIds) }),
    }
  } catch {
    return null
  }
}

/** A map with one node, used when the data can't be read. */
export const createDocument = (title: string): MindMapDocument => ({ root: { id: 'root', text: title, children: [] } })

export function nodeStyleOf(document: MindMapDocument): MindMapNodeStyle {
  return document.appearance?.nodeStyle === 'minimal' ? 'minimal' : 'card'
}

export function layoutOf(document: MindMapDocument): MindMapLayout {
  return document.layout === 'left-right' ? 'left-right' : 'right'
}

export const newMindMapNodeId = () => newId('node', 6)

export const newRelationId = () => newId('rel', 4)

export const newBoundaryId = () => newId('bnd', 4)

function newId(kind: string, characters: number): string {
  return `${kind}_${Date.now()}_${Math.random()
    .toString(36)
    .slice(2, 2 + characters)}`
}

type StoredFields = Record<string, unknown>

/** Adds missing fields. Generated ids depend only on the data, so that reading it again isn't a change. */
function normalizeNode(node: StoredFields, seen: Set<string>, path: string): MindMapNode {
  let id = typeof node.id === 'string' && node.id ? node.id : path
  // Two nodes with the same id would be edited together.
  while (seen.has(id)) id = `${id}_${path}`
  seen.add(id)
  const children = toArray(node.children as readonly unknown[]).filter(isRecord)
  const text = typeof node.text === 'string' ? node.text : ''
  const normalized: StoredFields = {
    ...node,
    id,
    text,
    children: children.map((child, index) => normalizeNode(child, seen, `${path}_${index}`)),
  }
  if (normalized.markers !== undefined && !Array.isArray(normalized.markers)) delete normalized.markers
  if (normalized.style !== undefined && !isRecord(normalized.style)) delete normalized.style
  for (const name of ['link', 'note']) if (typeof normalized[name] !== 'string') delete normalized[name]
  return normalized as unknown as MindMapNode
}

const toArray = <T>(value: readonly T[] | undefined): readonly T[] => (Array.isArray(value) ? value : [])

const hasEndIds = (one: unknown) => isRecord(one) && typeof one.fromId === 'string' && typeof one.toId === 'string'

const hasNodeIds = (one: unknown) => isRecord(one) && Array.isArray(one.nodeIds)
