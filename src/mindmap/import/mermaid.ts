import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { type ImportedNode, mindMapImportMaxDepth, nodeCounter } from './sanitize'

const brackets: readonly (readonly [start: string, end: string])[] = [
  ['((', '))'],
  ['(', ')'],
  ['[', ']'],
  ['{{', '}}'],
]

/** A "mindmap" diagram: the indentation says what lies below what. */
export function parseMermaidMindmap(text: string): MindMapDocument {
  const lines = stripMermaidFence(text)
    .split('\n')
    .filter((line) => line.trim())
  if (!lines[0]?.trim().startsWith('mindmap')) throw new Error(t('mindMap.notMermaid'))
  const rootAt = lines.findIndex((line) => line.trim().startsWith('root'))
  if (rootAt === -1) throw new Error(t('mindMap.noRoot'))

  const nodes = nodeCounter()
  const rootText = without(without(lines[rootAt]?.trim() ?? '', 'root((', '))'), 'root(', ')').trim()
  const root = nodes.make(rootText || t('mindMap.centralTopic'))
  const open: { node: ImportedNode; indent: number }[] = [{ node: root, indent: -1 }]
  for (const line of lines.slice(rootAt + 1)) {
    const indent = line.length - line.trimStart().length
    const name = brackets.reduce((shorter, [start, end]) => without(shorter, start, end), line.trim()).trim()
    if (!name) continue
    while (open.length > 1 && (open.at(-1)?.indent ?? 0) >= indent) open.pop()
    if (open.length > mindMapImportMaxDepth) continue
    if (nodes.isFull()) break
    const node = nodes.make(name)
    open.at(-1)?.node.children.push(node)
    open.push({ node, indent })
  }
  return { root }
}

export function stripMermaidFence(text: string): string {
  return text
    .replace(/^```mermaid\s*/i, '')
    .replace(/^```\s*/, '')
    .trimEnd()
    .replace(/```$/, '')
    .trim()
}

function without(text: string, start: string, end: string): string {
  const rest = text.startsWith(start) ? text.slice(start.length) : text
  return rest.endsWith(end) ? rest.slice(0, -end.length) : rest
}
