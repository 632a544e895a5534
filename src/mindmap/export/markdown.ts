/*
 * Writes a map as Markdown in one depth-first pass, each node followed by its note as a quote and
 * then by its children.
 */
import type { MindMapDocument, MindMapNode } from '../document'

const maxHeadingDepth = 5

/** Writes the tree as headings, and as list items below the deepest heading level. */
export function mindMapToMarkdown({ root }: MindMapDocument): string {
  const lines: string[] = []
  function writeNode(node: MindMapNode, depth: number): void {
    const isHeading = depth <= maxHeadingDepth
    // Depth 5 gives `######`, the deepest heading of Markdown. Depth 6 gives `-`, and depth 7 the
    // same indented by two spaces.
    const prefix = isHeading ? '#'.repeat(depth + 1) : `${'  '.repeat(depth - maxHeadingDepth - 1)}-`
    lines.push(`${prefix} ${node.text.replace(/\s*\n\s*/g, ' ')}`)
    const quotePrefix = `${'  '.repeat(Math.min(depth, 4))}> `
    if (node.note) lines.push(...node.note.split('\n').map((line) => quotePrefix + line))
    for (const child of node.children) writeNode(child, depth + 1)
  }
  writeNode(root, 0)
  return lines.join('\n')
}
