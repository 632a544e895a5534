import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { parseNoteLink } from '@/content/noteLink'
import { afterComposition } from '@/lib/afterComposition'
import { findAutoTitleLinks, showTitles } from './findAutoTitleLinks'

export interface TitleSource {
  find(noteId: string): string | undefined
  /** Current titles from the server, by link. Notes that the user can't read are omitted. */
  read(links: readonly string[]): Promise<ReadonlyMap<string, string>>
}

/** Limit of links sent to the server, which checks each one. Further links use the titles cached on this device. */
const maxAsked = 100

export type TitleFollower = ReturnType<typeof followTitles>

/**
 * Loads the title of each link once per opened note: first from this device, to avoid flicker, then from the server.
 */
export function followTitles(editor: Editor, source: TitleSource | undefined, onShown: (before: Node) => void) {
  let titles = new Map<string, string>()
  let asked = new Set<string>()

  /** Returns the document with the known link titles, before it is loaded into the editor. */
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
      // A link that is being edited gets its new title when the note is next opened.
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

    /** Call after a document was loaded into the editor. */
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

    /** Call when another note is shown. */
    forget(): void {
      titles = new Map()
      asked = new Set()
    },
  }
}

/** Only titles of notes: the text of a linked block is known only to the server. */
function findAll(links: Iterable<string>, find: TitleSource['find']): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const href of links) {
    const link = parseNoteLink(href)
    const title = link?.blockId === null && find(link.noteId)
    if (title) found.set(href, title)
  }
  return found
}
