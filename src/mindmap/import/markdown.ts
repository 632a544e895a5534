/*
 * Builds a map from Markdown in one pass over the lines. `ancestors` holds the open entries with
 * rising levels, so a new entry belongs to the last one left after those of its own or a deeper
 * level are dropped. Text before the first entry waits in `textBeforeRoot` until there is a root
 * to hold it.
 */
import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { createNodeFactory, type ImportedNode } from './sanitize'
import '../texts'

interface ImportedOutline {
  document: MindMapDocument
  omittedLines: number
}

const maxNodes = 5000
/** List items are below all heading levels. */
const firstListLevel = 9

/**
 * Imports headings and list items as a tree. Quotes below a node become its note, other lines become its children. If
 * the text has a list before any heading, the first line above that list is the root.
 */
export function parseMarkdownMindmap(text: string): ImportedOutline {
  const nodeFactory = createNodeFactory(maxNodes)
  let root: ImportedNode | undefined
  let ancestors: { node: ImportedNode; level: number }[] = []
  let quoteTarget: ImportedNode | undefined
  let omittedLines = 0
  let textBeforeRoot: string[] = []
  for (const line of text.split('\n')) {
    if (!line.trim()) continue
    const entry = parseEntry(line)
    const [, quote] = /^\s*>\s?(.*)/.exec(line) ?? []
    if (quote !== undefined && quoteTarget) {
      // Only the first line is trimmed on both sides. Later ones keep their indentation.
      quoteTarget.note = quoteTarget.note === undefined ? quote.trim() : `${quoteTarget.note}\n${quote.trimEnd()}`
      continue
    }
    // A quote without a node to belong to is treated as plain text.
    const lineText = (quote ?? line).trim()
    const parent = ancestors.at(-1)?.node
    if (entry ? !entry.text : !lineText) continue
    if (!entry && !parent) {
      textBeforeRoot.push(lineText)
      continue
    }
    if (nodeFactory.isFull()) {
      omittedLines += 1
      continue
    }
    if (!entry) {
      parent?.children.push(nodeFactory.createNode(lineText))
      quoteTarget = undefined
      continue
    }
    // The root gets level 8, just above the list items at 9, so that the whole list ends up below
    // it.
    if (!root && entry.level >= firstListLevel && textBeforeRoot[0]) {
      root = nodeFactory.createNode(textBeforeRoot[0])
      ancestors = [{ node: root, level: firstListLevel - 1 }]
      textBeforeRoot = textBeforeRoot.slice(1)
    }
    const node = nodeFactory.createNode(entry.text)
    if (root) {
      ancestors = ancestors.filter(({ level }) => level < entry.level)
      ;(ancestors.at(-1)?.node ?? root).children.push(node)
    }
    root ??= node
    // The waiting lines go to the front, because the current entry may already be a child of the
    // root.
    root.children.unshift(...textBeforeRoot.map((text) => nodeFactory.createNode(text)))
    textBeforeRoot = []
    quoteTarget = node
    ancestors.push({ node, level: entry.level })
  }
  if (!root) throw new Error(t('mindMap.notMarkdown'))
  return { document: { root }, omittedLines }
}

function parseEntry(line: string): { level: number; text: string } | null {
  const heading = /^(#{1,6})\s+(.+)/.exec(line)
  if (heading) return { level: heading[1]?.length ?? 1, text: (heading[2] ?? '').trim() }
  const item = /^(\s*)(?:[-*+]|\d{1,9}[.)])\s+(.+)/.exec(line)
  if (!item) return null
  // Two spaces make one level: an indentation of 3 gives 9 + 1 = 10.
  return { level: firstListLevel + Math.floor((item[1]?.length ?? 0) / 2), text: (item[2] ?? '').trim() }
}
