import type { EditorView } from '@codemirror/view'
import { createObservableValue } from '@/lib/observableValue'

interface PortalTarget {
  /** Identifies the element while it is in the page. */
  id: number
  element: HTMLElement
  markdown: string
}

interface PortalWidget {
  readonly markdown: string
  height: number
}

export type BlockPortals = ReturnType<typeof createBlockPortals>

/** The elements that the editor creates for rendered blocks near the viewport. `LivePreview` renders into them. */
export function createBlockPortals() {
  const widgets = new Map<HTMLElement, { id: number; widget: PortalWidget }>()
  const targets = createObservableValue<readonly PortalTarget[]>([])
  let editor: EditorView | null = null
  let lastId = 0
  let isUpdateScheduled = false
  let haveTargetsChanged = false
  const resizeObserver =
    typeof ResizeObserver === 'undefined'
      ? null
      : new ResizeObserver((entries) => {
          for (const { target } of entries) storeHeight(target as HTMLElement)
          editor?.requestMeasure()
        })

  function storeHeight(element: HTMLElement): void {
    const widget = widgets.get(element)?.widget
    // The height of an empty element is only an estimate.
    if (widget && element.firstChild) widget.height = element.offsetHeight
  }

  function updateTargets(view: EditorView): void {
    isUpdateScheduled = false
    for (const [element, { widget }] of widgets) {
      const from = view.posAtDOM(element)
      element.dataset.mdFrom = String(from)
      element.dataset.mdTo = String(from + widget.markdown.length)
    }
    if (!haveTargetsChanged) return
    haveTargetsChanged = false
    targets.set([...widgets].map(([element, { id, widget }]) => ({ id, element, markdown: widget.markdown })))
  }

  /** Notifies listeners after the editor has finished its update, but before the next paint. */
  function updateSoon(view: EditorView): void {
    editor = view
    if (isUpdateScheduled) return
    isUpdateScheduled = true
    queueMicrotask(() => updateTargets(view))
  }

  return {
    get: targets.get,
    subscribe: targets.subscribe,
    updateSoon,

    add(element: HTMLElement, widget: PortalWidget, view: EditorView): void {
      const existing = widgets.get(element)
      widgets.set(element, { id: existing?.id ?? ++lastId, widget })
      if (!existing) resizeObserver?.observe(element)
      haveTargetsChanged = true
      updateSoon(view)
    },

    remove(element: HTMLElement): void {
      widgets.delete(element)
      resizeObserver?.unobserve(element)
      haveTargetsChanged = true
      if (editor) updateSoon(editor)
    },
  }
}
