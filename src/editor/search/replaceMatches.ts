import type { Editor } from '@tiptap/core'
import { closeHistory } from '@tiptap/pm/history'
import { Fragment } from '@tiptap/pm/model'
import { isEditorWritable } from '../isEditorWritable'
import { ReplaceTextsStep } from './replaceTextsStep'
import type { SearchMatch } from './searchMatches'
import { readSearch, type SearchMeta, searchReplaceKey } from './searchReplace'

/** Says what the search has to know; false when the document refuses. */
export function dispatchSearch(editor: Editor, meta: SearchMeta): boolean {
  try {
    editor.view.dispatch(editor.state.tr.setMeta(searchReplaceKey, meta))
    return true
  } catch (error) {
    console.error('[SearchReplacePanel] dispatch failed (likely dirty doc):', error)
    return false
  }
}

/** Replaces the active match; the next one is active then. */
export function replaceMatch(editor: Editor, replacement: string): void {
  if (!isEditorWritable(editor)) return
  const { matches, activeIndex } = readSearch(editor.state)
  const match = matches[activeIndex]
  if (!match) return
  put(editor, [match], replacement)
  // Behind the replacement, which may spell what is searched itself.
  activateFrom(editor, match.from + replacement.length)
}

/** The first match from there on becomes the active one; after the last match comes the first. */
export function activateFrom(editor: Editor, position: number): void {
  const { matches, activeIndex } = readSearch(editor.state)
  const next = matches.findIndex(({ from }) => from >= position)
  if (matches.length > 0 && next !== activeIndex) dispatchSearch(editor, { activeIndex: Math.max(0, next) })
}

/** In one step to undo. Gives the number of matches replaced. */
export function replaceAllMatches(editor: Editor, replacement: string): number {
  const { matches } = readSearch(editor.state)
  if (!isEditorWritable(editor) || matches.length === 0) return 0
  put(editor, matches, replacement)
  return matches.length
}

/** As plain text in the format of what it replaces. */
function put({ state, view }: Editor, matches: readonly SearchMatch[], text: string): void {
  const replacements = matches.map(({ from, to }) => {
    const marks = state.doc.nodeAt(from)?.marks
    return { from, to, content: text ? Fragment.from(state.schema.text(text, marks)) : Fragment.empty }
  })
  const { tr } = state
  // Looking for new links in thousands of places takes seconds.
  view.dispatch(closeHistory(tr.step(new ReplaceTextsStep(replacements)).setMeta('preventAutolink', true)))
}
