/**
 * Browsers that translate a page replace its texts with `<font>` elements. React still refers to the original texts,
 * and the page would crash as soon as one is removed, or something is inserted before it. Call once at start.
 */
export function tolerateTranslation(): void {
  const { removeChild, insertBefore } = Node.prototype

  Node.prototype.removeChild = function <T extends Node>(this: Node, child: T): T {
    if (!isReplacedText(this, child)) return removeChild.call(this, child) as T
    const translation = findTranslation(this, child)
    if (translation) removeChild.call(this, translation)
    return child
  }

  Node.prototype.insertBefore = function <T extends Node>(this: Node, node: T, next: Node | null): T {
    const isReplaced = next !== null && isReplacedText(this, next)
    return insertBefore.call(this, node, isReplaced ? findTranslation(this, next) : next) as T
  }
}

const isReplacedText = (parent: Node, node: Node) => node.nodeType === Node.TEXT_NODE && node.parentNode !== parent

/** null if several texts of the parent were translated: it is unknown which one this was. */
function findTranslation(parent: Node, text: Node): ChildNode | null {
  const translations = [...parent.childNodes].filter((child) => child.nodeName === 'FONT')
  return (
    translations.find((child) => child.contains(text)) ?? (translations.length === 1 ? translations[0] : null) ?? null
  )
}
