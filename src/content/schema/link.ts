import { Link } from '@tiptap/extension-link'

/** Class names that came with a link would reach the application's own styles, and lay it over the window. */
export const link = Link.extend({
  addAttributes() {
    return { ...this.parent?.(), class: { default: null, parseHTML: () => null, rendered: false } }
  },
})
