import clsx from 'clsx'
import type { ReactNode } from 'react'

interface RadioProps {
  name: string
  checked: boolean
  onChoose(): void
  label: ReactNode
  hint?: ReactNode
  className?: string
}

/** One option of a vertical list. For short options side by side, use `SegmentedChoice` or `ChoiceCards`. */
export function Radio({ name, checked, onChoose, label, hint, className }: RadioProps) {
  return (
    <label className={clsx('flex gap-2', className)}>
      <input
        type="radio"
        name={name}
        checked={checked}
        onChange={onChoose}
        className="mt-0.5 size-4 shrink-0 accent-accent"
      />
      <span className="min-w-0">
        {label}
        {hint && <span className="mt-0.5 block font-normal text-sm text-tertiary">{hint}</span>}
      </span>
    </label>
  )
}
