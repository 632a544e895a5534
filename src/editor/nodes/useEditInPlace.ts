import type { Editor } from '@tiptap/core'
import { redoDepth } from '@tiptap/pm/history'
import type { Node as DocumentNode } from '@tiptap/pm/model'
import { NodeSelection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { setCaretAfter } from '@/content/schema/typedBlock'
import { isComposing } from '@/lib/isComposing'
import { useObservableValue } from '@/lib/observableValue'
import { getShortcutKey } from '@/lib/shortcutKey'
import { mergeTexts } from '@/lib/threeWayMerge'
import { useLatest } from '@/lib/useLatest'
import { useLayer } from '@/ui/layers'
import { editableState } from '../editableState'
import { isEditorWritable } from '../isEditorWritable'
import { type NodeViewProps, selectNode } from './componentNodeView'

type Attributes = Record<string, unknown>
/** The text of the edit box: one field, or several by name. */
type Draft = string | Record<string, string>

interface OpenBox<T> {
  /** The node's attributes when the box was opened; restored by Escape. */
  before: Attributes
  /** The attributes that the box has saved to the node since. */
  saved: Attributes | null
  /** Merge base of the draft. */
  base: T
}

/** In ms: a crash loses at most the text typed in this time. */
const draftDelay = 800
const draftListeners = new WeakMap<Editor, (document: DocumentNode) => void>()
/** Empty nodes that were removed since no redo could fill them. An undo inserts the same objects again. */
const removedNodes = new WeakSet<DocumentNode>()
const openBoxSavers = new WeakMap<Editor, () => void>()

/** While the user types in an edit box, calls back with the document including the draft. */
export function onInPlaceDraft(editor: Editor, listener: (document: DocumentNode) => void): void {
  draftListeners.set(editor, listener)
}

/** Writes the draft of an open edit box to the document. Call before saving, closing or merging. The box stays open. */
export function saveInPlaceDraft(editor: Editor): void {
  openBoxSavers.get(editor)?.()
}

/** Edits a node's text in a box that opens on double click. If `toAttributes` returns null, the node is deleted. */
export function useEditInPlace<T extends Draft>(
  view: NodeViewProps,
  readNode: () => T,
  toAttributes: (draft: T) => Attributes | null,
) {
  const [draft, setDraft] = useState<T | null>(null)
  const box = useRef<HTMLElement>(null)
  const openBox = useRef<OpenBox<T>>(null)
  const isEditing = draft !== null

  useEffect(() => {
    if (!isEditing) return
    const field = box.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>('[data-first-field]')
    field?.focus()
    if (field?.dataset.firstField === 'end') field.setSelectionRange(field.value.length, field.value.length)
    else field?.select()
  }, [isEditing])

  const differsFromNode = (attributes: Attributes) =>
    Object.entries(attributes).some(([name, value]) => value !== view.node.attrs[name])

  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const hasStoredDraft = useRef(false)
  const storeDraft = useEffectEvent(() => {
    timer.current = undefined
    const position = view.getPos()
    const attributes = draft === null ? null : toAttributes(draft)
    if (!attributes || position === undefined || !(hasStoredDraft.current || differsFromNode(attributes))) return
    const { tr } = view.editor.state
    for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(position, name, value)
    hasStoredDraft.current = true
    draftListeners.get(view.editor)?.(tr.doc)
  })
  useEffect(() => {
    if (draft !== null) timer.current ??= setTimeout(() => storeDraft(), draftDelay)
  }, [draft])
  useEffect(() => () => clearTimeout(timer.current), [])

  const save = () => {
    const attributes = draft === null ? null : toAttributes(draft)
    if (!openBox.current || !attributes || !differsFromNode(attributes) || !isEditorWritable(view.editor)) return
    openBox.current.saved = attributes
    view.updateAttributes(attributes)
  }

  const latestSave = useLatest(save)
  useEffect(() => {
    if (!isEditing) return
    openBoxSavers.set(view.editor, () => latestSave.current())
    return () => void openBoxSavers.delete(view.editor)
  }, [isEditing, view.editor])

  const isStillSaved = (name: string) => openBox.current?.saved?.[name] === view.node.attrs[name]

  const mergeNodeChange = useEffectEvent(() => {
    if (!openBox.current || draft === null) return
    const { base, saved } = openBox.current
    const nodeDraft = readNode()
    openBox.current.base = nodeDraft
    if (!saved || !Object.keys(saved).every(isStillSaved)) setDraft(mergeDrafts(base, draft, nodeDraft))
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: other users may change the node, too
  useLayoutEffect(() => mergeNodeChange(), [view.node])

  /** An undo may leave an empty node. It stays only as long as a redo can bring its text back. */
  const [awaitsRedo, setAwaitsRedo] = useState(() => removedNodes.has(view.node))
  const removeWithoutRedo = useEffectEvent((edit: Transaction) => {
    const { state, view: editorView } = view.editor
    if (redoDepth(state) > 0) return
    setAwaitsRedo(false)
    const position = view.getPos()
    const node = position === undefined ? null : state.doc.nodeAt(position)
    if (position === undefined || !node?.eq(view.node) || isEditing || toAttributes(readNode())) return
    removedNodes.add(node)
    // Undone together with the edit that has cleared the redo steps.
    const tr = state.tr.delete(position, position + node.nodeSize).setMeta('appendedTransaction', edit)
    editorView.dispatch(tr)
  })
  useEffect(() => {
    if (!awaitsRedo) return
    const onTransaction = ({ transaction }: { transaction: Transaction }) => removeWithoutRedo(transaction)
    view.editor.on('transaction', onTransaction)
    return () => void view.editor.off('transaction', onTransaction)
  }, [awaitsRedo, view.editor])

  const closeBox = (movesCaret = true) => {
    openBox.current = null
    setAwaitsRedo(redoDepth(view.editor.state) > 0)
    clearTimeout(timer.current)
    timer.current = undefined
    setDraft(null)
    setTimeout(() => {
      // Doesn't take the focus from another field.
      const isFocusFree = !document.activeElement || document.activeElement === document.body
      if (!isFocusFree || view.editor.isDestroyed) return
      if (movesCaret) moveCaretAfterNode(view.editor)
      view.editor.view.focus()
    })
  }

  const isWritable = useObservableValue(editableState(view.editor))
  const closeReadOnlyBox = useEffectEvent(() => closeBox())
  useEffect(() => {
    if (isEditing && !isWritable) closeReadOnlyBox()
  }, [isEditing, isWritable])

  useLayer(isEditing, () => {
    const { before = {}, saved } = openBox.current ?? {}
    const unchanged = Object.keys(saved ?? {}).filter(isStillSaved)
    closeBox()
    if (unchanged.length > 0) view.updateAttributes(Object.fromEntries(unchanged.map((name) => [name, before[name]])))
    if (hasStoredDraft.current) draftListeners.get(view.editor)?.(view.editor.state.doc)
  })

  /** Saving removes the box, whose blur event calls this again: the second call does nothing. */
  const commit = () => {
    if (draft === null || !openBox.current) return
    // Deleting the empty node whose box an undo has opened would clear the redo steps.
    const keepsNode = draft === openBox.current.base && redoDepth(view.editor.state) > 0
    closeBox()
    if (keepsNode || !isEditorWritable(view.editor)) return
    const attributes = toAttributes(draft)
    if (!attributes) view.deleteNode()
    else if (differsFromNode(attributes)) view.updateAttributes(attributes)
  }

  return {
    draft,
    setDraft,
    startEditing: () => {
      if (!isEditorWritable(view.editor)) return
      selectNode(view)
      hasStoredDraft.current = false
      openBox.current = { before: view.node.attrs, saved: null, base: readNode() }
      setDraft(openBox.current.base)
    },
    /** Props of the element around the fields. `saveKey`: Enter saves alone, or only with Ctrl or Cmd. */
    boxProps(saveKey: 'enter' | 'modifier') {
      return {
        ref: (element: HTMLElement | null) => {
          box.current = element
        },
        onKeyDown: (event: KeyboardEvent) => {
          // Enter that ends an IME composition must not save.
          if (isComposing(event.nativeEvent)) return
          const hasModifier = event.metaKey || event.ctrlKey
          const key = getShortcutKey(event)
          // Undoing a formula opens its empty box. Until the user types in it, undo and redo continue in the note.
          const isUndoOrRedo = (key === 'z' || key === 'y') && draft === openBox.current?.base
          if (hasModifier && (key === 's' || isUndoOrRedo)) {
            event.preventDefault()
            if (isUndoOrRedo) closeBox(false)
            else commit()
            // Forwards the key to the editor, which doesn't receive events of this box.
            const { view: editorView } = view.editor
            editorView.someProp('handleKeyDown', (handle) => handle(editorView, event.nativeEvent))
            return
          }
          const isSaveKey = event.key === 'Enter' && (saveKey === 'enter' || hasModifier)
          if (!isSaveKey) return
          event.preventDefault()
          event.stopPropagation()
          commit()
        },
        onBlur: (event: { relatedTarget: EventTarget | null }) => {
          if (!(event.relatedTarget instanceof Node) || !box.current?.contains(event.relatedTarget)) commit()
        },
      }
    },
  }
}

function mergeDrafts<T extends Draft>(base: T, draft: T, other: T): T {
  if (typeof draft === 'string') return mergeTexts(String(base), draft, String(other)) as T
  const [bases, theirs] = [base, other] as [Record<string, string>, Record<string, string>]
  const fields = Object.entries<string>(draft)
  return Object.fromEntries(
    fields.map(([name, text]) => [name, mergeTexts(bases[name] ?? '', text, theirs[name] ?? '')]),
  ) as T
}

function moveCaretAfterNode({ state, view }: Editor): void {
  const { selection, doc, tr } = state
  if (!(selection instanceof NodeSelection)) return
  const { type, attrs } = selection.node
  // After editing a footnote, the caret returns to its reference in the text.
  if (type.name === 'footnoteDefinition') {
    const reference = findReference(doc, attrs.identifier)
    if (reference === null) return
    tr.setSelection(TextSelection.create(doc, reference + 1))
  } else setCaretAfter(tr, selection.to)
  // A new paragraph would clear the redo steps. Without it, the node stays selected, and typing continues after it.
  if (tr.docChanged && redoDepth(state) > 0) return
  view.dispatch(tr)
}

function findReference(document: DocumentNode, identifier: string): number | null {
  let found: number | null = null
  document.descendants(({ type, attrs }, position) => {
    if (type.name === 'footnoteReference' && attrs.identifier === identifier) found ??= position
    return found === null
  })
  return found
}
