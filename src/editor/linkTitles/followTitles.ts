import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { afterComposition } from '@/lib/afterComposition'
import { findFollowing, showTitles } from './followingLinks'

/** Links with the titles of their targets now. Those that can't be read are left out. */
export type ReadTitles = (links: readonly string[]) => Promise<ReadonlyMap<string, string>>

export type TitleFollower = ReturnType<typeof followTitles>

/** Asks once for each link of a note that is opened, and shows what has come in one go. */
export function followTitles(editor: Editor, read: ReadTitles, onShown: (before: Node) => void) {
  let titles = new Map<string, string>()
  let asked = new Set<string>()

  /** As the editor would show a text that is on its way into it. */
  function shown(document: Node): Node {
    const change = new Transform(document)
    showTitles(change, titles)
    return change.doc
  }

  function show(found: ReadonlyMap<string, string>): void {
    const { state, view } = editor
    const { from, to } = state.selection
    const writtenIn = findFollowing(state.doc, from, to).filter((link) => link.from < to && link.to > from)
    for (const [href, title] of found) {
      // Somebody is at work there: it has its new title when the note is next opened.
      if (!writtenIn.some((link) => link.href === href)) titles.set(href, title)
    }
    const { tr } = state
    showTitles(tr, titles)
    if (!tr.docChanged) return
    tr.setMeta('preventUpdate', true).setMeta('addToHistory', false).setMeta('preventAutolink', true)
    view.dispatch(tr.setStoredMarks(state.storedMarks))
    onShown(state.doc)
  }

  return {
    shown,

    /** For every text that has come into the editor. */
    async refresh(): Promise<void> {
      const links = findFollowing(editor.state.doc).flatMap(({ href }) => (asked.has(href) ? [] : [href]))
      if (links.length === 0) return
      const current = asked
      for (const href of links) current.add(href)
      const found = await read([...new Set(links)])
      if (found.size === 0) return
      const showLater = () => asked === current && !editor.isDestroyed && show(found)
      if (asked === current && !editor.isDestroyed) afterComposition(editor.view, showLater)
    },

    /** For another note. */
    forget(): void {
      titles = new Map()
      asked = new Set()
    },
  }
}
