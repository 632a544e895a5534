import clsx from 'clsx'
import { createContext, type ReactNode, useContext } from 'react'
import { useIsPhone } from '@/ui/useIsPhone'
import { OpenDrawerButton } from './OpenDrawerButton'

interface PageHeaderProps {
  title: ReactNode
  /** How much there is, or what the page is for. On phones it has a line of its own. */
  detail?: ReactNode
  /** Before the title. */
  start?: ReactNode
  /** The head of a column beside the page itself. */
  isColumn?: boolean
  /** On phones, another head above it already names the page and leads to the drawer. */
  isBelowAnother?: boolean
  /** The page's tools. */
  children?: ReactNode
  className?: string
}

/** Stands below each page's title: on phones, the space that one is in. */
export const BelowPageTitle = createContext<ReactNode>(null)

/** The head of every page: its name, how much there is, its tools; on phones also the way to the drawer. */
export function PageHeader({
  title,
  detail,
  start,
  isColumn = false,
  isBelowAnother = false,
  children,
  className,
}: PageHeaderProps) {
  const belowTitle = useContext(BelowPageTitle)
  const isPhone = useIsPhone()
  const Heading = isBelowAnother && isPhone ? 'h2' : 'h1'
  return (
    <header
      data-mobile-header={isBelowAnother ? undefined : ''}
      data-mobile-safe-topbar={isBelowAnother ? undefined : ''}
      className={clsx(
        '@container flex shrink-0 items-center gap-x-1',
        isBelowAnother
          ? 'min-h-13 px-4'
          : 'max-md:flex-wrap max-md:px-2 max-md:pt-[calc(var(--safe-area-top,0px)+6px)] max-md:pb-1.5',
        isColumn ? 'pr-2 pl-4 md:min-h-11' : 'md:min-h-13 md:px-6',
        className,
      )}
    >
      {!isBelowAnother && <OpenDrawerButton />}
      {start}
      <div className={clsx('relative min-w-0', !isBelowAnother && 'max-md:flex-1')}>
        <Heading
          className={clsx('truncate font-semibold tracking-tight max-md:text-lg', isColumn ? 'text-md' : 'text-xl')}
        >
          {title}
        </Heading>
        {!isBelowAnother && belowTitle}
      </div>
      {detail && (
        <div
          className={clsx(
            // Where there is little room, it goes before the title loses a letter.
            'min-w-0 shrink-9999 truncate text-tertiary tabular-nums',
            isBelowAnother ? 'ml-2 flex-1' : 'max-md:order-last max-md:basis-full max-md:px-2 max-md:text-sm md:ml-2',
          )}
        >
          {detail}
        </div>
      )}
      {!(isBelowAnother && detail) && <span className={clsx('flex-1', !isBelowAnother && 'max-md:hidden')} />}
      {children}
    </header>
  )
}
