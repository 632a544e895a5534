import { TaskItem } from '@tiptap/extension-list'

/** Formulas and videos in the item are `div` elements, too: the content is the one after the label. */
export const taskItem = TaskItem.extend({
  parseHTML() {
    return [
      {
        tag: 'li[data-type="taskItem"]',
        priority: 51,
        contentElement: (element: HTMLElement) => element.querySelector<HTMLElement>(':scope > label + div') ?? element,
      },
    ]
  },
}).configure({ nested: true })
