import { t } from '@/i18n'
import type { MindMapNode } from '../document'
import '../texts'

export interface ImportedNode extends MindMapNode {
  children: ImportedNode[]
}

/** Of what a model draws. */
export const mindMapImportMaxNodes = 80
export const mindMapImportMaxDepth = 4
const maxImportedTextLength = 200

/** Ids count up from 1; the root is made first. */
export function nodeCounter(most: number) {
  let made = 0
  return {
    isFull: () => made >= most,
    make: (text: string): ImportedNode => ({ id: `node-${++made}`, text, children: [] }),
  }
}

/** Nodes without text, or too deep, go with all that is below them. */
export function sanitizeMindMapTree({ root }: { root: MindMapNode }): { root: MindMapNode } {
  const kept = keep(root, 0)
  if (!kept) throw new Error(t('mindMap.invalidTree'))
  return { root: kept }
}

function keep(node: MindMapNode, depth: number): MindMapNode | null {
  const text = typeof node?.text === 'string' ? node.text.trim().slice(0, maxImportedTextLength) : ''
  if (!text || depth > mindMapImportMaxDepth) return null
  return { ...node, text, children: (node.children ?? []).flatMap((child) => keep(child, depth + 1) ?? []) }
}
