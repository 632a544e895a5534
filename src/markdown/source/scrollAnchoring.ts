import type { Transaction } from '@codemirror/state'
import { type EditorView, type PluginValue, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { findScroller } from './sourceStateTransfer'

/** Keeps the first visible line in place when others change the text above it. */
export function scrollAnchoring(isRemote: (transaction: Transaction) => boolean): ViewPlugin<ScrollAnchor, undefined> {
  return ViewPlugin.define((view) => new ScrollAnchor(view, isRemote))
}

class ScrollAnchor implements PluginValue {
  private anchor: { position: number; top: number; scroller: HTMLElement } | null = null

  constructor(
    private readonly view: EditorView,
    private readonly isRemote: (transaction: Transaction) => boolean,
  ) {}

  /** Called while the page still shows the text before this update. */
  update({ docChanged, changes, transactions }: ViewUpdate): void {
    if (!docChanged) return
    if (!transactions.every(this.isRemote)) {
      this.anchor = null // the editor scrolls itself for the user's own typing
      return
    }
    if (!this.anchor) this.storeAnchor()
    if (this.anchor) this.anchor.position = changes.mapPos(this.anchor.position, 1)
  }

  private storeAnchor(): void {
    const scroller = findScroller(this.view)
    if (!scroller || scroller.scrollTop === 0) return
    const visibleTop = scroller.getBoundingClientRect().top
    const lines = [...this.view.contentDOM.querySelectorAll('.cm-line')]
    const line = lines.find((element) => element.getBoundingClientRect().top >= visibleTop)
    if (!line) return
    this.anchor = { position: this.view.posAtDOM(line), top: line.getBoundingClientRect().top, scroller }
    // After the editor's measurement, but before the next paint.
    queueMicrotask(() => requestAnimationFrame(() => this.restoreAnchor()))
  }

  private restoreAnchor(): void {
    if (!this.anchor || !this.view.dom.isConnected) return
    const { position, top, scroller } = this.anchor
    this.anchor = null
    const { node } = this.view.domAtPos(Math.min(position, this.view.state.doc.length))
    const line = (node instanceof Element ? node : node.parentElement)?.closest('.cm-line')
    if (line) scroller.scrollTop += line.getBoundingClientRect().top - top
  }
}
