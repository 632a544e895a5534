/*
 * Carries footnotes along with copied references and fits them into the note where they are
 * pasted. On copying, the serializer writes the text of each footnote into an attribute of its
 * reference. On pasting, adaptFootnotes reads these attributes from the HTML, renames references
 * where needed and returns the definitions that its caller has to insert.
 */
import { type Editor, Extension } from '@tiptap/core'
import { DOMSerializer, type Fragment, type Node, Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { adaptToWordProcessors } from '@/content/copiedMarkup'
import { renameFootnotes } from '@/content/mergeFootnotes'
import { takeNextNumber } from '@/content/passageFootnotes'
import { embedPictures } from './copiedPictures'

/* Copied references include their footnote, which isn't selected. Its identifier may be taken in another note. */

const contentAttribute = 'data-footnote-content'

export const copiedFootnotes = Extension.create({
  name: 'copiedFootnotes',
  addProseMirrorPlugins() {
    const { editor } = this
    // The serializer keeps the editor, not a document, so that footnotes are read from the state
    // at the time of copying.
    const clipboardSerializer = new CopySerializer(editor)
    return [new Plugin({ props: { clipboardSerializer } })]
  },
})

class CopySerializer extends DOMSerializer {
  constructor(private readonly editor: Editor) {
    super(DOMSerializer.nodesFromSchema(editor.schema), DOMSerializer.marksFromSchema(editor.schema))
  }

  /**
   * The base class calls this method again for the content of nested nodes, then with a target.
   * Pictures and word processor markup are handled only in the outermost call, once the whole copy
   * exists.
   */
  override serializeFragment(...[fragment, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const copy = super.serializeFragment(fragment, options, target)
    const references = copy.querySelectorAll('sup[data-footnote-ref]')
    const footnotes = references.length > 0 ? readFootnotes(this.editor.state.doc.content) : undefined
    for (const reference of references) {
      const content = footnotes?.get(reference.getAttribute('data-footnote-ref') ?? '')
      // A reference whose footnote is missing or empty gets no attribute, and adaptFootnotes then
      // ignores it.
      if (content) reference.setAttribute(contentAttribute, content)
    }
    const isTopLevel = !target
    if (isTopLevel) {
      embedPictures(copy, this.editor.view)
      adaptToWordProcessors(copy)
    }
    return copy
  }
}

/** Adapts a pasted slice to the document, and returns the footnotes that have to be added to it. */
export function adaptFootnotes(passage: Slice, html: string, document: Node): { passage: Slice; footnotes: Node[] } {
  // The HTML is parsed a second time only if it contains footnotes.
  if (!html.includes(contentAttribute)) return { passage, footnotes: [] }
  const { schema } = document.type
  const copied = new DOMParser().parseFromString(html, 'text/html').querySelectorAll(`sup[${contentAttribute}]`)
  const pasted = readFootnotes(passage.content)
  const existing = readFootnotes(document.content)
  // Includes the identifiers in the pasted content, so that a new name can't collide with a
  // definition that is pasted itself.
  const usedIds = new Set([...pasted.keys(), ...existing.keys()])
  const newIds = new Map<string, string>()
  const footnotes: Node[] = []
  for (const reference of copied) {
    const identifier = reference.getAttribute('data-footnote-ref') ?? ''
    const content = reference.getAttribute(contentAttribute) ?? ''
    // Nothing to do if the definition was pasted too, an earlier reference has settled the name,
    // or the document has the same footnote under the same identifier.
    if (pasted.has(identifier) || newIds.has(identifier) || existing.get(identifier) === content) continue
    // If the document has 1 = "B" and 2 = "A", a pasted reference 1 with the text "A" becomes 2
    // and no definition is added. Without that 2, it would get a new number and its own
    // definition.
    const reusedId = [...existing].find(([, text]) => text === content)?.[0]
    const name = reusedId ?? (usedIds.has(identifier) ? takeNextNumber(usedIds) : identifier)
    newIds.set(identifier, name)
    usedIds.add(name)
    if (reusedId === undefined) footnotes.push(schema.node('footnoteDefinition', { identifier: name, content }))
  }
  if (newIds.size === 0) return { passage, footnotes }
  // Slices are immutable, so the references are renamed in the JSON form and a new slice is built
  // from it.
  return { passage: Slice.fromJSON(schema, renameFootnotes(passage.toJSON(), newIds)), footnotes }
}

/**
 * Maps identifiers to footnote texts, at any depth. If an identifier occurs twice, the last
 * definition counts.
 */
function readFootnotes(content: Fragment): Map<string, string> {
  const found = new Map<string, string>()
  content.descendants(({ type, attrs }) => {
    if (type.name === 'footnoteDefinition') found.set(attrs.identifier, attrs.content)
  })
  return found
}
