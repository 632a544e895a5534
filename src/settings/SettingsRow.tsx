/*
 * Gives settings panels a common layout: a titled section puts dividing lines between its
 * children, and a row sets a label and optional hint beside its control.
 */
import clsx from 'clsx'
import type { ReactNode } from 'react'

interface SettingsSectionProps {
  title: string
  description?: string
  children: ReactNode
}

export function SettingsSection({ title, description, children }: SettingsSectionProps) {
  return (
    <section className="mb-8 last:mb-0">
      <h3 className="font-semibold text-md text-primary">{title}</h3>
      {description && <p className="mt-0.5 text-sm text-tertiary">{description}</p>}
      <div className="mt-3 flex flex-col divide-y divide-line">{children}</div>
    </section>
  )
}

interface SettingsRowProps {
  label: string
  hint?: ReactNode
  /**
   * Must equal the `id` of the control in `children`. The label then names that control, and a
   * click on the text reaches it.
   */
  controlId?: string
  /** Always puts the control below the text. */
  stacked?: boolean
  /** Value of the row's data attribute. */
  marker?: string
  children: ReactNode
}

/**
 * Without `stacked`, text and control share a line and may wrap below the `sm` width.
 */
export function SettingsRow({ label, hint, controlId, stacked, marker, children }: SettingsRowProps) {
  return (
    <div
      data-settings-switch={marker}
      className={clsx(
        'flex gap-x-6 gap-y-2.5 py-3.5',
        stacked ? 'flex-col' : 'items-center justify-between max-sm:flex-wrap',
      )}
    >
      <div className="min-w-0 flex-1">
        <label htmlFor={controlId} className="font-medium text-primary">
          {label}
        </label>
        {hint && <p className="mt-0.5 text-sm text-tertiary">{hint}</p>}
      </div>
      {children}
    </div>
  )
}
