/* Browsers that translate a page replace its texts with `<font>` elements. React still refers to the original texts: the
page would crash as soon as one is removed, and changed texts would never be shown. So each original returns to its place
before it is used; the browser then translates it again. */

/** Texts with their translations, and translations with the texts that have replaced them since. */
const replacements = new WeakMap<Node, Node>()

/** Call once at start. */
export function tolerateTranslation(): void {
  const { removeChild, insertBefore } = Node.prototype
  const { get: getValue, set: setValue } = Object.getOwnPropertyDescriptor(Node.prototype, 'nodeValue') ?? {}
  new MutationObserver(rememberReplacements).observe(document.body, { childList: true, subtree: true })

  Node.prototype.removeChild = function <T extends Node>(this: Node, child: T): T {
    if (child.parentNode !== this) restore(child)
    return removeChild.call(this, child) as T
  }
  Node.prototype.insertBefore = function <T extends Node>(this: Node, node: T, next: Node | null): T {
    if (next && next.parentNode !== this) restore(next)
    return insertBefore.call(this, node, next) as T
  }
  Object.defineProperty(Node.prototype, 'nodeValue', {
    configurable: true,
    enumerable: true,
    get: getValue,
    set(this: Node, value: string | null) {
      restore(this)
      setValue?.call(this, value)
    },
  })
}

function rememberReplacements(records: readonly MutationRecord[]): void {
  for (const { removedNodes, addedNodes, previousSibling, nextSibling } of records) {
    const [removed] = removedNodes
    // Texts that were only moved are elsewhere now. Some browsers keep them inside the translation.
    if (!removed || (removed.parentNode && !isTranslation(removed.parentNode))) continue
    // The translation is inserted in the same step, or before that beside the text.
    const added = addedNodes[0] ?? [previousSibling, nextSibling].find(isTranslation)
    if (added && (isTranslation(added) || isTranslation(removed))) replacements.set(removed, added)
  }
}

const isTranslation = (node: Node | null | undefined) => node?.nodeName === 'FONT'

function restore(text: Node): void {
  let shown = replacements.get(text)
  while (shown && shown !== text && !shown.parentNode) shown = replacements.get(shown)
  replacements.delete(text)
  if (shown && shown !== text) shown.parentNode?.replaceChild(text, shown)
}
