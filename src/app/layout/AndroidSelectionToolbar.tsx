import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type MountedEditor, mountedEditors } from '@/editor/focusedEditor'
import { readSelectedText, selectWholeText } from '@/editor/selectedText'
import { openSelectionMenus } from '@/editor/ui/selectionMenus'
import { clamp } from '@/lib/clamp'
import { useObservableValue } from '@/lib/observableValue'
import { copyTextToClipboard } from '@/platform/clipboard'
import './texts'

const gap = 10
const edge = 8

/** Replaces the system's selection menu, which some web views lack. Hidden while an editor shows its own. */
export function AndroidSelectionToolbar() {
  const { t } = useTranslation()
  const hasOtherMenu = useObservableValue(openSelectionMenus) > 0
  const [selected, follow] = useEditorSelection()
  const [result, setResult] = useState<'copied' | 'failed' | null>(null)
  const [isDismissed, setDismissed] = useState(false)
  const toolbar = useRef<HTMLDivElement>(null)
  const isShown = selected !== null && !hasOtherMenu && !isDismissed

  // biome-ignore lint/correctness/useExhaustiveDependencies: another selection has another answer
  useEffect(() => {
    setResult(null)
    setDismissed(false)
  }, [selected?.text])

  useEffect(() => {
    if (!result) return
    const done = () => (result === 'copied' ? setDismissed(true) : setResult(null))
    const timer = setTimeout(done, result === 'copied' ? 700 : 1200)
    return () => clearTimeout(timer)
  }, [result])

  useLayoutEffect(() => {
    const { current } = toolbar
    if (!current || !selected) return
    const { top, left } = placeSelectionToolbar(current.getBoundingClientRect(), selected.rect, visibleArea())
    Object.assign(current.style, { top: `${top}px`, left: `${left}px` })
  })

  if (!isShown) return null
  const keepSelection = (event: { preventDefault(): void; stopPropagation(): void }) => {
    event.preventDefault()
    event.stopPropagation()
  }

  const copy = async (event: MouseEvent) => {
    event.stopPropagation()
    setResult((await copyTextToClipboard(selected.text)) ? 'copied' : 'failed')
  }

  const selectAll = (event: MouseEvent) => {
    event.stopPropagation()
    selectWholeText(selected.editor)
    follow(0)
  }

  const button = 'min-h-[34px] min-w-[52px] rounded-button px-2 text-[13px] text-primary active:bg-hover'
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
      <button type="button" aria-label={t('androidSelection.copyLabel')} onClick={copy} className={button}>
        {t(`androidSelection.${result ?? 'copy'}`)}
      </button>
      <button type="button" aria-label={t('androidSelection.selectAllLabel')} onClick={selectAll} className={button}>
        {t('androidSelection.selectAll')}
      </button>
    </div>
  )
}

interface EditorSelection {
  editor: MountedEditor
  text: string
  /** The last line of the selection. */
  rect: DOMRect
}

/** The selected text of a note once the selection stops changing, and the function that reads it again. */
function useEditorSelection() {
  const [selected, setSelected] = useState<EditorSelection | null>(null)
  const [follow] = useState(() => {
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
  const isShown = selected !== null
  useEffect(() => {
    const controller = new AbortController()
    const heard = { capture: true, passive: true, signal: controller.signal }
    const moved = () => follow(isShown ? 0 : 160)
    for (const name of ['selectionchange', 'focusin', 'focusout', 'pointerup', 'keyup', 'scroll']) {
      document.addEventListener(name, moved, heard)
    }
    document.addEventListener('contextmenu', () => follow(80), heard)
    window.addEventListener('resize', moved, heard)
    window.visualViewport?.addEventListener('resize', moved, heard)
    return () => controller.abort()
  }, [isShown, follow])

  return [selected, follow] as const
}

/** null if only white space is selected, or not within one editable note, or a dialog covers it. */
function readEditorSelection(): EditorSelection | null {
  const selection = getSelection()
  if (!selection || selection.isCollapsed || selection.rangeCount === 0) return null
  const holds = (root: HTMLElement) =>
    [selection.anchorNode, selection.focusNode, document.activeElement].every((node) => root.contains(node))
  const editor = mountedEditors().find(({ root }) => root.isContentEditable && holds(root))
  const text = editor ? readSelectedText(editor) : ''
  if (!editor || !text.trim()) return null
  const range = selection.getRangeAt(0)
  return { editor, text, rect: [...range.getClientRects()].at(-1) ?? range.getBoundingClientRect() }
}

interface Area {
  top: number
  left: number
  width: number
  height: number
}

function visibleArea(): Area {
  const { visualViewport: seen } = window
  if (!seen) return { top: 0, left: 0, width: innerWidth, height: innerHeight }
  return { top: seen.offsetTop, left: seen.offsetLeft, width: seen.width, height: seen.height }
}

/** Above the selection, or below it if there is no space. Always within the visible area. */
export function placeSelectionToolbar(
  { width, height }: { width: number; height: number },
  selection: DOMRect,
  area: Area,
): { top: number; left: number } {
  const above = selection.top - height - gap
  const top = above < area.top + edge ? selection.bottom + gap : above
  const left = selection.left + selection.width / 2 - width / 2
  return {
    top: Math.round(clamp(top, area.top + edge, area.top + area.height - height - edge)),
    left: Math.round(clamp(left, area.left + edge, area.left + area.width - width - edge)),
  }
}
