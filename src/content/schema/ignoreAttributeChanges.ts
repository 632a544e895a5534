import type { MarkViewRenderer } from '@tiptap/core'
import { DOMSerializer } from '@tiptap/pm/model'

/** Mark view for `addMarkView`. Browser extensions for dark pages change the colours in a text: these aren't edits. */
export const ignoreAttributeChanges: MarkViewRenderer = ({ mark, inline }) => {
  const { dom, contentDOM } = DOMSerializer.renderSpec(document, mark.type.spec.toDOM?.(mark, inline) ?? ['span', 0])
  return { dom, contentDOM, ignoreMutation: ({ type }) => type === 'attributes' }
}
