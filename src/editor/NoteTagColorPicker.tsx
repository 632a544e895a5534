import clsx from 'clsx'
import { Check } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'

const TAG_COLOR_PALETTE = [
  ...['#f85149', '#f0883e', '#d29922', '#7ee787', '#58a6ff', '#bc8cff', '#f778ba', '#79c0ff'],
  ...['#56d4dd', '#a5d6ff', '#ffa657', '#d2a8ff', '#ff7b72', '#8b949e', '#e6edf3', '#ffffff'],
]
const LIGHTEST = ['#e6edf3', '#ffffff']

const WIDTH = 168
const HEIGHT = 80
const GAP = 4

/** Below the dot, or above it where there is more room. */
function placeColorPicker(dot: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>) {
  const roomBelow = window.innerHeight - dot.bottom
  const isAbove = roomBelow < HEIGHT + 8 && dot.top > roomBelow
  const left = dot.left + dot.width / 2 - WIDTH / 2
  return {
    top: isAbove ? dot.top - HEIGHT - GAP : dot.bottom + GAP,
    left: Math.max(GAP, Math.min(left, window.innerWidth - WIDTH - GAP)),
  }
}

interface NoteTagColorPickerProps {
  currentColor: string
  onColorChange(color: string): void
}

export function NoteTagColorPicker({ currentColor, onColorChange }: NoteTagColorPickerProps) {
  const { t } = useTranslation()
  const [position, setPosition] = useState<{ top: number; left: number } | null>(null)
  const dot = useRef<HTMLButtonElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const isOpen = position !== null

  useEffect(() => {
    if (!isOpen) return
    const close = () => setPosition(null)
    const closeOutside = ({ target }: MouseEvent) => {
      if (target instanceof Node && !dot.current?.contains(target) && !panel.current?.contains(target)) close()
    }
    const closeByKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      close()
      dot.current?.focus()
    }
    document.addEventListener('mousedown', closeOutside)
    document.addEventListener('keydown', closeByKey, true)
    window.addEventListener('scroll', close, true)
    window.addEventListener('resize', close)
    return () => {
      document.removeEventListener('mousedown', closeOutside)
      document.removeEventListener('keydown', closeByKey, true)
      window.removeEventListener('scroll', close, true)
      window.removeEventListener('resize', close)
    }
  }, [isOpen])

  return (
    <>
      <button
        ref={dot}
        type="button"
        title={t('tags.changeColor')}
        aria-label={t('tags.changeColor')}
        aria-expanded={isOpen}
        onClick={(event) => {
          event.stopPropagation()
          setPosition(isOpen ? null : placeColorPicker(event.currentTarget.getBoundingClientRect()))
        }}
        className="-m-1 grid flex-none place-items-center rounded-full p-1 hover:bg-hover"
      >
        <i style={{ backgroundColor: currentColor }} className="size-2 rounded-full ring-1 ring-line-strong/50" />
      </button>
      {position &&
        createPortal(
          // biome-ignore lint/a11y/noStaticElementInteractions: keeps its presses from the tag bar around it
          // biome-ignore lint/a11y/useKeyWithClickEvents: keeps its presses from the tag bar around it
          <div
            ref={panel}
            style={{ ...position, width: WIDTH }}
            onClick={(event) => event.stopPropagation()}
            onMouseDown={(event) => event.stopPropagation()}
            className="tag-input-area ui-panel fixed z-popover animate-menu-in p-2"
          >
            <h3 className="ui-caption pb-1.5">{t('tags.tagColor')}</h3>
            <div className="grid grid-cols-8 gap-1">
              {TAG_COLOR_PALETTE.map((color) => {
                const isLight = LIGHTEST.includes(color)
                const isCurrent = color === currentColor.toLowerCase()
                return (
                  <button
                    key={color}
                    type="button"
                    // biome-ignore lint/a11y/noAutofocus: the keyboard goes on where it opened the picker
                    autoFocus={isCurrent}
                    aria-label={color}
                    aria-pressed={isCurrent}
                    onClick={() => {
                      onColorChange(color)
                      setPosition(null)
                      dot.current?.focus({ preventScroll: true })
                    }}
                    style={{ backgroundColor: color }}
                    className={clsx('grid size-4 place-items-center rounded', isLight && 'border border-line-strong')}
                  >
                    {isCurrent && <Check className={clsx('size-3', isLight ? 'text-black' : 'text-white')} />}
                  </button>
                )
              })}
            </div>
          </div>,
          document.body,
        )}
    </>
  )
}
