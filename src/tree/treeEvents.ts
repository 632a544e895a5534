export const TREE_CHANGED_EVENT = 'sorna:knowledge-tree-changed'
export const FOCUS_TREE_EVENT = 'sorna:focus-knowledge-tree'
