import { type Editor, getMarkRange, posToDOMRect } from '@tiptap/core'
import { NodeSelection, type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection } from '@tiptap/pm/tables'
import { clamp } from '@/lib/clamp'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { getVisibleHeight } from '@/platform/visibleHeight'
import { attachmentLinkName } from '../linkClicks'
import { type DetectedTarget, detectPhoneOrUrl } from '../links'
import { cellToolsWidth } from '../tables/phoneInCell'
import { type Place, pictureToolsWidth, placeFloatingMenu, placePictureBubble, placeTableTools } from './bubblePlaces'
import { findBlockAround } from './useEditorSelector'

/* Decides which menu is shown next to the selection, and where. */

export type SelectionMenu =
  | ({ kind: 'text'; target: DetectedTarget | null } & Place)
  | ({ kind: 'image' } & Place)
  | ({ kind: 'table'; cellText: string } & Place)

export interface LinkMenu extends Place {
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
  /** Call while the pointer is on a link or its menu: keeps the menu open until `releaseLink` is called. */
  holdLink(): void
  releaseLink(): void
}

const hoverDelay = 150
const bar = '[data-floating]'
const panels = '[data-popover], [data-editor-bar]'

export function createBubbleMenus(): BubbleMenus {
  const link = createObservableValue<LinkMenu | null>(null)
  let closing: ReturnType<typeof setTimeout> | undefined
  return {
    selection: createObservableValue<SelectionMenu | null>(null),
    link,
    holdLink: () => clearTimeout(closing),
    releaseLink() {
      clearTimeout(closing)
      closing = setTimeout(() => link.get()?.source === 'hover' && link.set(null), hoverDelay)
    },
  }
}

/** Updates the menus after changes of the editor. Returns a function that stops it. */
export function trackBubbleMenus(editor: Editor, menus: BubbleMenus): () => void {
  const surface = editor.view.dom
  let isPressed = false
  let isHeld = false
  let frame = 0

  function update(): void {
    if (editor.isDestroyed || isPressed) return
    if (!editor.view.hasFocus() && !isFocusInPanel()) {
      menus.selection.set(null)
      if (menus.link.get()?.source === 'caret') menus.link.set(null)
      return
    }
    const { menu, link } = readMenus(editor)
    menus.selection.set(holdUnderPointer(menu))
    if (link) menus.holdLink()
    if (link || menus.link.get()?.source === 'caret') menus.link.set(link)
  }

  /** Keeps the menu in place while the pointer is on it, so that a button can be clicked repeatedly. */
  function holdUnderPointer(menu: SelectionMenu | null): SelectionMenu | null {
    const shown = menus.selection.get()
    isHeld = menu !== null && menu.kind === shown?.kind && document.querySelector(`${bar}:hover`) !== null
    if (!menu || !shown || !isHeld) return menu
    // Buttons are added or removed at the left end, so the right edge stays fixed.
    return { ...menu, top: shown.top, left: Math.max(8, shown.left + toolsWidth(shown) - toolsWidth(menu)) }
  }

  function pointed({ target }: PointerEvent): void {
    if (!isHeld || (target instanceof Element && target.closest(bar))) return
    isHeld = false
    updateSoon()
  }

  function updateSoon(): void {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(update)
  }

  /** Updates the link's range after remote changes, and closes its menu if the link was deleted. */
  function followLink({ transaction: { docChanged, mapping } }: { transaction: Transaction }): void {
    const link = menus.link.get()
    if (!docChanged || !link || link.from === link.to) return
    const [from, to] = [mapping.map(link.from, 1), mapping.map(link.to, -1)]
    menus.link.set(from < to ? { ...link, from, to } : null)
  }

  /** Moves the menu of an image that was resized or rotated. */
  function changed(): void {
    if (menus.selection.get()?.kind === 'image') updateSoon()
  }

  function blurred(): void {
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
  function pressed({ button }: PointerEvent): void {
    if (button !== 0) return
    isPressed = true
    if (menus.selection.get()?.kind === 'text') menus.selection.set(null)
  }

  function released(): void {
    if (!isPressed) return
    isPressed = false
    updateSoon()
  }

  function moved({ target }: Event): void {
    if (target instanceof Node && !target.contains(surface)) return
    if (menus.link.get()?.source === 'hover') menus.link.set(null)
    if (menus.selection.get() || menus.link.get()) updateSoon()
  }

  function linkUnder({ target }: MouseEvent): HTMLAnchorElement | null {
    return target instanceof Element ? target.closest<HTMLAnchorElement>('.note-text a[href]') : null
  }

  function entered(event: MouseEvent): void {
    const link = linkUnder(event)
    const href = link?.getAttribute('href')
    if (!link || !href || event.buttons) return
    menus.holdLink()
    menus.link.set({ ...hoveredLinkRange(editor, link, href), ...describeLink(link, href), source: 'hover' })
  }

  function left(event: MouseEvent): void {
    const link = linkUnder(event)
    if (!link || (event.relatedTarget instanceof Node && link.contains(event.relatedTarget))) return
    menus.releaseLink()
  }

  editor.on('selectionUpdate', update)
  editor.on('transaction', followLink)
  editor.on('update', changed)
  editor.on('focus', updateSoon)
  editor.on('blur', blurred)
  const listening = new AbortController()
  const { signal } = listening
  // The focus may move from a panel to another element without a blur event of the text.
  document.addEventListener('focusin', blurred, { signal })
  document.addEventListener('pointerover', pointed, { signal })
  surface.addEventListener('pointerdown', pressed, { signal })
  surface.addEventListener('mouseover', entered, { signal })
  surface.addEventListener('mouseout', left, { signal })
  window.addEventListener('pointerup', released, { signal })
  window.addEventListener('pointercancel', released, { signal })
  window.addEventListener('scroll', moved, { capture: true, signal })
  window.addEventListener('resize', moved, { signal })
  return () => {
    cancelAnimationFrame(frame)
    menus.holdLink()
    menus.selection.set(null)
    menus.link.set(null)
    editor.off('selectionUpdate', update)
    editor.off('transaction', followLink)
    editor.off('update', changed)
    editor.off('focus', updateSoon)
    editor.off('blur', blurred)
    listening.abort()
  }
}

/** Width of the menu, if it depends on the selection: only that of table cells does. */
const toolsWidth = (menu: SelectionMenu) => (menu.kind === 'table' ? cellToolsWidth(menu.cellText) : 0)

/** true if the focus is in one of the editor's panels or toolbars, which act on the selection. */
const isFocusInPanel = () => !!document.activeElement?.closest(panels)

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
      const rect = visiblePart(editor, posToDOMRect(editor.view, from, to))
      const target = detectPhoneOrUrl(text)
      return {
        menu: rect && { kind, target, ...keepOverSheet(editor, placeFloatingMenu(rect, 40, 600), 600) },
        link: null,
      }
    }
    if (kind === 'image') {
      const rect = visiblePart(editor, pictureRect(editor, from, to))
      return {
        menu: rect && { kind, ...keepOverSheet(editor, placePictureBubble(rect), pictureToolsWidth) },
        link: null,
      }
    }
    if (kind === 'table') {
      const cell = elementAt(editor, from)?.closest('td, th')
      if (!cell) return { menu: null, link: null }
      const whole = selection.empty ? cell.getBoundingClientRect() : posToDOMRect(editor.view, from, to)
      const rect = visiblePart(editor, whole)
      if (!rect) return { menu: null, link: null }
      const cellText = cell.textContent?.trim() ?? ''
      const width = cellToolsWidth(cellText)
      const table = outermostTable(editor, cell).getBoundingClientRect()
      const place = placeTableTools(rect, table, viewOf(editor), width)
      return { menu: { kind, cellText, ...keepOverSheet(editor, place, width) }, link: null }
    }
    if (kind === 'link') return { menu: null, link: linkAtCaret(editor) }
  } catch {
    // The position is no longer rendered; the next selection change updates the menu.
  }
  return { menu: null, link: null }
}

