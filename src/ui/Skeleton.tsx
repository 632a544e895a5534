import clsx from 'clsx'

/** A placeholder while content loads. Give it the size of the content: `h-4 w-2/3`. */
export function Skeleton({ className }: { className?: string }) {
  return <div aria-hidden className={clsx('animate-pulse rounded-button bg-skeleton', className ?? 'h-4 w-full')} />
}
