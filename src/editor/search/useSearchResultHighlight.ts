import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import { isComposing } from '@/lib/isComposing'
import { findWordEnd } from '@/lib/textWords'
import { searchTerms } from '@/notes/highlight'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { keepInView } from '@/ui/keepInView'
import { dispatchSearch } from './replaceMatches'
import { scrollMatchIntoView } from './scrollMatchIntoView'
import { escapeForExpression } from './searchMatches'
import { readSearch } from './searchReplace'

/** Highlights the query that found the note, or else its words, until the user types. Scrolls to the first match. */
export function useSearchResultHighlight(
  editor: Editor | null,
  noteId: string,
  editable: boolean,
  searchQuery = '',
): void {
  const query = searchQuery.trim()
  // biome-ignore lint/correctness/useExhaustiveDependencies: searches again when the note changes
  useEffect(() => {
    if (!editor || !query) return
    const surface = editor.view.dom
    const defaultOptions = { caseSensitive: false, wholeWord: false, useRegex: false, activeIndex: 0 }
    dispatchSearch(editor, { query, ...defaultOptions })
    if (readSearch(editor.state).matches.length === 0) {
      const text = searchTerms(query).map(escapeForExpression).join('|')
      dispatchSearch(editor, { query: text, ...defaultOptions, useRegex: true })
    }
    const [first] = readSearch(editor.state).matches
    if (first) editor.commands.setTextSelection(findEndOfWordAt(editor, first.to))
    const scrollToFirstMatch = () => {
      const match = !editor.isDestroyed && readSearch(editor.state).matches[0]
      if (match) scrollMatchIntoView(editor.view, match)
    }
    scrollToFirstMatch()
    const stopScrolling = keepInView(surface, scrollToFirstMatch)
    const clearHighlights = () => {
      stopScrolling()
      surface.removeEventListener('keydown', clearBeforeTyping)
      if (!editor.isDestroyed) dispatchSearch(editor, { query: '' })
    }
    // At `beforeinput`, Safari would lose the letter, because the text around the caret is drawn again.
    const clearBeforeTyping = (event: KeyboardEvent) => {
      const isShortcut = event.ctrlKey || event.metaKey
      if ((event.key.length === 1 && !isShortcut) || isComposing(event)) clearHighlights()
    }
    surface.addEventListener('keydown', clearBeforeTyping)
    return clearHighlights
  }, [editor, query, noteId])

  // On touch devices, the on-screen keyboard would cover the match.
  const takesFocus = editable && query !== '' && !isTouchDevice()
  useEffect(() => {
    if (takesFocus) editor?.view.focus()
  }, [editor, takesFocus])
}

function findEndOfWordAt({ state: { doc } }: Editor, position: number): number {
  const { parent, parentOffset } = doc.resolve(position)
  const text = parent.textBetween(0, parent.content.size, null, '\ufffc')
  return position - parentOffset + findWordEnd(text, parentOffset)
}
