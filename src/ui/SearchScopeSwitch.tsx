/*
 * Two toggle buttons that let the user choose where a search looks. The component holds no state:
 * the button whose value equals `scope` is shown as pressed, and a click only reports its value,
 * so the look changes once the parent passes the new scope back.
 */
import clsx from 'clsx'
import { ListTree, TextSearch } from 'lucide-react'
import { useTranslation } from 'react-i18next'

/** 'tree' filters the tree by title, 'content' searches the text of notes. */
export type SearchScope = 'tree' | 'content'

interface SearchScopeSwitchProps {
  scope: SearchScope
  /**
   * Also called for a click on the button that is already pressed.
   */
  onChange(scope: SearchScope): void
  /** Without labels, to fit into a search field. */
  compact?: boolean
  /**
   * Takes the place of the translated default. Only null and undefined fall back to it, so an
   * empty string would leave the button without a name.
   */
  treeLabel?: string
  contentLabel?: string
}

export function SearchScopeSwitch({
  scope,
  onChange,
  compact = false,
  treeLabel,
  contentLabel,
}: SearchScopeSwitchProps) {
  const { t } = useTranslation()
  // `as const` keeps the values as literals, which `onChange` needs to accept them.
  const options = [
    { value: 'tree', label: treeLabel ?? t('search.scopeTree'), Icon: ListTree },
    { value: 'content', label: contentLabel ?? t('search.scopeFullText'), Icon: TextSearch },
  ] as const
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset doesn't fit into a search field
    <div role="group" className={clsx('flex shrink-0 rounded-button', !compact && 'gap-0.5 bg-hover p-0.5')}>
      {options.map(({ value, label, Icon }) => (
        <button
          key={value}
          type="button"
          aria-pressed={scope === value}
          aria-label={label}
          title={compact ? label : undefined}
          onClick={() => onChange(value)}
          className={clsx(
            'flex items-center justify-center gap-1.5 rounded-[4px] text-sm transition-colors',
            compact ? 'size-5 pointer-coarse:size-8' : 'h-6 px-2 pointer-coarse:h-9',
            scope === value
              ? ['text-primary', compact ? 'bg-hover' : 'bg-bg']
              : [compact ? 'text-faint' : 'text-tertiary', 'hover:text-primary'],
          )}
        >
          <Icon className="size-3.5" />
          {!compact && label}
        </button>
      ))}
    </div>
  )
}
