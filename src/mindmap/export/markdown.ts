import type { MindMapDocument, MindMapNode } from '../document'

const maxHeading = 5

/** Writes the tree as headings, and as list items below the deepest heading level. */
export function mindMapToMarkdown({ root }: MindMapDocument): string {
  const lines: string[] = []
  function write(node: MindMapNode, depth: number): void {
    const isHeading = depth <= maxHeading
    const start = isHeading ? '#'.repeat(depth + 1) : `${'  '.repeat(depth - maxHeading - 1)}-`
    lines.push(`${start} ${node.text.replace(/\s*\n\s*/g, ' ')}`)
    const quote = `${'  '.repeat(Math.min(depth, 4))}> `
    if (node.note) lines.push(...node.note.split('\n').map((line) => quote + line))
    for (const child of node.children) write(child, depth + 1)
  }
  write(root, 0)
  return lines.join('\n')
}
