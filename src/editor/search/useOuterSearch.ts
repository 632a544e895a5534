import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import { tellSearch } from './replaceMatches'
import { readSearch } from './searchReplace'

/** Marks in the note what its list was searched for, and brings the first place into view. */
export function useOuterSearch(editor: Editor | null, noteId: string, searchQuery = ''): void {
  const query = searchQuery.trim()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note is searched anew
  useEffect(() => {
    if (!editor || !query) return
    tellSearch(editor, { query, caseSensitive: false, wholeWord: false, useRegex: false, activeIndex: 0 })
    const frame = requestAnimationFrame(() => {
      const match = !editor.isDestroyed && readSearch(editor.state).matches[0]
      if (!match) return
      const { node } = editor.view.domAtPos(match.from)
      const element = node instanceof Element ? node : node.parentElement
      element?.scrollIntoView({ behavior: 'smooth', block: 'center' })
    })
    return () => {
      cancelAnimationFrame(frame)
      if (!editor.isDestroyed) tellSearch(editor, { query: '' })
    }
  }, [editor, query, noteId])
}
