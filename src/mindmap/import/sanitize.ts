import { t } from '@/i18n'
import type { MindMapNode } from '../document'
import '../texts'

export interface ImportedNode extends MindMapNode {
  children: ImportedNode[]
}

/** Creates nodes with increasing ids, starting with the root. */
export function nodeCounter(most = Number.POSITIVE_INFINITY) {
  let made = 0
  return {
    isFull: () => made >= most,
    make: (text: string): ImportedNode => ({ id: `node-${++made}`, text, children: [] }),
  }
}

/** Removes nodes without text, including their descendants. */
export function sanitizeMindMapTree({ root }: { root: MindMapNode }): { root: MindMapNode } {
  const kept = keep(root)
  if (!kept) throw new Error(t('mindMap.invalidTree'))
  return { root: kept }
}

function keep(node: MindMapNode): MindMapNode | null {
  const text = typeof node?.text === 'string' ? node.text.trim() : ''
  if (!text) return null
  return { ...node, text, children: (node.children ?? []).flatMap((child) => keep(child) ?? []) }
}
