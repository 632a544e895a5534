import { TaskItem } from '@tiptap/extension-list'

/** Its text is the item's own `div`, where there is one; a formula or video in the item has a `div` as well. */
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
