import { Link } from '@tiptap/extension-link'
import { relBeside } from '../linkRule'

/** Class names that came with a link would reach the application's own styles, and lay it over the window. */
export const link = Link.extend({
  addAttributes() {
    const attributes = this.parent?.() ?? {}
    return {
      ...attributes,
      rel: {
        ...attributes.rel,
        renderHTML: ({ href, target, rel }) => ({ rel: target ? relBeside(href, rel) : rel }),
      },
      class: { default: null, parseHTML: () => null, rendered: false },
    }
  },
})
