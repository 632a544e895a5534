/*
 * Turns the counts of unsupported node types into one line of text for the import report.
 */
import { type TextKey, t } from '@/i18n'
import '../texts'

const maxNamed = 8

/** "Widget Block x3, IFrame Embed x1", most frequent first. */
export function summarizeUnsupportedNodes(nodes: Readonly<Record<string, number>> = {}): string {
  const counted = Object.entries(nodes)
    .filter(([, count]) => Number(count) > 0)
    .sort(([, a], [, b]) => Number(b) - Number(a))
  // Ten types give eight names followed by "(+2)", which counts types, not nodes.
  const named = counted.slice(0, maxNamed).map(([type, count]) => `${unsupportedNodeLabel(type)} x${count}`)
  const rest = counted.length - named.length
  return named.join(', ') + (rest > 0 ? ` (+${rest})` : '')
}

function unsupportedNodeLabel(type: string): string {
  const key = `dataManager.siyuanUnsupportedNode.${type}`
  // t returns the key itself if there is no text, so an unknown type is shown by its raw name.
  const label = t(key as TextKey)
  return label === key ? type : label
}
