/*
 * Shared building blocks of the security settings: a titled section and two button styles.
 * Sections adapt to their position by CSS alone, so a page can add or leave out some without
 * passing them anything.
 */
import type { ComponentProps, ReactNode } from 'react'
import { Button, type ButtonProps } from '@/ui/Button'

interface SecuritySectionProps {
  icon: ReactNode
  title: string
  description: string
  children: ReactNode
}

/**
 * The first: and last: classes depend on siblings, so sections need a common direct parent.
 * Wrapped one by one, each would lose its border.
 */
export function SecuritySection({ icon, title, description, children }: SecuritySectionProps) {
  return (
    <section className="border-line border-t py-6 first:border-t-0 first:pt-0 last:pb-0">
      <h3 className="flex items-center gap-2 font-semibold text-md text-primary [&>svg]:size-[15px] [&>svg]:text-tertiary">
        {icon}
        {title}
      </h3>
      <p className="mt-0.5 text-sm text-tertiary">{description}</p>
      {children}
    </section>
  )
}

/** For destructive actions in lists. Only outlined, since there may be several below each other. */
export function DangerButton(props: Omit<ButtonProps, 'variant' | 'className'>) {
  return <Button {...props} variant="outline" className="border-danger/40 text-danger" />
}

/**
 * The type comes after the spread, so a click never submits a surrounding form.
 */
export function LinkButton(props: Omit<ComponentProps<'button'>, 'type' | 'className'>) {
  return (
    <button
      {...props}
      type="button"
      className="flex items-center gap-1 rounded-button py-1 text-accent-strong text-sm hover:underline"
    />
  )
}
