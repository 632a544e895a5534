import type { EditorView } from '@codemirror/view'
import { createObservableValue } from '@/lib/observableValue'

interface BlockPlace {
  /** Identifies the element while it is in the page. */
  id: number
  element: HTMLElement
  markdown: string
}

interface PlacedWidget {
  readonly markdown: string
  height: number
}

export type BlockPortals = ReturnType<typeof createBlockPortals>

/** The elements that the editor creates for rendered blocks near the viewport. `LivePreview` renders into them. */
export function createBlockPortals() {
  const widgets = new Map<HTMLElement, { id: number; widget: PlacedWidget }>()
  const places = createObservableValue<readonly BlockPlace[]>([])
  let editor: EditorView | null = null
  let lastId = 0
  let isStale = false
  let havePlacesChanged = false
  const sizes =
    typeof ResizeObserver === 'undefined'
      ? null
      : new ResizeObserver((entries) => {
          for (const { target } of entries) measured(target as HTMLElement)
          editor?.requestMeasure()
        })

  function measured(element: HTMLElement): void {
    const widget = widgets.get(element)?.widget
    // The height of an empty element is only an estimate.
    if (widget && element.firstChild) widget.height = element.offsetHeight
  }

  function notify(view: EditorView): void {
    isStale = false
    for (const [element, { widget }] of widgets) {
      const from = view.posAtDOM(element)
      element.dataset.mdFrom = String(from)
      element.dataset.mdTo = String(from + widget.markdown.length)
    }
    if (!havePlacesChanged) return
    havePlacesChanged = false
    places.set([...widgets].map(([element, { id, widget }]) => ({ id, element, markdown: widget.markdown })))
  }

  /** Notifies listeners after the editor has finished its update, but before the next paint. */
  function moved(view: EditorView): void {
    editor = view
    if (isStale) return
    isStale = true
    queueMicrotask(() => notify(view))
  }

  return {
    get: places.get,
    subscribe: places.subscribe,
    moved,

    add(element: HTMLElement, widget: PlacedWidget, view: EditorView): void {
      const known = widgets.get(element)
      widgets.set(element, { id: known?.id ?? ++lastId, widget })
      if (!known) sizes?.observe(element)
      havePlacesChanged = true
      moved(view)
    },

    remove(element: HTMLElement): void {
      widgets.delete(element)
      sizes?.unobserve(element)
      havePlacesChanged = true
      if (editor) moved(editor)
    },
  }
}
