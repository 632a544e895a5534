import type { Transaction } from '@codemirror/state'
import { type EditorView, type PluginValue, ViewPlugin, type ViewUpdate } from '@codemirror/view'
import { scrollerOf } from './sourceStateTransfer'

/** Keeps the first visible line in place when others change the text above it. */
export function scrollAnchoring(isOthers: (transaction: Transaction) => boolean): ViewPlugin<SteadyScroll, undefined> {
  return ViewPlugin.define((view) => new SteadyScroll(view, isOthers))
}

class SteadyScroll implements PluginValue {
  private held: { at: number; top: number; scroller: HTMLElement } | null = null

  constructor(
    private readonly view: EditorView,
    private readonly isOthers: (transaction: Transaction) => boolean,
  ) {}

  /** Called while the page still shows the text before this update. */
  update({ docChanged, changes, transactions }: ViewUpdate): void {
    if (!docChanged) return
    if (!transactions.every(this.isOthers)) {
      this.held = null // the editor scrolls itself for the user's own typing
      return
    }
    if (!this.held) this.hold()
    if (this.held) this.held.at = changes.mapPos(this.held.at, 1)
  }

  private hold(): void {
    const scroller = scrollerOf(this.view)
    if (!scroller || scroller.scrollTop === 0) return
    const visibleTop = scroller.getBoundingClientRect().top
    const lines = [...this.view.contentDOM.querySelectorAll('.cm-line')]
    const line = lines.find((element) => element.getBoundingClientRect().top >= visibleTop)
    if (!line) return
    this.held = { at: this.view.posAtDOM(line), top: line.getBoundingClientRect().top, scroller }
    // After the editor's measurement, but before the next paint.
    queueMicrotask(() => requestAnimationFrame(() => this.release()))
  }

  private release(): void {
    if (!this.held || !this.view.dom.isConnected) return
    const { at, top, scroller } = this.held
    this.held = null
    const { node } = this.view.domAtPos(Math.min(at, this.view.state.doc.length))
    const line = (node instanceof Element ? node : node.parentElement)?.closest('.cm-line')
    if (line) scroller.scrollTop += line.getBoundingClientRect().top - top
  }
}
