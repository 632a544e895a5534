import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { type ImportedNode, nodeCounter } from './sanitize'
import '../texts'

const shaped = /^[\w-]*(?:\(\((.*)\)\)|\)\)(.*)\(\(|\)(.*)\(|\((.*)\)|\[(.*)\]|\{\{(.*)\}\})$/
/** Icons, classes and comments, which are ignored. */
const unshown = /^(?:::|%%)/

/** Parses a "mindmap" diagram, in which indentation determines the hierarchy. */
export function parseMermaidMindmap(text: string): MindMapDocument {
  const lines = stripMermaidFence(text)
    .split('\n')
    .filter((line) => line.trim() && !unshown.test(line.trim()))
  if (!lines[0]?.trim().startsWith('mindmap')) throw new Error(t('mindMap.notMermaid'))
  const [, first, ...others] = lines
  if (!first) throw new Error(t('mindMap.noRoot'))
  const nodes = nodeCounter()
  const rootText = nameOf(first.trim())
  const root = nodes.make(rootText || t('mindMap.centralTopic'))
  const open: { node: ImportedNode; indent: number }[] = [{ node: root, indent: -1 }]
  for (const line of others) {
    const indent = line.length - line.trimStart().length
    const name = nameOf(line.trim())
    if (!name) continue
    while (open.length > 1 && (open.at(-1)?.indent ?? 0) >= indent) open.pop()
    const node = nodes.make(name)
    open.at(-1)?.node.children.push(node)
    open.push({ node, indent })
  }
  return { root }
}

/** The text of a node without its id, shape and quotation marks. */
function nameOf(line: string): string {
  const [, ...names] = shaped.exec(line) ?? []
  const name = names.find((one) => one !== undefined) ?? line
  return name
    .trim()
    .replace(/^"(.*)"$/, '$1')
    .trim()
}

function stripMermaidFence(text: string): string {
  return text
    .replace(/^```mermaid\s*/i, '')
    .replace(/^```\s*/, '')
    .trimEnd()
    .replace(/```$/, '')
    .trim()
}
