/*
 * Renders a search input with an icon and a button that clears it. The parent holds the text:
 * typing, Escape and the button all report through `onChange`, and the field changes when the new
 * `value` arrives.
 */
import clsx from 'clsx'
import { Search, X } from 'lucide-react'
import type { Ref } from 'react'
import { useTranslation } from 'react-i18next'
import { continueTyping, findTextField } from './focusField'
import { IconButton } from './IconButton'
import { useFieldLayer } from './layers'

interface SearchFieldProps {
  value: string
  onChange(value: string): void
  /** Name for screen readers, and the placeholder unless `placeholder` is given. */
  label: string
  placeholder?: string
  /**
   * For the box around the input, while `ref` and `id` go to the input itself.
   */
  className?: string
  /** For a separate label. */
  id?: string
  ref?: Ref<HTMLInputElement>
}

/** Filters the content of a page. Escape clears it. */
export function SearchField({ value, onChange, label, placeholder = label, className, id, ref }: SearchFieldProps) {
  const { t } = useTranslation()
  // Active only while there is text, so that Escape in an empty field is left to whatever else
  // handles it.
  const layer = useFieldLayer(value !== '', () => onChange(''))
  return (
    <div
      className={clsx(
        'flex h-7.5 min-w-28 items-center gap-1.5 rounded-button bg-hover pr-1 pl-2.5 focus-within:outline-2 focus-within:outline-accent max-md:h-10',
        className,
      )}
    >
      <Search className="size-3.5 shrink-0 text-faint" />
      <input
        {...layer}
        ref={ref}
        id={id}
        type="search"
        value={value}
        placeholder={placeholder}
        aria-label={label}
        onChange={(event) => onChange(event.target.value)}
        className="min-w-0 flex-1 truncate bg-transparent outline-none placeholder:text-tertiary [&::-webkit-search-cancel-button]:hidden"
      />
      {value && (
        <IconButton
          label={t('common.clear')}
          onClick={({ currentTarget }) => {
            onChange('')
            // The clear button disappears with the text and would take the focus with it, so the
            // focus moves to the field.
            continueTyping(currentTarget.parentElement && findTextField(currentTarget.parentElement))
          }}
        >
          <X />
        </IconButton>
      )}
    </div>
  )
}
