import { Extension } from '@tiptap/core'
import { randomUuid } from '@/lib/randomUuid'
import { blockIdTypes } from '../derivedIds'

export const generateBlockId = () => `blk_${randomUuid()}`

/** Declares the attribute only. The visible editor extends it with the plugin that gives out ids. */
export const blockId = Extension.create({
  name: 'blockId',

  addGlobalAttributes() {
    return [
      {
        types: blockIdTypes,
        attributes: {
          blockId: {
            default: null,
            parseHTML: (element) => element.getAttribute('data-block-id') || null,
            renderHTML: ({ blockId }) => (blockId ? { 'data-block-id': blockId } : {}),
          },
        },
      },
    ]
  },
})
