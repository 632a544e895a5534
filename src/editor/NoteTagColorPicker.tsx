/*
 * Draws a coloured dot as a button that opens and closes a colour picker beside it. A click
 * measures the button and turns its rectangle into coordinates, so the one `position` state says
 * both whether the picker is open and where it stands.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { TagColorPicker } from '@/ui/TagColorPicker'
import './texts'

interface NoteTagColorPickerProps {
  currentColor: string
  onColorChange(color: string): void
}

const width = 180
const height = 80
const gap = 4

export function NoteTagColorPicker({ currentColor, onColorChange }: NoteTagColorPickerProps) {
  const { t } = useTranslation()
  const [position, setPosition] = useState<{ x: number; y: number } | null>(null)
  const dot = useRef<HTMLButtonElement>(null)
  return (
    <>
      <button
        ref={dot}
        type="button"
        title={t('tags.changeColor')}
        aria-label={t('tags.changeColor')}
        aria-expanded={position !== null}
        onClick={(event) => {
          event.stopPropagation()
          setPosition(position ? null : getPickerPosition(event.currentTarget.getBoundingClientRect()))
        }}
        className="-m-1 grid flex-none place-items-center rounded-full p-1 hover:bg-hover"
      >
        <i style={{ backgroundColor: currentColor }} className="size-2 rounded-full ring-1 ring-line-strong/50" />
      </button>
      {position && (
        <TagColorPicker
          {...position}
          trigger={dot}
          currentColor={currentColor}
          onPick={onColorChange}
          onClose={() => setPosition(null)}
        />
      )}
    </>
  )
}

function getPickerPosition(dot: Pick<DOMRect, 'top' | 'bottom' | 'left' | 'width'>): { x: number; y: number } {
  const spaceBelow = window.innerHeight - dot.bottom
  // The picker goes above only if fewer than 88 pixels remain below and the space above is larger.
  // In a window 700 pixels high, a dot from 650 to 660 leaves 40 below, so y is 650 - 80 - 4 =
  // 566.
  const isAbove = spaceBelow < height + 8 && dot.top > spaceBelow
  return { x: dot.left + dot.width / 2 - width / 2, y: isAbove ? dot.top - height - gap : dot.bottom + gap }
}
