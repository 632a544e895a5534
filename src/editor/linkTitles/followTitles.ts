import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { parseNoteLink } from '@/content/noteLink'
import { afterComposition } from '@/lib/afterComposition'
import { findAutoTitleLinks, showTitles } from './findAutoTitleLinks'

/** Who knows the titles of notes. */
export interface TitleSource {
  /** As this device has it. */
  find(noteId: string): string | undefined
  /** Links with the titles of their targets now. Those that can't be read are left out. */
  read(links: readonly string[]): Promise<ReadonlyMap<string, string>>
}

/** The server looks at each by itself. For the rest of a long index, what this device knows is good enough. */
const maxAsked = 100

export type TitleFollower = ReturnType<typeof followTitles>

/** Asks once for each link of a note that is opened: at first this device, so that nobody sees an old title go. */
export function followTitles(editor: Editor, source: TitleSource | undefined, onShown: (before: Node) => void) {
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
    const writtenIn = findAutoTitleLinks(state.doc, from, to).filter((link) => link.from < to && link.to > from)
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
      const current = asked
      const all = source ? findAutoTitleLinks(editor.state.doc).map(({ href }) => href) : []
      const links = new Set(all.filter((href) => !current.has(href)))
      if (!source || links.size === 0) return
      for (const href of links) current.add(href)
      const isCurrent = () => asked === current && !editor.isDestroyed
      const showLater = (found: ReadonlyMap<string, string>) =>
        found.size > 0 && isCurrent() && afterComposition(editor.view, () => isCurrent() && show(found))
      showLater(findAll(links, source.find))
      showLater(await source.read([...links].slice(0, maxAsked)))
    },

    /** For another note. */
    forget(): void {
      titles = new Map()
      asked = new Set()
    },
  }
}

/** The words of a block are with the server. */
function findAll(links: Iterable<string>, find: TitleSource['find']): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const href of links) {
    const link = parseNoteLink(href)
    const title = link?.blockId === null && find(link.noteId)
    if (title) found.set(href, title)
  }
  return found
}
