import { EditorSelection } from '@codemirror/state'
import { EditorView } from '@codemirror/view'

/** A triple click selects a line without its line break, so that replacing it doesn't join it with the next line. */
export const lineClicks = EditorView.mouseSelectionStyle.of((view, event) => {
  if (event.button !== 0 || event.detail !== 3 || event.shiftKey || event.ctrlKey || event.metaKey || event.altKey) {
    return null
  }
  const getPosition = ({ clientX, clientY }: MouseEvent) => view.posAtCoords({ x: clientX, y: clientY }, false)
  let start = getPosition(event)
  return {
    get(latest) {
      const { doc } = view.state
      const [first, last] = [doc.lineAt(start), doc.lineAt(getPosition(latest))]
      return first.from <= last.from
        ? EditorSelection.single(first.from, last.to)
        : EditorSelection.single(first.to, last.from)
    },
    update({ docChanged, changes }) {
      if (docChanged) start = changes.mapPos(start)
    },
  }
})
