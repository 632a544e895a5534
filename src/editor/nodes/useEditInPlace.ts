import type { Editor } from '@tiptap/core'
import type { Node as DocumentNode } from '@tiptap/pm/model'
import { NodeSelection, TextSelection } from '@tiptap/pm/state'
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { setCaretAfter } from '@/content/schema/typedBlock'
import { isComposing } from '@/lib/isComposing'
import { useObservableValue } from '@/lib/observableValue'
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
const keepWithin = 800
const keepers = new WeakMap<Editor, (document: DocumentNode) => void>()
const openBoxes = new WeakMap<Editor, () => void>()

/** While the user types in an edit box, calls back with the document including the draft. */
export function onInPlaceDraft(editor: Editor, keep: (document: DocumentNode) => void): void {
  keepers.set(editor, keep)
}

/** Writes the draft of an open edit box to the document. Call before saving, closing or merging. The box stays open. */
export function saveInPlaceDraft(editor: Editor): void {
  openBoxes.get(editor)?.()
}

/**
 * Edits a node's text in a small box, which opens on double click and closes on save or Escape. `write` converts the
 * draft to the node's attributes; it returns null to delete the node.
 */
export function useEditInPlace<T extends Draft>(
  view: NodeViewProps,
  read: () => T,
  write: (draft: T) => Attributes | null,
) {
  const [draft, setDraft] = useState<T | null>(null)
  const box = useRef<HTMLElement>(null)
  const opened = useRef<OpenBox<T>>(null)
  const isEditing = draft !== null

  useEffect(() => {
    if (!isEditing) return
    const field = box.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>('[data-first-field]')
    field?.focus()
    if (field?.dataset.firstField === 'end') field.setSelectionRange(field.value.length, field.value.length)
    else field?.select()
  }, [isEditing])

  const isNew = (attributes: Attributes) =>
    Object.entries(attributes).some(([name, value]) => value !== view.node.attrs[name])

  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const isKept = useRef(false)
  const keep = useEffectEvent(() => {
    timer.current = undefined
    const place = view.getPos()
    const attributes = draft === null ? null : write(draft)
    if (!attributes || place === undefined || !(isKept.current || isNew(attributes))) return
    const { tr } = view.editor.state
    for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(place, name, value)
    isKept.current = true
    keepers.get(view.editor)?.(tr.doc)
  })
  useEffect(() => {
    if (draft !== null) timer.current ??= setTimeout(() => keep(), keepWithin)
  }, [draft])
  useEffect(() => () => clearTimeout(timer.current), [])

  const save = () => {
    const attributes = draft === null ? null : write(draft)
    if (!opened.current || !attributes || !isNew(attributes) || !isEditorWritable(view.editor)) return
    opened.current.saved = attributes
    view.updateAttributes(attributes)
  }

  const latestSave = useLatest(save)
  useEffect(() => {
    if (!isEditing) return
    openBoxes.set(view.editor, () => latestSave.current())
    return () => void openBoxes.delete(view.editor)
  }, [isEditing, view.editor])

  const holdsOwn = (name: string) => opened.current?.saved?.[name] === view.node.attrs[name]

  const followNode = useEffectEvent(() => {
    if (!opened.current || draft === null) return
    const { base, saved } = opened.current
    const now = read()
    opened.current.base = now
    if (!saved || !Object.keys(saved).every(holdsOwn)) setDraft(joinDrafts(base, draft, now))
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: other users may change the node, too
  useLayoutEffect(() => followNode(), [view.node])

  const leave = () => {
    opened.current = null
    clearTimeout(timer.current)
    timer.current = undefined
    setDraft(null)
    setTimeout(() => {
      // Doesn't take the focus from another field.
      const isFree = !document.activeElement || document.activeElement === document.body
      if (!isFree || view.editor.isDestroyed) return
      passNode(view.editor)
      view.editor.view.focus()
    })
  }

  const isWritable = useObservableValue(editableState(view.editor))
  const end = useEffectEvent(leave)
  useEffect(() => {
    if (isEditing && !isWritable) end()
  }, [isEditing, isWritable])

  useLayer(isEditing, () => {
    const { before = {}, saved } = opened.current ?? {}
    const own = Object.keys(saved ?? {}).filter(holdsOwn)
    leave()
    if (own.length > 0) view.updateAttributes(Object.fromEntries(own.map((name) => [name, before[name]])))
    if (isKept.current) keepers.get(view.editor)?.(view.editor.state.doc)
  })

  /** Saving removes the box, whose blur event calls this again: the second call does nothing. */
  const commit = () => {
    if (draft === null || !opened.current) return
    leave()
    if (!isEditorWritable(view.editor)) return
    const attributes = write(draft)
    if (!attributes) view.deleteNode()
    else if (isNew(attributes)) view.updateAttributes(attributes)
  }

  return {
    draft,
    setDraft,
    start: () => {
      if (!isEditorWritable(view.editor)) return
      selectNode(view)
      isKept.current = false
      opened.current = { before: view.node.attrs, saved: null, base: read() }
      setDraft(opened.current.base)
    },
    /** Props of the element around the fields. `entersWith`: Enter saves alone, or only with Ctrl or Cmd. */
    boxProps(entersWith: 'enter' | 'modifier') {
      return {
        ref: (element: HTMLElement | null) => {
          box.current = element
        },
        onKeyDown: (event: KeyboardEvent) => {
          // Enter that ends an IME composition must not save.
          if (isComposing(event.nativeEvent)) return
          const hasModifier = event.metaKey || event.ctrlKey
          const key = event.key.toLowerCase()
          // Undoing a formula opens its empty box. Until the user types in it, undo and redo continue in the note.
          const isHistory = (key === 'z' || key === 'y') && draft === opened.current?.base
          if (hasModifier && (key === 's' || isHistory)) {
            event.preventDefault()
            if (isHistory) leave()
            else commit()
            // Forwards the key to the editor, which doesn't receive events of this box.
            const { view: editorView } = view.editor
            editorView.someProp('handleKeyDown', (handle) => handle(editorView, event.nativeEvent))
            return
          }
          const saves = event.key === 'Enter' && (entersWith === 'enter' || hasModifier)
          if (!saves) return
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

function joinDrafts<T extends Draft>(base: T, own: T, other: T): T {
  if (typeof own === 'string') return mergeTexts(String(base), own, String(other)) as T
  const [old, theirs] = [base, other] as [Record<string, string>, Record<string, string>]
  const fields = Object.entries<string>(own)
  return Object.fromEntries(
    fields.map(([name, text]) => [name, mergeTexts(old[name] ?? '', text, theirs[name] ?? '')]),
  ) as T
}

/** Moves the caret after the node, so that typing doesn't replace it. */
function passNode({ state, view }: Editor): void {
  const { selection, doc, tr } = state
  if (!(selection instanceof NodeSelection)) return
  const { type, attrs } = selection.node
  // After editing a footnote, the caret returns to its reference in the text.
  if (type.name === 'footnoteDefinition') {
    const reference = findReference(doc, attrs.identifier)
    if (reference === null) return
    tr.setSelection(TextSelection.create(doc, reference + 1))
  } else setCaretAfter(tr, selection.to)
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
