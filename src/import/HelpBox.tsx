/*
 * Provides the parts of import instructions: a collapsible box, a numbered list of steps and a
 * link for use within them. The box is a native `details` element, so the browser folds it and no
 * state is kept here.
 */
import { ChevronRight } from 'lucide-react'
import type { ReactNode } from 'react'

interface HelpBoxProps {
  title: string
  /** Initially expanded. */
  open?: boolean
  children: ReactNode
}

/** Collapsible instructions for exporting notes from another program. */
export function HelpBox({ title, open, children }: HelpBoxProps) {
  // The arrow turns through `group-open`, which follows the open state of the `details` element
  // marked as `group`.
  return (
    <details open={open} className="group rounded-card border border-line">
      <summary className="flex cursor-pointer list-none items-center gap-2 px-3 py-2 font-medium text-sm">
        <ChevronRight className="size-4 text-tertiary transition-transform group-open:rotate-90" />
        {title}
      </summary>
      <div className="flex flex-col items-start gap-3 border-line border-t px-3 py-3 text-secondary text-sm">
        {children}
      </div>
    </details>
  )
}

export function HelpSteps({ title, steps }: { title: string; steps: readonly ReactNode[] }) {
  return (
    <div>
      <p className="font-medium">{title}</p>
      <ol className="mt-1 flex list-decimal flex-col gap-1 pl-5">
        {steps.map((step, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the steps never move
          <li key={index}>{step}</li>
        ))}
      </ol>
    </div>
  )
}

/**
 * Opens a new tab, so the page with the import stays as it is. `noopener noreferrer` gives the
 * opened page neither a handle on this one nor its address.
 */
export function HelpLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a href={href} target="_blank" rel="noopener noreferrer" className="text-accent-strong hover:underline">
      {children}
    </a>
  )
}
