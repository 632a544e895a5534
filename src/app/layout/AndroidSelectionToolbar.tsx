/*
 * Shows a floating toolbar for copying or extending the text selected in a mounted editor.
 * Document and window events schedule a delayed read of the selection, whose result is kept in
 * state. After rendering, the toolbar is measured and placed next to the selection, and its
 * buttons work with the editor and text of that last read. A read that finds nothing usable stores
 * null, which hides the toolbar.
 */
import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { getMountedEditors, type MountedEditor } from '@/editor/focusedEditor'
import { readSelectedText, selectWholeText } from '@/editor/selectedText'
import { selectionMenuCount } from '@/editor/ui/selectionMenus'
import { clamp } from '@/lib/clamp'
import { useObservableValue } from '@/lib/observableValue'
import { copyTextToClipboard } from '@/platform/clipboard'
import './texts'

const selectionGap = 10
const viewportMargin = 8

/** Replaces the system's selection menu, which some web views lack. Hidden while an editor shows its own. */
export function AndroidSelectionToolbar() {
  const { t } = useTranslation()
  const hasOtherMenu = useObservableValue(selectionMenuCount) > 0
  const [selected, scheduleRead] = useEditorSelection()
  const [copyResult, setCopyResult] = useState<'copied' | 'failed' | null>(null)
  const [isDismissed, setDismissed] = useState(false)
  const toolbar = useRef<HTMLDivElement>(null)
  // Dismissal is separate from the selection: after a copy the text stays selected, but the
  // toolbar goes away until other text is selected.
  const isShown = selected !== null && !hasOtherMenu && !isDismissed

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new selection resets the result of the last copy
  useEffect(() => {
    // Depends on the text and not on the object, which is new after each read. Otherwise scrolling
    // would bring back a dismissed toolbar.
    setCopyResult(null)
    setDismissed(false)
  }, [selected?.text])

  useEffect(() => {
    if (!copyResult) return
    // Success is shown for 700 ms, then the toolbar disappears. A failure is shown for 1200 ms,
    // then the button offers to copy again.
    const resetResult = () => (copyResult === 'copied' ? setDismissed(true) : setCopyResult(null))
    const timer = setTimeout(resetResult, copyResult === 'copied' ? 700 : 1200)
    return () => clearTimeout(timer)
  }, [copyResult])

  // Has no dependency list on purpose: the toolbar's size changes with its label, and the visible
  // area isn't in state. It writes to the style directly, so it causes no further render, and it
  // runs before painting, so the toolbar doesn't flash in the wrong place.
  useLayoutEffect(() => {
    const { current } = toolbar
    if (!current || !selected) return
    const { top, left } = placeSelectionToolbar(current.getBoundingClientRect(), selected.rect, getVisibleArea())
    Object.assign(current.style, { top: `${top}px`, left: `${left}px` })
  })

  if (!isShown) return null
  // Without this, pressing a button could move the focus or collapse the selection, and the next
  // read would return null.
  const keepSelection = (event: { preventDefault(): void; stopPropagation(): void }) => {
    event.preventDefault()
    event.stopPropagation()
  }

  const copy = async (event: MouseEvent) => {
    event.stopPropagation()
    setCopyResult((await copyTextToClipboard(selected.text)) ? 'copied' : 'failed')
  }

  const selectAll = (event: MouseEvent) => {
    event.stopPropagation()
    selectWholeText(selected.editor)
    // A delay of 0 still waits for an animation frame and a timer, so the read comes after the
    // selection has changed.
    scheduleRead(0)
  }

  const classes = 'min-h-[34px] min-w-[52px] rounded-button px-2 text-[13px] text-primary active:bg-hover'
  return (
    <div
      ref={toolbar}
      id="sorna-android-selection-actions"
      role="toolbar"
      aria-label={t('androidSelection.label')}
      onPointerDown={keepSelection}
      onMouseDown={keepSelection}
      className="ui-panel fixed z-[90] flex select-none gap-0.5 p-1"
    >
      <button type="button" aria-label={t('androidSelection.copyLabel')} onClick={copy} className={classes}>
        {t(`androidSelection.${copyResult ?? 'copy'}`)}
      </button>
      <button type="button" aria-label={t('androidSelection.selectAllLabel')} onClick={selectAll} className={classes}>
        {t('androidSelection.selectAll')}
      </button>
    </div>
  )
}

