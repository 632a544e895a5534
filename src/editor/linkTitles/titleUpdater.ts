import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { parseNoteLink } from '@/content/noteLink'
import { afterComposition } from '@/lib/afterComposition'
import { applyTitles, findAutoTitleLinks } from './findAutoTitleLinks'

export interface TitleSource {
  find(noteId: string): string | undefined // on this device
  /** Current titles from the server, by link. Notes that the user can't read are omitted. */
  read(links: readonly string[]): Promise<ReadonlyMap<string, string>>
}

/** Limit of links sent to the server, which checks each one. Further links use the titles cached on this device. */
const maxRequested = 100

export type TitleUpdater = ReturnType<typeof createTitleUpdater>

/** Loads each link's title once per opened note: first from this device, to avoid flicker, then from the server. */
export function createTitleUpdater(editor: Editor, source: TitleSource | undefined, onUpdate: (before: Node) => void) {
  let titles = new Map<string, string>()
  let requestedLinks = new Set<string>()

  /** Returns the document with the known link titles, before it is loaded into the editor. */
  function withTitles(document: Node): Node {
    const change = new Transform(document)
    applyTitles(change, titles)
    return change.doc
  }

  function updateTitles(found: ReadonlyMap<string, string>): void {
    const { state, view } = editor
    const { from, to } = state.selection
    const editedLinks = findAutoTitleLinks(state.doc, from, to).filter((link) => link.from < to && link.to > from)
    for (const [href, title] of found) {
      // A link that is being edited gets its new title when the note is next opened.
      if (!editedLinks.some((link) => link.href === href)) titles.set(href, title)
    }
    const { tr } = state
    applyTitles(tr, titles)
    if (!tr.docChanged) return
    tr.setMeta('preventUpdate', true).setMeta('addToHistory', false).setMeta('preventAutolink', true)
    view.dispatch(tr.setStoredMarks(state.storedMarks))
    onUpdate(state.doc)
  }

  return {
    withTitles,

    /** Call after a document was loaded into the editor. */
    async refresh(): Promise<void> {
      const current = requestedLinks
      const all = source ? findAutoTitleLinks(editor.state.doc).map(({ href }) => href) : []
      const links = new Set(all.filter((href) => !current.has(href)))
      if (!source || links.size === 0) return
      for (const href of links) current.add(href)
      const isCurrent = () => requestedLinks === current && !editor.isDestroyed
      const updateAfterComposition = (found: ReadonlyMap<string, string>) =>
        found.size > 0 && isCurrent() && afterComposition(editor.view, () => isCurrent() && updateTitles(found))
      updateAfterComposition(findCachedTitles(links, source.find))
      updateAfterComposition(await source.read([...links].slice(0, maxRequested)))
    },

    /** Call when another note is shown. */
    reset(): void {
      titles = new Map()
      requestedLinks = new Set()
    },
  }
}

/** Only titles of notes: the text of a linked block is known only to the server. */
function findCachedTitles(links: Iterable<string>, find: TitleSource['find']): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const href of links) {
    const link = parseNoteLink(href)
    const title = link?.blockId === null && find(link.noteId)
    if (title) found.set(href, title)
  }
  return found
}
