/*
 * Wraps the Radix checkbox in the app's style, with an optional label. The caller owns the state:
 * it passes `checked` and gets a plain boolean back.
 */
import clsx from 'clsx'
import { Check, Minus } from 'lucide-react'
import { Checkbox as Radix } from 'radix-ui'
import type { ReactNode } from 'react'

interface CheckboxProps extends Omit<Radix.CheckboxProps, 'onCheckedChange'> {
  checked: boolean | 'indeterminate'
  onCheckedChange?(checked: boolean): void
  /** Shown beside the box. Without it, pass an `aria-label`. */
  label?: ReactNode
}

export function Checkbox({ label, className, onCheckedChange, ...rest }: CheckboxProps) {
  // Radix may report 'indeterminate' as well, which the comparison with `true` turns into false.
  // The icon depends on `checked` as passed in.
  const box = (
    <Radix.Root
      {...rest}
      onCheckedChange={(checked) => onCheckedChange?.(checked === true)}
      className={clsx(
        'ui-reach grid size-4 shrink-0 place-items-center rounded-[4px] border-[1.5px] border-field bg-input text-input transition-colors',
        'data-[state=checked]:border-accent data-[state=checked]:bg-accent',
        'data-[state=indeterminate]:border-accent data-[state=indeterminate]:bg-accent',
        'disabled:cursor-not-allowed disabled:opacity-50',
        !label && className,
      )}
    >
      <Radix.Indicator>
        {rest.checked === 'indeterminate' ? (
          <Minus className="size-[11px] stroke-3" />
        ) : (
          <Check className="size-[11px] stroke-3" />
        )}
      </Radix.Indicator>
    </Radix.Root>
  )
  // `className` goes to the outermost element: the box if it stands alone, otherwise the label.
  // Clicking the label text toggles the box, as it is a button inside a `label`.
  if (!label) return box
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box is the control
    <label className={clsx('inline-flex select-none items-center gap-2 text-secondary', className)}>
      {box}
      {label}
    </label>
  )
}
