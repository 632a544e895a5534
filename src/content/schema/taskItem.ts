import { TaskItem } from '@tiptap/extension-list'

/**
 * Parses the content from the `div` after the label, if there is one. Formulas and videos in the item are `div`
 * elements, too.
 */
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
