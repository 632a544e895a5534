import { announce } from '@/lib/events'

export const TREE_CHANGED_EVENT = 'sorna:knowledge-tree-changed'
export const FOCUS_TREE_EVENT = 'sorna:focus-knowledge-tree'

export function announceTreeChange(reason: string, more: { noteId?: string } = {}): void {
  announce(TREE_CHANGED_EVENT, { reason, ...more })
}
