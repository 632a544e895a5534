import clsx from 'clsx'

/** A grey stand-in while something loads. Size it like what will come: `h-4 w-2/3`. */
export function Skeleton({ className }: { className?: string }) {
  return <div aria-hidden className={clsx('animate-pulse rounded-button bg-skeleton', className ?? 'h-4 w-full')} />
}
