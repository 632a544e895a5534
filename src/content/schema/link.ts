import { Link, type LinkOptions } from '@tiptap/extension-link'
import { endOfAddress, relBeside } from '../linkRule'
import { asWritten } from './image'

/** Class names that came with a link would reach the application's own styles, and lay it over the window. */
export const link = Link.extend({
  addOptions() {
    const options = this.parent?.() as LinkOptions
    return {
      ...options,
      /** The editor's own links end before the sentence. */
      shouldAutoLink: (address) => endOfAddress(address) === address.length && options.shouldAutoLink(address),
    }
  },

  addAttributes() {
    const attributes = this.parent?.() ?? {}
    return {
      ...attributes,
      title: { ...attributes.title, parseHTML: asWritten('title') },
      rel: {
        ...attributes.rel,
        renderHTML: ({ href, target, rel }) => ({ rel: target ? relBeside(href, rel) : rel }),
      },
      class: { default: null, parseHTML: () => null, rendered: false },
    }
  },
})
