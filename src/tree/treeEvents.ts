/** Every view of the tree loads again when this arrives, whatever the reason. */
export const TREE_CHANGED_EVENT = 'sorna:knowledge-tree-changed'
/** The visible tree puts `query`, if there is one, into its filter box and takes the keyboard. */
export const FOCUS_TREE_EVENT = 'sorna:focus-knowledge-tree'

export function announceTreeChange(reason: string, more: object = {}): void {
  window.dispatchEvent(new CustomEvent(TREE_CHANGED_EVENT, { detail: { reason, ...more } }))
}
