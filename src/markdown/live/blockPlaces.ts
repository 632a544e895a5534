import type { EditorView } from '@codemirror/view'
import { createListeners } from '@/lib/listeners'

interface BlockPlace {
  /** Of the element, for as long as it is on the page. */
  id: number
  element: HTMLElement
  markdown: string
}

/** What this needs to know of a block that is drawn. */
interface PlacedWidget {
  readonly markdown: string
  height: number
}

/** The places that the editor makes for drawn blocks, near the viewport only. The component that draws follows them. */
export class BlockPlaces {
  private readonly widgets = new Map<HTMLElement, { id: number; widget: PlacedWidget }>()
  private current: readonly BlockPlace[] = []
  private readonly listeners = createListeners()
  private view: EditorView | undefined
  private lastId = 0
  private isStale = false
  private havePlacesChanged = false
  private readonly sizes =
    typeof ResizeObserver === 'undefined'
      ? undefined
      : new ResizeObserver((entries) => {
          for (const { target } of entries) this.measured(target as HTMLElement)
          this.view?.requestMeasure()
        })

  readonly get = () => this.current

  readonly subscribe = (listener: () => void) => this.listeners.add(listener)

  add(element: HTMLElement, widget: PlacedWidget, view: EditorView): void {
    const known = this.widgets.get(element)
    this.widgets.set(element, { id: known?.id ?? ++this.lastId, widget })
    if (!known) this.sizes?.observe(element)
    this.havePlacesChanged = true
    this.moved(view)
  }

  remove(element: HTMLElement): void {
    this.widgets.delete(element)
    this.sizes?.unobserve(element)
    this.havePlacesChanged = true
    if (this.view) this.moved(this.view)
  }

  /** The editor is at work still: what it did is told once it is done, and before the page is painted. */
  moved(view: EditorView): void {
    this.view = view
    if (this.isStale) return
    this.isStale = true
    queueMicrotask(() => this.tell(view))
  }

  private tell(view: EditorView): void {
    this.isStale = false
    for (const [element, { widget }] of this.widgets) {
      const from = view.posAtDOM(element)
      element.dataset.mdFrom = `${from}`
      element.dataset.mdTo = `${from + widget.markdown.length}`
    }
    if (!this.havePlacesChanged) return
    this.havePlacesChanged = false
    this.current = [...this.widgets].map(([element, { id, widget }]) => ({ id, element, markdown: widget.markdown }))
    this.listeners.tell()
  }

  private measured(element: HTMLElement): void {
    const widget = this.widgets.get(element)?.widget
    // The height of an empty place is a guess.
    if (widget && element.firstChild) widget.height = element.offsetHeight
  }
}
