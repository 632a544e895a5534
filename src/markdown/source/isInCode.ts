import { syntaxTree } from '@codemirror/language'
import type { EditorState } from '@codemirror/state'
import type { SyntaxNode } from '@lezer/common'

/** Whether a position is in code, where neither commands nor links are recognized. */
export function isInCode(state: EditorState, position: number): boolean {
  for (let node: SyntaxNode | null = syntaxTree(state).resolveInner(position, -1); node; node = node.parent) {
    if (node.name === 'FencedCode' || node.name === 'CodeBlock') return node.from < position
    if (node.name === 'InlineCode') return node.from < position && position < node.to
  }
  return false
}
