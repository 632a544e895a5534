import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import type { Transaction } from '@tiptap/pm/state'
import { isEditorWritable } from '../isEditorWritable'
import type { SearchMatch, SearchOptions } from './searchMatches'
import { readSearch, type SearchMeta, searchReplaceKey } from './searchReplace'

/** Says what the search has to know; false when the document refuses. */
export function tellSearch(editor: Editor, meta: SearchMeta): boolean {
  try {
    editor.view.dispatch(editor.state.tr.setMeta(searchReplaceKey, meta))
    return true
  } catch (error) {
    console.error('[SearchReplacePanel] dispatch failed (likely dirty doc):', error)
    return false
  }
}

function searchAgain(editor: Editor): void {
  const { query, caseSensitive, wholeWord, useRegex }: SearchOptions = readSearch(editor.state)
  tellSearch(editor, { query, caseSensitive, wholeWord, useRegex })
}

/**
 * Replaces the active match; the next one is active then. In long notes matches only move with the text: one that no
 * longer spells what is searched is left alone, and the nearest that does is shown instead.
 */
export function replaceMatch(editor: Editor, replacement: string): void {
  if (!isEditorWritable(editor)) return
  const shown = readSearch(editor.state)
  const wanted = shown.matches[shown.activeIndex]
  if (!wanted) return
  searchAgain(editor)
  const { matches } = readSearch(editor.state)
  const index = matches.findIndex(({ from }) => from >= wanted.from)
  const match = matches[index]
  if (match?.from !== wanted.from || match.to !== wanted.to) {
    tellSearch(editor, { activeIndex: Math.max(index, 0) })
    return
  }
  editor.view.dispatch(putInPlace(editor.state.tr, match, replacement))
  searchAgain(editor)
  // Behind the replacement, which may spell what is searched itself; after the last match comes the first.
  const next = readSearch(editor.state).matches.findIndex(({ from }) => from >= match.from + replacement.length)
  tellSearch(editor, { activeIndex: Math.max(0, next) })
}

/** In one step to undo. Gives the number of matches replaced. */
export function replaceAllMatches(editor: Editor, replacement: string): number {
  if (!isEditorWritable(editor)) return 0
  searchAgain(editor)
  const { matches } = readSearch(editor.state)
  if (!matches.length) return 0
  const { tr } = editor.state
  for (const match of matches.toReversed()) putInPlace(tr, match, replacement)
  editor.view.dispatch(tr)
  searchAgain(editor)
  return matches.length
}

/** As plain text in the format of what it replaces, whatever the caret was about to write in. */
function putInPlace(transaction: Transaction, { from, to }: SearchMatch, text: string): Transaction {
  transaction.setStoredMarks(null)
  return closeHistory(text ? transaction.insertText(text, from, to) : transaction.delete(from, to))
}
