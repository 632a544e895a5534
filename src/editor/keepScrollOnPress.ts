import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/** In milliseconds: the editor restores its selection within this time after a press has given it the focus. */
const focusDelay = 250

/**
 * A press on a picture gives the editor the focus. It would then scroll to its old selection, often the beginning of the
 * note, while the user is dragging the picture.
 */
export const keepScrollOnPress = Extension.create({
  name: 'sornaKeepScrollOnPress',
  addProseMirrorPlugins() {
    let focusedAt = Number.NEGATIVE_INFINITY
    return [
      new Plugin({
        props: {
          handleScrollToSelection: () => performance.now() - focusedAt < focusDelay,
          handleDOMEvents: {
            mousedown(view) {
              if (!view.hasFocus()) focusedAt = performance.now()
            },
          },
        },
      }),
    ]
  },
})
