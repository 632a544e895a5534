import { type Editor, getMarkRange, posToDOMRect } from '@tiptap/core'
import { NodeSelection, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { clamp } from '@/lib/clamp'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { attachmentLinkName } from '../linkClicks'
import { type DetectedTarget, detectPhoneOrUrl, linkAt } from '../links'
import { cellToolsWidth } from '../tables/phoneInCell'
import {
  type Point,
  pictureToolsWidth,
  placeFloatingMenu,
  placePictureBubble,
  placeTableTools,
} from './bubblePositions'
import { findBlockAround } from './useEditorSelector'

/* Decides which menu is shown next to the selection, and where. */

export type SelectionMenu =
  | ({ kind: 'text'; target: DetectedTarget | null } & Point)
  | ({ kind: 'image' } & Point)
  | ({ kind: 'table'; cellText: string } & Point)

export interface LinkMenu extends Point {
  href: string
  filename: string
  source: 'caret' | 'hover'
  /** Range of the whole link; both 0 if it is in a footnote. */
  from: number
  to: number
}

export interface BubbleMenus {
  readonly selection: ObservableValue<SelectionMenu | null>
  readonly link: ObservableValue<LinkMenu | null>
  /** Call while the pointer is on a link or its menu: keeps the menu open until `closeLinkSoon` is called. */
  keepLinkOpen(): void
  closeLinkSoon(): void
}

const hoverDelay = 150
const floatingBarSelector = '[data-floating]'
const panelSelector = '[data-popover], [data-editor-bar]'

export function createBubbleMenus(): BubbleMenus {
  const link = createObservableValue<LinkMenu | null>(null)
  let closeTimer: ReturnType<typeof setTimeout> | undefined
  return {
    selection: createObservableValue<SelectionMenu | null>(null),
    link,
    keepLinkOpen: () => clearTimeout(closeTimer),
    closeLinkSoon() {
      clearTimeout(closeTimer)
      closeTimer = setTimeout(() => link.get()?.source === 'hover' && link.set(null), hoverDelay)
    },
  }
}

/** Updates the menus after changes of the editor. Returns a function that stops it. */
export function trackBubbleMenus(editor: Editor, menus: BubbleMenus): () => void {
  const surface = editor.view.dom
  let isPressed = false
  let isKeptInPlace = false
  let frame = 0

  function update(): void {
    if (editor.isDestroyed || isPressed) return
    if (!editor.view.hasFocus() && !isFocusInPanel()) {
      menus.selection.set(null)
      if (menus.link.get()?.source === 'caret') menus.link.set(null)
      return
    }
    const { menu, link } = readMenus(editor)
    menus.selection.set(keepUnderPointer(menu))
    if (link) menus.keepLinkOpen()
    if (link || menus.link.get()?.source === 'caret') menus.link.set(link)
  }

  /** Keeps the menu in place while the pointer is on it, so that a button can be clicked repeatedly. */
  function keepUnderPointer(menu: SelectionMenu | null): SelectionMenu | null {
    const current = menus.selection.get()
    isKeptInPlace =
      menu !== null && menu.kind === current?.kind && document.querySelector(`${floatingBarSelector}:hover`) !== null
    if (!menu || !current || !isKeptInPlace) return menu
    // Buttons are added or removed at the left end, so the right edge stays fixed.
    return { ...menu, top: current.top, left: Math.max(8, current.left + getMenuWidth(current) - getMenuWidth(menu)) }
  }

  function onPointerOver({ target }: PointerEvent): void {
    if (!isKeptInPlace || (target instanceof Element && target.closest(floatingBarSelector))) return
    isKeptInPlace = false
    updateSoon()
  }

  function updateSoon(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(update)
  }

  /** Updates the link's range after remote changes, and closes its menu if the link was deleted or replaced. */
  function updateLinkRange({ transaction: { docChanged, mapping, doc } }: { transaction: Transaction }): void {
    const link = menus.link.get()
    if (!docChanged || !link || link.from === link.to) return
    const [from, to] = [mapping.map(link.from, 1), mapping.map(link.to, -1)]
    const isLinked = from < to && linkAt(doc, from).href === link.href
    menus.link.set(isLinked ? { ...link, from, to } : null)
  }

  /** Moves the menu of an image that was resized or rotated. */
  function onDocumentUpdate(): void {
    if (menus.selection.get()?.kind === 'image') updateSoon()
  }

  function onBlur(): void {
    if (editor.isDestroyed || editor.view.hasFocus()) return
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(() => {
      if (editor.isDestroyed || editor.view.hasFocus() || isFocusInPanel()) return
      const isPictureSelected = selectionKindOf(editor.state.selection) === 'image'
      if (menus.selection.get()?.kind !== 'image' || !isPictureSelected) menus.selection.set(null)
      if (menus.link.get()?.source === 'caret') menus.link.set(null)
    })
  }

  /** Hides the menu while the user selects text with the mouse. */
  function onPointerDown({ button }: PointerEvent): void {
    if (button !== 0) return
    isPressed = true
    if (menus.selection.get()?.kind === 'text') menus.selection.set(null)
  }

  function onPointerUp(): void {
    if (!isPressed) return
    isPressed = false
    if (!editor.view.dragging) {
      updateSoon()
      return
    }
    // The pointer was cancelled since a drag has begun. A menu would cover the lines above, and refuse the drop.
    menus.selection.set(null)
    menus.link.set(null)
  }

  function onScrollOrResize({ target }: Event): void {
    if (target instanceof Node && !target.contains(surface)) return
    if (menus.link.get()?.source === 'hover') menus.link.set(null)
    if (menus.selection.get() || menus.link.get()) updateSoon()
  }

  function findLink({ target }: MouseEvent): HTMLAnchorElement | null {
    return target instanceof Element ? target.closest<HTMLAnchorElement>('.note-text a[href]') : null
  }

  function onMouseOver(event: MouseEvent): void {
    const link = findLink(event)
    const href = link?.getAttribute('href')
    if (!link || !href || event.buttons) return
    menus.keepLinkOpen()
    menus.link.set({ ...hoveredLinkRange(editor, link, href), ...describeLink(link, href), source: 'hover' })
  }

  function left(event: MouseEvent): void {
    const link = findLink(event)
    if (!link || (event.relatedTarget instanceof Node && link.contains(event.relatedTarget))) return
    menus.closeLinkSoon()
  }

  editor.on('selectionUpdate', update)
  editor.on('transaction', updateLinkRange)
  editor.on('update', onDocumentUpdate)
  editor.on('focus', updateSoon)
  editor.on('blur', onBlur)
  const abortController = new AbortController()
  const { signal } = abortController
  // The focus may move from a panel to another element without a blur event of the text.
  document.addEventListener('focusin', onBlur, { signal })
  document.addEventListener('pointerover', onPointerOver, { signal })
  surface.addEventListener('pointerdown', onPointerDown, { signal })
  surface.addEventListener('mouseover', onMouseOver, { signal })
  surface.addEventListener('mouseout', left, { signal })
  window.addEventListener('pointerup', onPointerUp, { signal })
  window.addEventListener('pointercancel', onPointerUp, { signal })
  // The drag may have moved nothing.
  window.addEventListener('dragend', updateSoon, { signal })
  window.addEventListener('scroll', onScrollOrResize, { capture: true, signal })
  window.addEventListener('resize', onScrollOrResize, { signal })
  return () => {
    cancelAnimationFrame(frame)
    menus.keepLinkOpen()
    menus.selection.set(null)
    menus.link.set(null)
    editor.off('selectionUpdate', update)
    editor.off('transaction', updateLinkRange)
    editor.off('update', onDocumentUpdate)
    editor.off('focus', updateSoon)
    editor.off('blur', onBlur)
    abortController.abort()
  }
}

/** Width of the menu, if it depends on the selection: only that of table cells does. */
const getMenuWidth = (menu: SelectionMenu) => (menu.kind === 'table' ? cellToolsWidth(menu.cellText) : 0)

/** true if the focus is in one of the editor's panels or toolbars, which act on the selection. */
const isFocusInPanel = () => !!document.activeElement?.closest(panelSelector)

type SelectionKind = 'empty' | 'cell' | 'image' | 'text' | 'other'

function selectionKindOf(selection: Selection): SelectionKind {
  if (selection instanceof CellSelection) return 'cell'
  if (selection instanceof NodeSelection) return selection.node.type.name === 'image' ? 'image' : 'other'
  if (selection.empty) return 'empty'
  return selection instanceof TextSelection ? 'text' : 'other'
}

function readMenus(editor: Editor): { menu: SelectionMenu | null; link: LinkMenu | null } {
  const { doc, selection } = editor.state
  const { from, to } = selection
  const selectionKind = selectionKindOf(selection)
  const text = selectionKind === 'text' ? doc.textBetween(from, to, ' ') : ''
  const kind = bubbleMenuKind({
    selectionKind,
    isInTable: findBlockAround(selection, 'table') !== null,
    isInLink: editor.isActive('link'),
    hasVisibleText: text.trim() !== '',
  })
  try {
    if (kind === 'text') {
      const rect = getVisiblePart(editor, posToDOMRect(editor.view, from, to))
      const target = detectPhoneOrUrl(text)
      return {
        menu: rect && { kind, target, ...keepWithinNote(editor, placeFloatingMenu(rect, 40, 600), 600) },
        link: null,
      }
    }
    if (kind === 'image') {
      const rect = getVisiblePart(editor, pictureRect(editor, from, to))
      return {
        menu: rect && { kind, ...keepWithinNote(editor, placePictureBubble(rect), pictureToolsWidth) },
        link: null,
      }
    }
    if (kind === 'table') {
      const cell = elementAt(editor, from)?.closest('td, th')
      if (!cell) return { menu: null, link: null }
      const selectionRect = selection.empty ? cell.getBoundingClientRect() : posToDOMRect(editor.view, from, to)
      const rect = getVisiblePart(editor, selectionRect)
      if (!rect) return { menu: null, link: null }
      const cellText = cell.textContent?.trim() ?? ''
      const width = cellToolsWidth(cellText)
      const table = outermostTable(editor, cell).getBoundingClientRect()
      const position = placeTableTools(rect, table, getVisibleArea(editor), width)
      return { menu: { kind, cellText, ...keepWithinNote(editor, position, width) }, link: null }
    }
    if (kind === 'link') return { menu: null, link: linkAtCaret(editor) }
  } catch {
    // The position is no longer rendered; the next selection change updates the menu.
  }
  return { menu: null, link: null }
}

/** The visible part of the selection; null hides the menu. */
function getVisiblePart(editor: Editor, rect: DOMRect): DOMRect | null {
  const area = getScrollAreaRect(editor)
  if (!area?.height) return rect
  const top = Math.max(rect.top, area.top)
  const bottom = Math.min(rect.bottom, area.bottom)
  return bottom < top ? null : new DOMRect(rect.left, top, rect.width, bottom - top)
}

/** Bounds of the scroll container. All sections of a long note share one. */
function getScrollAreaRect({ view }: Editor): DOMRect | undefined {
  const area = view.dom.closest('[data-windowed-tiptap-editor]') ?? view.dom.closest('.note-sheet')
  return area?.getBoundingClientRect()
}

function getVisibleArea(editor: Editor): { top: number; bottom: number } {
  const area = getScrollAreaRect(editor)
  const bottom = getVisibleHeight()
  return area?.height ? { top: Math.max(0, area.top), bottom: Math.min(bottom, area.bottom) } : { top: 0, bottom }
}

/** The outermost table around the cell: tables can be nested. */
function outermostTable({ view }: Editor, cell: Element): Element {
  let outermost = cell
  for (let table = cell.closest('table'); table && view.dom.contains(table); ) {
    outermost = table
    table = table.parentElement?.closest('table') ?? null
  }
  return outermost
}

/** Keeps the menu within the note horizontally, if the note is wide enough. */
function keepWithinNote(editor: Editor, position: Point, width: number): Point {
  const area = getScrollAreaRect(editor)
  if (!area || area.width < width + 16) return position
  return { top: position.top, left: clamp(position.left, area.left + 8, area.right - width - 8) }
}

interface SelectionContext {
  selectionKind: SelectionKind
  isInTable: boolean
  isInLink: boolean
  hasVisibleText: boolean
}

function bubbleMenuKind({
  selectionKind,
  isInTable,
  isInLink,
  hasVisibleText,
}: SelectionContext): 'table' | 'image' | 'text' | 'link' | 'none' {
  if (selectionKind === 'cell') return 'table'
  if (selectionKind === 'image') return 'image'
  if (selectionKind === 'text') return hasVisibleText ? 'text' : 'none'
  if (selectionKind !== 'empty') return 'none'
  if (isInTable) return 'table'
  return isInLink ? 'link' : 'none'
}

function elementAt(editor: Editor, position: number): Element | null {
  const { node } = editor.view.domAtPos(position)
  return node instanceof Element ? node : node.parentElement
}

function pictureRect(editor: Editor, from: number, to: number): DOMRect {
  const nodeElement = editor.view.nodeDOM(from)
  if (!(nodeElement instanceof Element)) return posToDOMRect(editor.view, from, to)
  const picture = nodeElement.closest('.resizable-image-wrapper') ?? nodeElement.querySelector('img') ?? nodeElement
  return picture.getBoundingClientRect()
}

function linkAtCaret(editor: Editor): LinkMenu | null {
  const { $from } = editor.state.selection
  const { link } = editor.schema.marks
  const mark = link && (link.isInSet($from.marks()) ?? link.isInSet($from.nodeAfter?.marks ?? []))
  const range = mark && getMarkRange($from, mark.type, mark.attrs)
  if (!range) return null
  const element = elementAt(editor, $from.pos)?.closest('a')
  const caret = editor.view.coordsAtPos($from.pos)
  const rect = posToDOMRect(editor.view, range.from, range.to)
  const { top } = placeFloatingMenu(rect, 40, 280)
  const { left } = placeFloatingMenu({ ...caret, width: 0 }, 40, 280)
  const filename = element ? attachmentLinkName(element) : ''
  return { top, left, href: mark.attrs.href ?? '', filename, source: 'caret', from: range.from, to: range.to }
}

function describeLink(
  link: HTMLAnchorElement,
  href: string,
): { href: string; filename: string; top: number; left: number } {
  const position = placeFloatingMenu(link.getBoundingClientRect(), 40, 280)
  return { ...position, href, filename: attachmentLinkName(link) }
}

function hoveredLinkRange(editor: Editor, link: HTMLAnchorElement, href: string): { from: number; to: number } {
  try {
    const { doc, schema } = editor.state
    const start = doc.resolve(editor.view.posAtDOM(link, 0))
    const range = schema.marks.link && getMarkRange(start, schema.marks.link, { href })
    if (range) return range
  } catch {
    // Not or no longer part of the document.
  }
  return { from: 0, to: 0 }
}
