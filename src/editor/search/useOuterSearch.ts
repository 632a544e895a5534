import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import { searchTerms } from '@/notes/highlight'
import { tellSearch } from './replaceMatches'
import { escapeForExpression } from './searchMatches'
import { readSearch } from './searchReplace'

/**
 * Marks what the note was found by, and brings the first place into view. Where the query doesn't stand as it is, its
 * words count. Whoever goes on writing has seen them.
 */
export function useOuterSearch(editor: Editor | null, noteId: string, searchQuery = ''): void {
  const query = searchQuery.trim()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note is searched anew
  useEffect(() => {
    if (!editor || !query) return
    const surface = editor.view.dom
    const usual = { caseSensitive: false, wholeWord: false, useRegex: false, activeIndex: 0 }
    tellSearch(editor, { query, ...usual })
    if (!readSearch(editor.state).matches.length) {
      const words = searchTerms(query).map(escapeForExpression).join('|')
      tellSearch(editor, { query: words, ...usual, useRegex: true })
    }
    const frame = requestAnimationFrame(() => {
      const match = !editor.isDestroyed && readSearch(editor.state).matches[0]
      if (!match) return
      const { node } = editor.view.domAtPos(match.from)
      const element = node instanceof Element ? node : node.parentElement
      element?.scrollIntoView({ behavior: 'smooth', block: 'center' })
    })
    const end = () => {
      cancelAnimationFrame(frame)
      surface.removeEventListener('beforeinput', end)
      if (!editor.isDestroyed) tellSearch(editor, { query: '' })
    }
    surface.addEventListener('beforeinput', end)
    return end
  }, [editor, query, noteId])
}
