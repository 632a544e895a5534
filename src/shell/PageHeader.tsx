import clsx from 'clsx'
import { createContext, type ReactNode, useContext } from 'react'
import { useIsPhone } from '@/ui/useIsPhone'
import { OpenDrawerButton } from './OpenDrawerButton'

interface PageHeaderProps {
  title: ReactNode
  /** A count or short description. On phones it has its own line. */
  detail?: ReactNode
  /** Shown before the title. */
  start?: ReactNode
  /** The header of a column, not of the whole page. */
  isColumn?: boolean
  /** Another header above this one has the page title and the drawer button on phones. */
  isSubheader?: boolean
  children?: ReactNode
  className?: string
}

/** Shown below each page title: on phones, the name of the workspace. */
export const PageSubtitleContext = createContext<ReactNode>(null)

export function PageHeader({
  title,
  detail,
  start,
  isColumn = false,
  isSubheader = false,
  children,
  className,
}: PageHeaderProps) {
  const subtitle = useContext(PageSubtitleContext)
  const isPhone = useIsPhone()
  const Heading = isSubheader && isPhone ? 'h2' : 'h1'
  return (
    <header
      data-mobile-header={isSubheader ? undefined : ''}
      data-mobile-safe-topbar={isSubheader ? undefined : ''}
      className={clsx(
        '@container flex shrink-0 items-center gap-x-1',
        isSubheader
          ? 'min-h-13 px-4'
          : 'max-md:flex-wrap max-md:px-2 max-md:pt-[calc(var(--safe-area-top,0px)+6px)] max-md:pb-1.5',
        isColumn ? 'pr-2 pl-4 md:min-h-11' : 'md:min-h-13 md:px-6',
        className,
      )}
    >
      {!isSubheader && <OpenDrawerButton />}
      {start}
      <div className={clsx('relative min-w-0', !isSubheader && 'max-md:flex-1')}>
        <Heading
          className={clsx('truncate font-semibold tracking-tight max-md:text-lg', isColumn ? 'text-md' : 'text-xl')}
        >
          {title}
        </Heading>
        {!isSubheader && subtitle}
      </div>
      {detail && (
        <div
          className={clsx(
            // Shrinks to nothing before the title is truncated.
            'min-w-0 shrink-9999 truncate text-tertiary tabular-nums',
            isSubheader ? 'ml-2 flex-1' : 'max-md:order-last max-md:basis-full max-md:px-2 max-md:text-sm md:ml-2',
          )}
        >
          {detail}
        </div>
      )}
      {!(isSubheader && detail) && <span className={clsx('flex-1', !isSubheader && 'max-md:hidden')} />}
      {children}
    </header>
  )
}
