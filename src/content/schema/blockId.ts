import { Extension } from '@tiptap/core'
import { randomUuid } from '@/lib/randomUuid'
import { blockIdTypes } from '../derivedIds'

export const generateBlockId = () => `blk_${randomUuid()}`

/** Only declares the attribute. The visible editor adds a plugin that assigns ids. */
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
