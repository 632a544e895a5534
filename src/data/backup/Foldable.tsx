/*
 * Draws a section whose header button folds its content in and out. The parent owns the open
 * state: a click only reports the wanted state through `onOpenChange`, and nothing changes until
 * the parent passes the new `open`. While folded, the children aren't rendered, so state held
 * inside them is lost.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'

interface FoldableProps {
  icon: ReactNode
  title: string
  /** Summary at the right, also visible while collapsed. */
  extra?: ReactNode
  open: boolean
  onOpenChange(isOpen: boolean): void
  children: ReactNode
}

export function Foldable({ icon, title, extra, open, onOpenChange, children }: FoldableProps) {
  return (
    <section className="border-line border-t py-2.5">
      <button
        type="button"
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
        className="flex h-9 w-full items-center gap-2 rounded-button text-left hover:bg-hover [&_svg]:size-[15px] [&_svg]:shrink-0 [&_svg]:text-tertiary"
      >
        <ChevronRight className={open ? 'rotate-90 transition-transform' : 'transition-transform'} />
        {icon}
        <span className="min-w-0 flex-1 truncate font-semibold">{title}</span>
        <span className="shrink-0 pr-1 text-sm text-tertiary">{extra}</span>
      </button>
      {open && <div className="flex flex-col gap-4 pt-2 pb-3 md:pl-[23px]">{children}</div>}
    </section>
  )
}
