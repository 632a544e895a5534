import clsx from 'clsx'
import { Switch as Radix } from 'radix-ui'
import { useFocusAfterRemoval } from './returnFocus'

interface SwitchProps extends Radix.SwitchProps {
  checked: boolean
}

/** A switch that takes effect at once. Pass an `aria-label`, or an `id` for a label. */
export function Switch({ className, ...rest }: SwitchProps) {
  useFocusAfterRemoval(rest.disabled)
  return (
    <Radix.Root
      {...rest}
      className={clsx(
        'ui-reach inline-flex h-[18px] w-8 shrink-0 items-center rounded-full bg-field p-0.5 transition-colors pointer-coarse:after:-inset-x-1',
        'data-[state=checked]:bg-accent disabled:cursor-not-allowed disabled:opacity-50',
        className,
      )}
    >
      <Radix.Thumb className="block size-3.5 rounded-full bg-white transition-transform data-[state=checked]:translate-x-3.5" />
    </Radix.Root>
  )
}