interface EditorSelection {
  editor: MountedEditor
  text: string
  /** Bounding box of the last selected line. */
  rect: DOMRect
}

/** Returns the selection in a note once it stops changing, and a function that reads it again after a delay in ms. */
function useEditorSelection() {
  const [selected, setSelected] = useState<EditorSelection | null>(null)
  // Created once, so all callers share one pending frame and timer, and the function can be a
  // dependency without restarting effects. Each call cancels the one before: a burst of events
  // leads to a single read after the last of them.
  const [scheduleRead] = useState(() => {
    let frame = 0
    let timer: ReturnType<typeof setTimeout> | undefined
    return (delay: number) => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
      frame = requestAnimationFrame(() => {
        timer = setTimeout(() => setSelected(readEditorSelection()), delay)
      })
    }
  })
  const hasSelection = selected !== null
  useEffect(() => {
    const controller = new AbortController()
    const options = { capture: true, passive: true, signal: controller.signal }
    // The first read waits until the selection has been quiet for 160 ms. Once there is a
    // selection, reads follow without that delay, so the toolbar keeps up with scrolling.
    const handleChange = () => scheduleRead(hasSelection ? 0 : 160)
    // Scroll events of inner elements don't bubble, and reach the document only because the
    // listeners use the capture phase.
    for (const name of ['selectionchange', 'focusin', 'focusout', 'pointerup', 'keyup', 'scroll']) {
      document.addEventListener(name, handleChange, options)
    }
    document.addEventListener('contextmenu', () => scheduleRead(80), options)
    window.addEventListener('resize', handleChange, options)
    window.visualViewport?.addEventListener('resize', handleChange, options)
    return () => controller.abort()
  }, [hasSelection, scheduleRead])

  return [selected, scheduleRead] as const
}

/** Returns null if only white space is selected, or if selection and focus aren't within the same editable note. */
function readEditorSelection(): EditorSelection | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null
  // The focus counts too: if a note has the selection but a search field has the focus, no editor
  // matches. A missing node also fails, since `contains(null)` is false.
  const containsSelection = (root: HTMLElement) =>
    [selection.anchorNode, selection.focusNode, document.activeElement].every((node) => root.contains(node))
  const editor = getMountedEditors().find(({ root }) => root.isContentEditable && containsSelection(root))
  const text = editor ? readSelectedText(editor) : ''
  if (!editor || !text.trim()) return null
  const range = selection.getRangeAt(0)
  // A range over several lines has several boxes, and the last one is used. If there are none, the
  // bounding box of the range takes their place.
  return { editor, text, rect: [...range.getClientRects()].at(-1) ?? range.getBoundingClientRect() }
}

interface Area {
  top: number
  left: number
  width: number
  height: number
}

function getVisibleArea(): Area {
  const { visualViewport: viewport } = window
  if (!viewport) return { top: 0, left: 0, width: innerWidth, height: innerHeight }
  return { top: viewport.offsetTop, left: viewport.offsetLeft, width: viewport.width, height: viewport.height }
}

/** Places the toolbar above the selection, or below it if there is no space. Always within the visible area. */
export function placeSelectionToolbar(
  { width, height }: { width: number; height: number },
  selection: DOMRect,
  area: Area,
): { top: number; left: number } {
  // For example, a toolbar of 100 × 40 in an area of 400 × 800 at 0, 0, and a selection with top
  // 30, bottom 50, left 10 and width 60: above would be -20, less than 8, so top becomes 60. Left
  // would be -10 and is clamped to 8.
  const above = selection.top - height - selectionGap
  const top = above < area.top + viewportMargin ? selection.bottom + selectionGap : above
  const left = selection.left + selection.width / 2 - width / 2
  return {
    top: Math.round(clamp(top, area.top + viewportMargin, area.top + area.height - height - viewportMargin)),
    left: Math.round(clamp(left, area.left + viewportMargin, area.left + area.width - width - viewportMargin)),
  }
}
