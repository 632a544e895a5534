export interface ListItem {
  /** 1 is the outermost level. */
  level: number
  kind: 'bullet' | 'order' | 'task'
  html: string
  isChecked?: boolean
  /** First number of an ordered list. */
  start?: number
}

export function renderNestedList(items: readonly ListItem[]): string {
  const [first] = items
  if (!first) return ''
  const level = items.reduce((least, item) => Math.min(least, item.level), first.level)
  let html = ''
  for (let index = 0; index < items.length; ) {
    const { kind, start = 1 } = items[index] as ListItem
    let list = ''
    while (
      index < items.length &&
      ((items[index] as ListItem).kind === kind || (items[index] as ListItem).level > level)
    ) {
      const item = items[index] as ListItem
      if (list && item.start && item.level === level) break
      index += 1
      const children: ListItem[] = []
      while (index < items.length && (items[index] as ListItem).level > level) children.push(items[index++] as ListItem)
      const isTask = kind === 'task'
      const attributes = isTask ? ` data-type="taskItem" data-checked="${item.isChecked === true}"` : ''
      const text =
        item.level > level ? renderNestedList([item, ...children]) : `<p>${item.html}</p>${renderNestedList(children)}`
      list += `<li${attributes}>${text}</li>`
    }
    if (kind === 'order') html += `<ol${start > 1 ? ` start="${start}"` : ''}>${list}</ol>`
    else html += kind === 'task' ? `<ul data-type="taskList">${list}</ul>` : `<ul>${list}</ul>`
  }
  return html
}
