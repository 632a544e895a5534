import { useSyncExternalStore } from 'react'
import type { MindMap } from '@/api/records'
import { t } from '@/i18n'
import { createObservableValue } from '@/lib/observableValue'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { createDocument, type MindMapDocument, parseMindMapData } from '../document'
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

/** The editor of an open map. It applies operations to its state and passes changes to `save`. */
export function createMindMapEditor(map: MindMap, save: Save) {
  const stored = parseMindMapData(map.data)
  const state = createObservableValue(createEditorState(stored ?? createDocument(map.title)))
  /** Unreadable data is only replaced after the user has confirmed it. */
  let isUnreadable = stored === null && !!map.data
  let pendingEdit: { id: string; text: string; isChanged: boolean } | null = null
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
      if (kind === 'step') void confirmReplacing(change)
      return
    }
    if (notice) toast[notice.kind](t(`mindMap.${notice.key}`))
    const before = state.get().document
    state.set(applyChange(state.get(), change))
    if (isContent) saveChange(before)
  }

  async function confirmReplacing(change: Change): Promise<void> {
    const question = { title: t('mindMap.unreadable'), confirmText: t('mindMap.replace'), danger: true }
    if (!(await showConfirmDialog(question))) return
    isUnreadable = false
    apply(change)
  }

  function saveChange(before: MindMapDocument): void {
    const { root } = state.get().document
    save(state.get().document, root.text === before.root.text ? undefined : root.text)
  }

  function stepHistory(direction: 'past' | 'future'): void {
    commit()
    if (!canWrite || state.get()[direction].length === 0) return
    const before = state.get().document
    state.set(stepThroughHistory(state.get(), direction))
    saveChange(before)
  }

  /** Applies the text of the node being edited. */
  function commit(): void {
    if (!pendingEdit) return
    const { id, isChanged } = pendingEdit
    const before = state.get().document
    // Others may have renamed the node while its field was open but unchanged.
    const text = isChanged ? pendingEdit.text : (findNodeById(before.root, id)?.text ?? pendingEdit.text)
    pendingEdit = null
    run(commitNodeEdit(id, text, t('mindMap.newNode')))
    // The text was changed and changed back, but the intermediate text was already sent.
    if (isChanged && state.get().document === before) save(before, id === before.root.id ? before.root.text : undefined)
  }

  return {
    canWrite,
    getState: state.get,
    subscribe: state.subscribe,
    run,
    undo: () => stepHistory('past'),
    redo: () => stepHistory('future'),
    /** Typed text isn't part of the state, so that typing only renders its field. */
    changeText(id: string, text: string) {
      const isOpening = pendingEdit?.id !== id
      pendingEdit = { id, text, isChanged: !isOpening }
      if (isOpening || !canWrite || isUnreadable || !text.trim()) return
      // Saves while typing, because the browser may be closed at any time.
      const { document } = state.get()
      const root = updateNodeById(document.root, id, (node) => ({ ...node, text: text.trim() }))
      save({ ...document, root }, id === root.id ? root.text : undefined)
    },
    commit,
    /** Applies operations of the view, such as folding. Without the right to write, they aren't saved. */
    runViewOperation(operation: Operation) {
      const change = operation(state.get())
      if (change) apply(canWrite ? change : { ...change, kind: 'shown' })
    },
    /** Records all changes since `before` as one undo step, for example after dragging. */
    recordStep(before: MindMapDocument) {
      if (before === state.get().document) return
      const { document } = state.get()
      if (isUnreadable) {
        state.set({ ...state.get(), document: before })
        void confirmReplacing({ document })
        return
      }
      state.set({ ...applyChange({ ...state.get(), document: before }, { document }) })
      saveChange(before)
    },
    /** Merges changes by others. Undo steps are updated, so that undoing keeps those changes. */
    mergeRemote(document: MindMapDocument) {
      const current = state.get().document
      const merged = { ...document, root: withLocalCollapsedState(document.root, current.root) }
      function rebaseSteps(steps: readonly MindMapDocument[]): MindMapDocument[] {
        const rebasedSteps: MindMapDocument[] = []
        for (const step of [...steps].reverse()) {
          const rebasedStep = mergeMindMaps(current, step, merged)
          if (!rebasedStep) break
          rebasedSteps.unshift(rebasedStep)
        }
        return rebasedSteps
      }
      const [past, future] = [rebaseSteps(state.get().past), rebaseSteps(state.get().future)]
      state.set({ ...applyChange(state.get(), { document: merged, kind: 'shown' }), past, future })
    },
  }
}

/** Selects a part of the editor state. The component renders only when that part changes. */
export function useEditor<T>(editor: MindMapEditor, read: (state: EditorState) => T): T {
  return useSyncExternalStore(editor.subscribe, () => read(editor.getState()))
}
