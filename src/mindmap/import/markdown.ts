import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { type ImportedNode, nodeCounter } from './sanitize'
import '../texts'

interface ImportedOutline {
  document: MindMapDocument
  /** Number of lines omitted because of the size limit. */
  leftOut: number
}

const maxNodes = 5000
/** List items are below all heading levels. */
const firstListLevel = 9

/**
 * Imports headings and list items as a tree. Quotes below a node become its note, other lines become its children. If the
 * text has a list before any heading, the first line above that list is the root.
 */
export function parseMarkdownMindmap(text: string): ImportedOutline {
  const nodes = nodeCounter(maxNodes)
  let root: ImportedNode | undefined
  let open: { node: ImportedNode; level: number }[] = []
  let noted: ImportedNode | undefined
  let leftOut = 0
  let above: string[] = []
  for (const line of text.split('\n')) {
    if (!line.trim()) continue
    const entry = readEntry(line)
    const [, quote] = /^\s*>\s?(.*)/.exec(line) ?? []
    if (quote !== undefined && noted) {
      noted.note = noted.note === undefined ? quote.trim() : `${noted.note}\n${quote.trimEnd()}`
      continue
    }
    const plain = (quote ?? line).trim()
    const host = open.at(-1)?.node
    if (entry ? !entry.text : !plain) continue
    if (!entry && !host) {
      above.push(plain)
      continue
    }
    if (nodes.isFull()) {
      leftOut += 1
      continue
    }
    if (!entry) {
      host?.children.push(nodes.make(plain))
      noted = undefined
      continue
    }
    if (!root && entry.level >= firstListLevel && above[0]) {
      root = nodes.make(above[0])
      open = [{ node: root, level: firstListLevel - 1 }]
      above = above.slice(1)
    }
    const node = nodes.make(entry.text)
    if (root) {
      open = open.filter(({ level }) => level < entry.level)
      ;(open.at(-1)?.node ?? root).children.push(node)
    }
    root ??= node
    root.children.unshift(...above.map((text) => nodes.make(text)))
    above = []
    noted = node
    open.push({ node, level: entry.level })
  }
  if (!root) throw new Error(t('mindMap.notMarkdown'))
  return { document: { root }, leftOut }
}

function readEntry(line: string): { level: number; text: string } | null {
  const heading = /^(#{1,6})\s+(.+)/.exec(line)
  if (heading) return { level: heading[1]?.length ?? 1, text: (heading[2] ?? '').trim() }
  const item = /^(\s*)(?:[-*+]|\d{1,9}[.)])\s+(.+)/.exec(line)
  if (!item) return null
  return { level: firstListLevel + Math.floor((item[1]?.length ?? 0) / 2), text: (item[2] ?? '').trim() }
}
