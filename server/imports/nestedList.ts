/**
 * Turns a flat list of items with levels into nested HTML lists, where each run of one kind
 * becomes a list and deeper items are rendered recursively inside the item before them.
 */
export interface ListItem {
  level: number
  kind: 'bullet' | 'order' | 'task'
  html: string
  isChecked?: boolean
  start?: number
}

/** Renders items as nested HTML lists by their `level`, of which 1 is the outermost. */
export function renderList(items: readonly ListItem[]): string {
  const [first] = items
  if (!first) return ''
  const level = items.reduce((least, item) => Math.min(least, item.level), first.level)
  let html = ''
  for (let i = 0; i < items.length; ) {
    const { kind, start = 1 } = items[i] as ListItem
    let list = ''
    while (i < items.length && ((items[i] as ListItem).kind === kind || (items[i] as ListItem).level > level)) {
      const item = items[i] as ListItem
      // An explicit `start` on an item of this level ends the list, so that the numbering can
      // begin anew.
      if (list && item.start && item.level === level) break
      i += 1
      const children: ListItem[] = []
      while (i < items.length && (items[i] as ListItem).level > level) children.push(items[i++] as ListItem)
      const isTask = kind === 'task'
      const attributes = isTask ? ` data-type="taskItem" data-checked="${item.isChecked === true}"` : ''
      // An item that is deeper than the list but has no parent gets an `<li>` around its own
      // nested list, as the first one does with levels 2, 1.
      const text = item.level > level ? renderList([item, ...children]) : `<p>${item.html}</p>${renderList(children)}`
      list += `<li${attributes}>${text}</li>`
    }
    if (kind === 'order') html += `<ol${start > 1 ? ` start="${start}"` : ''}>${list}</ol>`
    else html += kind === 'task' ? `<ul data-type="taskList">${list}</ul>` : `<ul>${list}</ul>`
  }
  return html
}
