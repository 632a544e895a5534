import clsx from 'clsx'

/**
 * For touch screens, below panels that aren't modal: these close with the click of a tap outside, which would activate
 * what lies there as well.
 */
export const TapBackdrop = ({ className = 'z-popover' }: { className?: string }) => (
  <div
    aria-hidden
    // A tap keeps the focus.
    onMouseDown={(event) => event.preventDefault()}
    // iPhones send no click to elements without a listener of their own.
    onClick={() => {}}
    className={clsx('fixed inset-0 pointer-fine:hidden', className)}
  />
)
