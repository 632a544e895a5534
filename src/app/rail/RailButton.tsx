/*
 * Renders one button of the rail with a tooltip on its right, as a bare icon or with a short text
 * below.
 */
import clsx from 'clsx'
import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import { toast } from '@/shell/feedback'
import { Tooltip } from '@/ui/Tooltip'

interface RailButtonProps extends ComponentProps<'button'> {
  icon: LucideIcon
  name: string
  /** A shorter text below the icon, if the name is too long. */
  label?: string
  isLabelShown?: boolean
  isCurrent?: boolean
  disabledReason?: string
}

export function RailButton({
  icon: Icon,
  name,
  label = name,
  isLabelShown,
  isCurrent,
  disabledReason,
  onClick,
  className,
  ...rest
}: RailButtonProps) {
  // rest is spread first, so callers can add attributes such as aria-haspopup but can't override
  // the type, the accessible name or the click handling. A button with a disabledReason gets
  // aria-disabled and not disabled, because a disabled button would receive no clicks and couldn't
  // show its reason. The tooltip prefers the reason, then the name, and is empty when the label is
  // already visible.
  return (
    <Tooltip content={disabledReason ?? (isLabelShown ? '' : name)} side="right">
      <button
        {...rest}
        type="button"
        aria-label={name}
        aria-current={isCurrent ? 'page' : undefined}
        aria-disabled={disabledReason ? true : undefined}
        // Touch screens have no tooltips, so the reason is a toast.
        onClick={disabledReason ? () => toast.info(disabledReason) : onClick}
        data-mobile-drawer-rail-item
        className={clsx(
          'relative flex shrink-0 flex-col items-center justify-center gap-0.5 rounded-button transition-colors duration-100',
          isLabelShown ? 'min-h-11 w-14 py-1' : 'size-9 pointer-coarse:h-10',
          isCurrent
            ? 'bg-active text-accent-strong before:absolute before:inset-y-1.5 before:-left-1 before:w-0.5 before:rounded-full before:bg-accent'
            : disabledReason
              ? 'cursor-not-allowed text-tertiary opacity-50'
              : 'text-tertiary hover:bg-hover hover:text-primary',
          className,
        )}
      >
        <Icon className="size-[18px]" />
        {isLabelShown && (
          // The full width of the rail, for long words.
          <span className="line-clamp-2 w-16 shrink-0 px-0.5 text-center text-2xs leading-[1.2]">{label}</span>
        )}
      </button>
    </Tooltip>
  )
}
