/*
 * Renders the draggable divider between two columns and reports a new ratio as the pointer moves
 * or an arrow key is pressed. It holds no ratio itself: the parent has to store what
 * `onRatioChange` delivers and pass it back as `ratio`, because each key step starts from that
 * value.
 */
import type { PointerEvent as ReactPointerEvent, RefObject } from 'react'
import { useTranslation } from 'react-i18next'
import { clampSplitRatio } from './viewMode'
import '@/editor/texts'

interface SplitHandleProps {
  container: RefObject<HTMLElement | null>
  /** Width of the left column in percent. */
  ratio: number
  onRatioChange(ratio: number): void
}

export function SplitHandle({ container, ratio, onRatioChange }: SplitHandleProps) {
  const { t } = useTranslation()
  const drag = (event: ReactPointerEvent) => {
    event.preventDefault()
    const onPointerMove = ({ clientX }: PointerEvent) => {
      const box = container.current?.getBoundingClientRect()
      // In a container 800 px wide that starts at x = 100, a pointer at x = 500 gives 50 before
      // clamping. A width of 0 is skipped, as the division would have no usable result.
      if (box && box.width > 0) onRatioChange(clampSplitRatio(((clientX - box.left) / box.width) * 100))
    }
    const stop = () => {
      window.removeEventListener('pointermove', onPointerMove)
      window.removeEventListener('pointerup', stop)
      window.removeEventListener('pointercancel', stop)
    }
    onPointerMove(event.nativeEvent)
    // Listens on the window, because the pointer soon leaves the narrow handle during a drag.
    window.addEventListener('pointermove', onPointerMove)
    window.addEventListener('pointerup', stop)
    window.addEventListener('pointercancel', stop)
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <button
      type="button"
      role="separator"
      aria-orientation="vertical"
      aria-valuemin={25}
      aria-valuemax={75}
      aria-valuenow={Math.round(ratio)}
      aria-label={t('markdown.view.resizeSplit')}
      title={t('markdown.view.resizeSplit')}
      onPointerDown={drag}
      onKeyDown={({ key }) => {
        // Other keys give undefined and report nothing.
        const step = { ArrowLeft: -2, ArrowRight: 2 }[key]
        if (step) onRatioChange(clampSplitRatio(ratio + step))
      }}
      className="relative w-px flex-none cursor-col-resize touch-none bg-line before:absolute before:-inset-x-1 before:inset-y-0 hover:bg-accent"
    />
  )
}
