import { t } from '@/i18n'
import type { MindMapDocument } from '../document'
import { type ImportedNode, longestImportedText, nodeCounter } from './sanitize'

const mostPlainLines = 20
/** List items lie below all headings. */
const firstListLevel = 9

/** An outline of headings and list items; plain lines hang on what stands above them. */
export function parseMarkdownMindmap(text: string): MindMapDocument {
  const nodes = nodeCounter()
  let root: ImportedNode | undefined
  let open: { node: ImportedNode; level: number }[] = []
  for (const line of text.split('\n')) {
    if (!line.trim()) continue
    const entry = readEntry(line)
    if (nodes.isFull()) break
    if (!entry) {
      const plain = line.replace(/^>\s*/, '').trim()
      const host = open.at(-1)?.node
      if (plain && host && host.children.length < mostPlainLines) host.children.push(nodes.make(shortened(plain)))
      continue
    }
    if (!entry.text) continue
    const node = nodes.make(shortened(entry.text))
    if (root) {
      open = open.filter(({ level }) => level < entry.level)
      ;(open.at(-1)?.node ?? root).children.push(node)
    }
    root ??= node
    open.push({ node, level: entry.level })
  }
  if (!root) throw new Error(t('mindMap.notMarkdown'))
  return { root }
}

function readEntry(line: string): { level: number; text: string } | null {
  const heading = /^(#{1,6})\s+(.+)/.exec(line)
  if (heading) return { level: heading[1]?.length ?? 1, text: (heading[2] ?? '').trim() }
  const item = /^(\s*)[-*+]\s+(.+)/.exec(line)
  if (!item) return null
  return { level: firstListLevel + Math.floor((item[1]?.length ?? 0) / 2), text: (item[2] ?? '').trim() }
}

const shortened = (text: string) => text.slice(0, longestImportedText)
