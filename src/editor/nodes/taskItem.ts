import { taskItem as plainTaskItem } from '@/content/schema/taskItem'
import { getLastTouchTime } from '../viewState/lastTouch'

/** In ms between a touch and the change of the checkbox that it causes. */
const touchTimeout = 800

/** A tap ticks a task without opening the keyboard. After a click, the text has the focus, for example for undo. */
export const taskItem = plainTaskItem.extend({
  addNodeView() {
    const createView = this.parent?.()
    if (!createView) return null
    return (props) => {
      const view = createView(props)
      const { editor, getPos } = props
      const tick = (event: Event) => {
        const position = getPos()
        const isTouched = Date.now() - getLastTouchTime() < touchTimeout
        if (!isTouched || !editor.isEditable || position === undefined) return
        event.stopPropagation()
        const { checked } = event.target as HTMLInputElement
        editor.view.dispatch(editor.state.tr.setNodeAttribute(position, 'checked', checked))
      }
      // The label, not the item, which contains the checkboxes of nested tasks, too.
      view.dom.firstChild?.addEventListener('change', tick, true)
      return view
    }
  },
})
