export interface ListItem {
  /** 1 is the outermost level. */
  level: number
  kind: 'bullet' | 'order' | 'task'
  html: string
  isChecked?: boolean
  /** First number of an ordered list. */
  start?: number
}

export function nestedList(items: readonly ListItem[]): string {
  const [first] = items
  if (!first) return ''
  const level = items.reduce((least, item) => Math.min(least, item.level), first.level)
  let html = ''
  for (let at = 0; at < items.length; ) {
    const { kind, start = 1 } = items[at] as ListItem
    let list = ''
    while (at < items.length && ((items[at] as ListItem).kind === kind || (items[at] as ListItem).level > level)) {
      const item = items[at] as ListItem
      if (list && item.start && item.level === level) break
      at += 1
      const inside: ListItem[] = []
      while (at < items.length && (items[at] as ListItem).level > level) inside.push(items[at++] as ListItem)
      const isTask = kind === 'task'
      const attributes = isTask ? ` data-type="taskItem" data-checked="${item.isChecked === true}"` : ''
      const text = item.level > level ? nestedList([item, ...inside]) : `<p>${item.html}</p>${nestedList(inside)}`
      list += `<li${attributes}>${text}</li>`
    }
    if (kind === 'order') html += `<ol${start > 1 ? ` start="${start}"` : ''}>${list}</ol>`
    else html += kind === 'task' ? `<ul data-type="taskList">${list}</ul>` : `<ul>${list}</ul>`
  }
  return html
}
