/*
 * Walks the tree recursively and writes nested `span` elements, whatever tag names the tree has.
 */
import { escapeHtmlText } from './escapeHtml'

interface HighlightNode {
  type: string
  value?: string
  tagName?: string
  properties?: { className?: unknown }
  children?: unknown[]
}

/** Renders the highlighter's tree. The HTML contains only escaped text and class names. */
export function highlightTreeToHtml(tree: HighlightNode): string {
  const children = () => (tree.children ?? []).map((child) => highlightTreeToHtml(child as HighlightNode)).join('')
  if (tree.type === 'root') return children()
  if (tree.type === 'text') return escapeHtmlText(tree.value ?? '')
  // Other kinds of nodes are dropped together with their children.
  if (tree.type !== 'element') return ''
  // Without class names this is an empty string, and the `&&` below then yields that string, which
  // leaves out the whole attribute.
  const names = Array.isArray(tree.properties?.className) ? tree.properties.className.join(' ') : ''
  return `<span${names && ` class="${escapeHtmlText(names)}"`}>${children()}</span>`
}
