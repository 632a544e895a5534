import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Selection } from '@tiptap/pm/state'
import { useEditorState } from '@tiptap/react'
import { useRichTextEditor } from '../editorContext'

/** What something on screen needs to know about the caret; it is drawn again only when that changes. */
export function useCaret<Type>(select: (editor: Editor) => Type): Type {
  const { editor } = useRichTextEditor()
  return useEditorState({ editor, selector: ({ editor }) => select(editor) })
}

/**
 * The innermost block of a type around the whole selection. The framework's own search walks the document up to the
 * caret, which is too slow for every button at every key.
 */
export function findBlockAround({ $from, to }: Selection, type: string): Node | null {
  for (let depth = $from.sharedDepth(to); depth > 0; depth--) {
    if ($from.node(depth).type.name === type) return $from.node(depth)
  }
  return null
}

/** Whether the selection stands in such a block, or covers nothing else. */
export function isBlockActive({ $from, $to, to, empty }: Selection, isWanted: (block: Node) => boolean): boolean {
  const shared = $from.sharedDepth(to)
  for (let depth = shared; depth > 0; depth--) if (isWanted($from.node(depth))) return true
  if (empty) return false
  return $from.node(shared).children.slice($from.index(shared), $to.indexAfter(shared)).every(isWanted)
}
