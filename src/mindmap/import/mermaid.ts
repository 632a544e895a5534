/*
 * Turns the text of a Mermaid mindmap into a document tree. After the code fence and the ignored
 * lines are gone, the first line must start with "mindmap", the second becomes the root, and every
 * later line with a text is attached by its indentation.
 */
import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { createNodeFactory, type ImportedNode } from './sanitize'
import '../texts'

const nodeShape = /^[\w-]*(?:\(\((.*)\)\)|\)\)(.*)\(\(|\)(.*)\(|\((.*)\)|\[(.*)\]|\{\{(.*)\}\})$/
/** Icons, classes and comments, which are ignored. */
const ignoredLine = /^(?:::|%%)/

/** Parses a "mindmap" diagram, in which indentation determines the hierarchy. */
export function parseMermaidMindmap(text: string): MindMapDocument {
  const lines = stripMermaidFence(text)
    .split('\n')
    .filter((line) => line.trim() && !ignoredLine.test(line.trim()))
  if (!lines[0]?.trim().startsWith('mindmap')) throw new Error(t('mindMap.notMermaid'))
  const [, rootLine, ...childLines] = lines
  if (!rootLine) throw new Error(t('mindMap.noRoot'))
  const nodeFactory = createNodeFactory()
  const rootText = parseNodeText(rootLine.trim())
  const root = nodeFactory.createNode(rootText || t('mindMap.centralTopic'))
  const ancestors: { node: ImportedNode; indent: number }[] = [{ node: root, indent: -1 }]
  for (const line of childLines) {
    const indent = line.length - line.trimStart().length
    const name = parseNodeText(line.trim())
    if (!name) continue
    // Drops the ancestors that aren't indented less than this line, so the last one left is the
    // parent. With the indents 2, 4, 4, the second 4 removes the first, and both become children
    // of the 2.
    while (ancestors.length > 1 && (ancestors.at(-1)?.indent ?? 0) >= indent) ancestors.pop()
    const node = nodeFactory.createNode(name)
    ancestors.at(-1)?.node.children.push(node)
    ancestors.push({ node, indent })
  }
  return { root }
}

/** The text of a node without its id, shape and quotation marks. */
function parseNodeText(line: string): string {
  // Only the alternative that matched has a defined group: `a[Plan]` gives "Plan", and a line
  // without a shape is used whole.
  const [, ...texts] = nodeShape.exec(line) ?? []
  const name = texts.find((one) => one !== undefined) ?? line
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
