import { useSyncExternalStore } from 'react'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { createListeners } from '@/lib/listeners'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { documentNamed, type MindMapDocument, parseMindMapData } from '../document'
import { joinMindMaps } from '../joinMaps'
import { commitNodeEdit } from './operations'
import { applyChange, type Change, type EditorState, type Operation, openState, travelled } from './state'
import { updateNodeById } from './tree'
import '../texts'

export type MindMapEditor = ReturnType<typeof createMindMapEditor>

type Save = (document: MindMapDocument, title?: string) => void

/** One open map: runs operations on its state, and hands what they change to be saved. */
export function createMindMapEditor(map: MindMap, save: Save) {
  const stored = parseMindMapData(map.data)
  let state = openState(stored ?? documentNamed(map.title))
  /** Nothing may replace data that can't be read, unless the user says so. */
  let isUnreadable = stored === null && !!map.data
  let typed: { id: string; text: string; isSaved: boolean } | null = null
  const listeners = createListeners()
  const canWrite = map.permission === undefined || !['read', 'comment'].includes(map.permission)

  function set(next: EditorState): void {
    if (next === state) return
    state = next
    listeners.tell()
  }

  function run(operation: Operation): void {
    const change = operation(state)
    if (change) apply(change)
  }

  function apply(change: Change): void {
    const { notice, kind = 'step' } = change
    const isContent = change.document !== undefined && change.document !== state.document && kind !== 'shown'
    if (!canWrite && isContent) return
    if (isUnreadable && isContent) {
      if (kind === 'step') void askToReplace(change)
      return
    }
    if (notice) toast[notice.type](t(`mindMap.${notice.key}`))
    const before = state.document
    set(applyChange(state, change))
    if (isContent) saveAfter(before)
  }

  async function askToReplace(change: Change): Promise<void> {
    const question = { title: t('mindMap.unreadable'), confirmText: t('mindMap.replace'), danger: true }
    if (!(await showConfirmDialog(question))) return
    isUnreadable = false
    apply(change)
  }

  /** The map is named as its root. */
  function saveAfter(before: MindMapDocument): void {
    const { root } = state.document
    save(state.document, root.text === before.root.text ? undefined : root.text)
  }

  function travel(way: 'past' | 'future'): void {
    commit()
    if (!canWrite || state[way].length === 0) return
    const before = state.document
    set(travelled(state, way))
    saveAfter(before)
  }

  /** The node being written keeps its text, whatever comes next. */
  function commit(): void {
    if (!typed) return
    const { id, text, isSaved } = typed
    typed = null
    const before = state.document
    run(commitNodeEdit(id, text, t('mindMap.newNode')))
    // Typed, and taken back.
    if (isSaved && state.document === before) save(before, id === before.root.id ? before.root.text : undefined)
  }

  return {
    canWrite,
    getState: () => state,
    subscribe(listener: () => void) {
      return listeners.add(listener)
    },
    run,
    undo: () => travel('past'),
    redo: () => travel('future'),
    /** Not part of the state, so that a key redraws its own field alone. */
    type(id: string, text: string) {
      const isOpening = typed?.id !== id
      typed = { id, text, isSaved: !isOpening }
      if (isOpening || !canWrite || isUnreadable || !text.trim()) return
      // On its way already: a browser may die in the middle of a word.
      const { document } = state
      const root = updateNodeById(document.root, id, (node) => ({ ...node, text: text.trim() }))
      save({ ...document, root }, id === root.id ? root.text : undefined)
    },
    commit,
    /** Folding is for everybody; who may only read keeps it to the screen. */
    look(operation: Operation) {
      const change = operation(state)
      if (change) apply(canWrite ? change : { ...change, kind: 'shown' })
    },
    /** After a long pull: one step from what was before it. */
    record(before: MindMapDocument) {
      if (before === state.document) return
      const { document } = state
      if (isUnreadable) {
        set({ ...state, document: before })
        return void askToReplace({ document })
      }
      set({ ...applyChange({ ...state, document: before }, { document }) })
      saveAfter(before)
    },
    /** Others have written, too. What can be undone leaves their work alone. */
    join(document: MindMapDocument) {
      const now = state.document
      function carry(steps: readonly MindMapDocument[]): MindMapDocument[] {
        const carried: MindMapDocument[] = []
        for (const step of steps.toReversed()) {
          const over = joinMindMaps(now, step, document)
          if (!over) break
          carried.unshift(over)
        }
        return carried
      }
      const [past, future] = [carry(state.past), carry(state.future)]
      set({ ...applyChange(state, { document, kind: 'shown' }), past, future })
    },
  }
}

/** What of the state a component draws; it is drawn again only when that changes. */
export function useEditor<T>(editor: MindMapEditor, read: (state: EditorState) => T): T {
  return useSyncExternalStore(editor.subscribe, () => read(editor.getState()))
}
