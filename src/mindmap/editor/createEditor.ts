import { useSyncExternalStore } from 'react'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { createObservableValue } from '@/lib/observableValue'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { documentNamed, type MindMapDocument, parseMindMapData } from '../document'
import { mergeMindMaps } from '../mergeMindMaps'
import { commitNodeEdit } from './operations'
import {
  applyChange,
  type Change,
  createEditorState,
  type EditorState,
  type Operation,
  stepThroughHistory,
} from './state'
import { findNodeById, updateNodeById, withLocalCollapsedState } from './tree'
import '../texts'

export type MindMapEditor = ReturnType<typeof createMindMapEditor>

type Save = (document: MindMapDocument, title?: string) => void

export const mayWriteIn = ({ permission }: Pick<MindMap, 'permission'>) =>
  permission === undefined || !['read', 'comment'].includes(permission)

/** One open map: runs operations on its state, and hands what they change to be saved. */
export function createMindMapEditor(map: MindMap, save: Save) {
  const stored = parseMindMapData(map.data)
  const state = createObservableValue(createEditorState(stored ?? documentNamed(map.title)))
  /** Nothing may replace data that can't be read, unless the user says so. */
  let isUnreadable = stored === null && !!map.data
  let typed: { id: string; text: string; isSaved: boolean } | null = null
  const canWrite = mayWriteIn(map)

  function run(operation: Operation): void {
    const change = operation(state.get())
    if (change) apply(change)
  }

  function apply(change: Change): void {
    const { notice, kind = 'step' } = change
    const isContent = change.document !== undefined && change.document !== state.get().document && kind !== 'shown'
    if (!canWrite && isContent) return
    if (isUnreadable && isContent) {
      if (kind === 'step') void askToReplace(change)
      return
    }
    if (notice) toast[notice.kind](t(`mindMap.${notice.key}`))
    const before = state.get().document
    state.set(applyChange(state.get(), change))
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
    const { root } = state.get().document
    save(state.get().document, root.text === before.root.text ? undefined : root.text)
  }

  function travel(way: 'past' | 'future'): void {
    commit()
    if (!canWrite || state.get()[way].length === 0) return
    const before = state.get().document
    state.set(stepThroughHistory(state.get(), way))
    saveAfter(before)
  }

  /** The node being written keeps its text, whatever comes next. */
  function commit(): void {
    if (!typed) return
    const { id, isSaved } = typed
    const before = state.get().document
    // Others may have renamed it under a field in which nobody has typed.
    const text = isSaved ? typed.text : (findNodeById(before.root, id)?.text ?? typed.text)
    typed = null
    run(commitNodeEdit(id, text, t('mindMap.newNode')))
    // Typed, and taken back.
    if (isSaved && state.get().document === before) save(before, id === before.root.id ? before.root.text : undefined)
  }

  return {
    canWrite,
    getState: state.get,
    subscribe: state.subscribe,
    run,
    undo: () => travel('past'),
    redo: () => travel('future'),
    /** Not part of the state, so that a key redraws its own field alone. */
    type(id: string, text: string) {
      const isOpening = typed?.id !== id
      typed = { id, text, isSaved: !isOpening }
      if (isOpening || !canWrite || isUnreadable || !text.trim()) return
      // On its way already: a browser may die in the middle of a word.
      const { document } = state.get()
      const root = updateNodeById(document.root, id, (node) => ({ ...node, text: text.trim() }))
      save({ ...document, root }, id === root.id ? root.text : undefined)
    },
    commit,
    /** Folding is for everybody; who may only read keeps it to the screen. */
    look(operation: Operation) {
      const change = operation(state.get())
      if (change) apply(canWrite ? change : { ...change, kind: 'shown' })
    },
    /** After a long pull: one step from what was before it. */
    record(before: MindMapDocument) {
      if (before === state.get().document) return
      const { document } = state.get()
      if (isUnreadable) {
        state.set({ ...state.get(), document: before })
        void askToReplace({ document })
        return
      }
      state.set({ ...applyChange({ ...state.get(), document: before }, { document }) })
      saveAfter(before)
    },
    /** Others have written, too. What can be undone leaves their work alone. */
    join(document: MindMapDocument) {
      const now = state.get().document
      const joined = { ...document, root: withLocalCollapsedState(document.root, now.root) }
      function carry(steps: readonly MindMapDocument[]): MindMapDocument[] {
        const carried: MindMapDocument[] = []
        for (const step of [...steps].reverse()) {
          const over = mergeMindMaps(now, step, joined)
          if (!over) break
          carried.unshift(over)
        }
        return carried
      }
      const [past, future] = [carry(state.get().past), carry(state.get().future)]
      state.set({ ...applyChange(state.get(), { document: joined, kind: 'shown' }), past, future })
    },
  }
}

/** What of the state a component draws; it is drawn again only when that changes. */
export function useEditor<T>(editor: MindMapEditor, read: (state: EditorState) => T): T {
  return useSyncExternalStore(editor.subscribe, () => read(editor.getState()))
}
