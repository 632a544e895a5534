/*
 * Changes the search state and the text of an editor for the search panel. Matches are read from
 * the current editor state before each change, and dispatching updates that state for the next
 * call. One match or many are replaced in the same way, in a single step.
 */
import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Fragment } from '@tiptap/pm/model'
import { isEditorWritable } from '../isEditorWritable'
import { ReplaceTextsStep } from './replaceTextsStep'
import type { SearchMatch } from './searchMatches'
import { readSearch, type SearchMeta, searchReplaceKey } from './searchReplace'

/**
 * False means that the dispatch threw an error, so the caller can skip what depends on it.
 */
export function dispatchSearch(editor: Editor, meta: SearchMeta): boolean {
  try {
    editor.view.dispatch(editor.state.tr.setMeta(searchReplaceKey, meta))
    return true
  } catch (error) {
    console.error('[SearchReplacePanel] dispatch failed (likely dirty doc):', error)
    return false
  }
}

/**
 * If "a" at 3 is replaced by "aa", the search continues from 5, not within the new text.
 */
export function replaceMatch(editor: Editor, replacement: string): void {
  if (!isEditorWritable(editor)) return
  const { matches, activeIndex } = readSearch(editor.state)
  const match = matches[activeIndex]
  if (!match) return
  replaceWithText(editor, [match], replacement)
  // Continues after the replacement, which may contain the query itself.
  activateFrom(editor, match.from + replacement.length)
}

/** Activates the first match at or after the position; wraps around to the first match. */
export function activateFrom(editor: Editor, position: number): void {
  const { matches, activeIndex } = readSearch(editor.state)
  const next = matches.findIndex(({ from }) => from >= position)
  // Past the last match, `next` is -1, which becomes index 0.
  if (matches.length > 0 && next !== activeIndex) dispatchSearch(editor, { activeIndex: Math.max(0, next) })
}

export function replaceAllMatches(editor: Editor, replacement: string): number {
  const { matches } = readSearch(editor.state)
  if (!isEditorWritable(editor) || matches.length === 0) return 0
  replaceWithText(editor, matches, replacement)
  return matches.length
}

/** Inserts plain text with the marks of the replaced text. */
function replaceWithText({ state, view }: Editor, matches: readonly SearchMatch[], text: string): void {
  const replacements = matches.map(({ from, to }) => {
    // The marks at the start of the match apply to the whole new text.
    const marks = state.doc.nodeAt(from)?.marks
    // ProseMirror allows no empty text nodes.
    return { from, to, content: text ? Fragment.from(state.schema.text(text, marks)) : Fragment.empty }
  })
  const { tr } = state
  // Autolinking thousands of replacements would take seconds.
  view.dispatch(closeHistory(tr.step(new ReplaceTextsStep(replacements)).setMeta('preventAutolink', true)))
}
