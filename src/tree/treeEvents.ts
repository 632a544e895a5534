/**
 * Event names; the second must equal the literal in `useFocusRequests`.
 */
export const treeChangedEvent = 'sorna:knowledge-tree-changed'
export const focusTreeEvent = 'sorna:focus-knowledge-tree'
