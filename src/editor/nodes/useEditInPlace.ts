import type { Editor } from '@tiptap/core'
import { NodeSelection } from '@tiptap/pm/state'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { placeCaretBehind } from '@/content/schema/typedBlock'
import { isComposing } from '@/lib/isComposing'
import { useLayer } from '@/ui/layers'
import { isEditorWritable } from '../isEditorWritable'
import { type NodeViewProps, selectNode } from './componentNodeView'

/** Before a note is saved or left: what stands in an open box belongs to it. */
export function closeOpenBox({ view }: Editor): void {
  const { activeElement } = document
  if (activeElement instanceof HTMLElement && activeElement !== view.dom && view.dom.contains(activeElement)) {
    activeElement.blur()
  }
}

/** A node whose text is edited in a small box of its own: opened by a double click, left by saving or by Escape. */
export function useEditInPlace<T>(view: NodeViewProps, read: () => T, save: (draft: T) => void) {
  const [draft, setDraft] = useState<T | null>(null)
  const box = useRef<HTMLElement>(null)
  const isOpen = useRef(false)
  const isEditing = draft !== null

  useEffect(() => {
    if (!isEditing) return
    const field = box.current?.querySelector<HTMLInputElement | HTMLTextAreaElement>('[data-first-field]')
    field?.focus()
    if (field?.dataset.firstField === 'end') field.setSelectionRange(field.value.length, field.value.length)
    else field?.select()
  }, [isEditing])

  const leave = () => {
    isOpen.current = false
    setDraft(null)
    setTimeout(() => {
      // Whoever went on to another field stays there.
      const isFree = !document.activeElement || document.activeElement === document.body
      if (!isFree || view.editor.isDestroyed) return
      passNode(view.editor)
      view.editor.view.focus()
    })
  }

  useLayer(isEditing, leave)

  /** Saving takes the box out of the page, and so blurs it: the second call has nothing to do. */
  const commit = () => {
    if (draft === null || !isOpen.current) return
    leave()
    if (isEditorWritable(view.editor)) save(draft)
  }

  return {
    draft,
    setDraft,
    start: () => {
      if (!isEditorWritable(view.editor)) return
      selectNode(view)
      isOpen.current = true
      setDraft(read())
    },
    /** For the box around the fields. `entersWith` says which Enter saves. */
    boxProps(entersWith: 'enter' | 'modifier') {
      return {
        ref: (element: HTMLElement | null) => {
          box.current = element
        },
        onKeyDown: (event: KeyboardEvent) => {
          // The Enter that ends a composition belongs to the input method.
          if (isComposing(event.nativeEvent)) return
          const hasModifier = event.metaKey || event.ctrlKey
          if (hasModifier && event.key.toLowerCase() === 's') {
            event.preventDefault()
            commit()
            // The note is saved by the editor's own key, which doesn't see what happens in here.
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

/** The next key shall write behind the node, not over it. */
function passNode({ state, view }: Editor): void {
  const { selection, tr } = state
  if (!(selection instanceof NodeSelection)) return
  placeCaretBehind(tr, selection.to)
  view.dispatch(tr)
}
