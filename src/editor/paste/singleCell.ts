/** The only cell of a copied table with a single cell, which is pasted as text; null otherwise. */
export function findSingleCell(root: Element): Element | null {
  const [table, ...others] = root.querySelectorAll('table')
  const [cell, ...cells] = table?.querySelectorAll('td, th') ?? []
  const isAlone = others.length === 0 && cells.length === 0 && root.textContent?.trim() === cell?.textContent?.trim()
  return cell && isAlone ? cell : null
}
