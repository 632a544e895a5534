/*
 * Builds numbered nodes for imported trees and tidies existing trees by trimming texts. The
 * counter belongs to one factory, so a tree has to use a single factory to keep its ids unique.
 */
import { t } from '@/i18n'
import type { MindMapNode } from '../document'
import '../texts'

export interface ImportedNode extends MindMapNode {
  children: ImportedNode[]
}

/** Creates nodes with increasing ids, starting with the root. */
export function createNodeFactory(maxNodes = Number.POSITIVE_INFINITY) {
  let nodeCount = 0
  return {
    // Only reports the limit. `createNode` doesn't check it, so the caller has to ask first.
    isFull: () => nodeCount >= maxNodes,
    createNode: (text: string): ImportedNode => ({ id: `node-${++nodeCount}`, text, children: [] }),
  }
}

/** Removes nodes without text, including their descendants. */
export function sanitizeMindMapTree({ root }: { root: MindMapNode }): { root: MindMapNode } {
  const sanitized = sanitizeNode(root)
  if (!sanitized) throw new Error(t('mindMap.invalidTree'))
  return { root: sanitized }
}

function sanitizeNode(node: MindMapNode): MindMapNode | null {
  const text = typeof node?.text === 'string' ? node.text.trim() : ''
  if (!text) return null
  // `flatMap` leaves out a child that became `null`, because an empty array adds nothing.
  return { ...node, text, children: (node.children ?? []).flatMap((child) => sanitizeNode(child) ?? []) }
}
