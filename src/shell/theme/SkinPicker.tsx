/*
 * Shows one button for each entry of skinCatalogue and switches the skin at a click. The click
 * passes the card's key to setSkin, which stores and applies it; the changed `skin` then moves the
 * border and the check mark. No selection is kept here, so a skin chosen in another tab is marked
 * as well.
 */
import clsx from 'clsx'
import { Check } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { type SkinCard, skinCatalogue, useSkin } from './skins'

export function SkinPicker() {
  const { t } = useTranslation()
  const { skin, setSkin } = useSkin()
  return (
    <div className="grid grid-cols-2 gap-3">
      {skinCatalogue.map((card) => {
        // useSkin falls back to 'default' when nothing valid is stored, so a card is marked even
        // before the first choice.
        const isSelected = card.key === skin
        return (
          <button
            key={card.key}
            type="button"
            aria-pressed={isSelected}
            onClick={() => setSkin(card.key)}
            className={clsx(
              'relative flex flex-col rounded-window border p-2 text-left transition-colors hover:bg-hover',
              isSelected ? 'border-accent' : 'border-line',
            )}
          >
            <WindowPreview colors={card.preview} />
            <span className="mt-2 block px-1 font-medium">{t(card.titleKey)}</span>
            <span className="mt-0.5 block px-1 pb-1 text-sm text-tertiary">{t(card.descriptionKey)}</span>
            {isSelected && (
              <span className="absolute top-3.5 right-3.5 grid size-[18px] place-items-center rounded-full bg-accent-strong text-inverse">
                <Check className="size-3 stroke-[2.4]" />
              </span>
            )}
          </button>
        )
      })}
    </div>
  )
}

/**
 * Takes the four colors as inline styles, so each card shows its own skin whichever one is
 * applied. It is hidden from screen readers, as title and description already name the button. The
 * dot colors and line widths also serve as React keys and must differ from each other.
 */
function WindowPreview({ colors }: { colors: SkinCard['preview'] }) {
  return (
    <span
      aria-hidden
      style={{ background: colors.background }}
      className="flex h-20 overflow-hidden rounded-button border border-line"
    >
      <span style={{ background: colors.sidebar }} className="flex w-1/3 gap-1 p-1.5">
        {['#ff5f57', '#febc2e', '#28c840'].map((dot) => (
          <span key={dot} style={{ background: dot }} className="size-1.5 rounded-full" />
        ))}
      </span>
      <span className="flex flex-1 flex-col gap-1.5 p-2.5">
        {['70%', '90%', '55%'].map((width) => (
          <span key={width} style={{ width, background: colors.text }} className="h-1 rounded-full opacity-45" />
        ))}
        <span style={{ background: colors.accent }} className="mt-auto h-2 w-2/5 rounded-full" />
      </span>
    </span>
  )
}