/** The visible part of the selection; null hides the menu. */
function visiblePart(editor: Editor, rect: DOMRect): DOMRect | null {
  const sheet = sheetOf(editor)
  if (!sheet?.height) return rect
  const top = Math.max(rect.top, sheet.top)
  const bottom = Math.min(rect.bottom, sheet.bottom)
  return bottom < top ? null : new DOMRect(rect.left, top, rect.width, bottom - top)
}

/** Bounds of the scroll container. All sections of a long note share one. */
function sheetOf({ view }: Editor): DOMRect | undefined {
  const sheet = view.dom.closest('[data-windowed-tiptap-editor]') ?? view.dom.closest('.note-sheet')
  return sheet?.getBoundingClientRect()
}

/** Top and bottom of the note's visible area. */
function viewOf(editor: Editor): { top: number; bottom: number } {
  const sheet = sheetOf(editor)
  const bottom = getVisibleHeight()
  return sheet?.height ? { top: Math.max(0, sheet.top), bottom: Math.min(bottom, sheet.bottom) } : { top: 0, bottom }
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
function keepOverSheet(editor: Editor, place: Place, width: number): Place {
  const sheet = sheetOf(editor)
  if (!sheet || sheet.width < width + 16) return place
  return { top: place.top, left: clamp(place.left, sheet.left + 8, sheet.right - width - 8) }
}

interface Surroundings {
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
}: Surroundings): 'table' | 'image' | 'text' | 'link' | 'none' {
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
  const drawn = editor.view.nodeDOM(from)
  if (!(drawn instanceof Element)) return posToDOMRect(editor.view, from, to)
  const picture = drawn.closest('.resizable-image-wrapper') ?? drawn.querySelector('img') ?? drawn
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
  const place = placeFloatingMenu(link.getBoundingClientRect(), 40, 280)
  return { ...place, href, filename: attachmentLinkName(link) }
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
