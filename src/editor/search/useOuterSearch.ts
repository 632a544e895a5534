import type { Editor } from '@tiptap/core'
import { useEffect } from 'react'
import { searchTerms } from '@/notes/highlight'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { tellSearch } from './replaceMatches'
import { scrollMatchIntoView } from './scrollMatchIntoView'
import { escapeForExpression } from './searchMatches'
import { readSearch } from './searchReplace'

const settlingDelay = 4000

/**
 * Marks what the note was found by, and brings the first place into view, with the caret behind it. Where the query
 * doesn't stand as it is, its words count. Whoever goes on writing has seen them.
 */
export function useOuterSearch(editor: Editor | null, noteId: string, editable: boolean, searchQuery = ''): void {
  const query = searchQuery.trim()
  // biome-ignore lint/correctness/useExhaustiveDependencies: another note is searched anew
  useEffect(() => {
    if (!editor || !query) return
    const surface = editor.view.dom
    const usual = { caseSensitive: false, wholeWord: false, useRegex: false, activeIndex: 0 }
    tellSearch(editor, { query, ...usual })
    if (readSearch(editor.state).matches.length === 0) {
      const words = searchTerms(query).map(escapeForExpression).join('|')
      tellSearch(editor, { query: words, ...usual, useRegex: true })
    }
    const [first] = readSearch(editor.state).matches
    if (first) editor.commands.setTextSelection(first.to)
    const letGo = keepMatchInView(editor)
    const end = () => {
      letGo()
      surface.removeEventListener('beforeinput', end)
      if (!editor.isDestroyed) tellSearch(editor, { query: '' })
    }
    surface.addEventListener('beforeinput', end)
    return end
  }, [editor, query, noteId])

  // Under a finger the keyboard would cover what was found.
  const goesOn = editable && query !== '' && !isTouchDevice()
  useEffect(() => {
    if (goesOn) editor?.view.focus()
  }, [editor, goesOn])
}

/** Pictures above push the place away as they arrive: it is brought back until they are there, or the reader moves on. */
function keepMatchInView({ view }: Editor): () => void {
  function show(): void {
    const match = !view.isDestroyed && readSearch(view.state).matches[0]
    if (match) scrollMatchIntoView(view, match)
  }

  const sizes = new ResizeObserver(show)
  sizes.observe(view.dom)

  function letGo(): void {
    clearTimeout(timer)
    sizes.disconnect()
    listening.abort()
  }

  const timer = setTimeout(letGo, settlingDelay)
  const listening = new AbortController()
  const moving = { capture: true, signal: listening.signal }
  window.addEventListener('wheel', letGo, moving)
  window.addEventListener('pointerdown', letGo, moving)
  window.addEventListener('keydown', letGo, moving)
  return letGo
}
