/*
 * Supplies the building blocks of the statistics views: tabs, figure cards, a completion ring,
 * sections, activity lists and project bars. They hold no state and load nothing; values and
 * translated texts come in as props, and a choice of tab goes back through onChange. StatsItemList
 * combines StatsSection, StatsEmptyState and StatsItems, which can also be used separately. Shapes
 * that only repeat a text, such as the ring and the bars, are hidden from screen readers.
 */
import clsx from 'clsx'
import { Check, Circle, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { percentOf } from '../planning/stats'

/**
 * T is inferred from value alone. NoInfer keeps the other props from widening it, so a tab key
 * outside the type of value is a compile error.
 */
interface StatsTabsProps<T extends string> {
  value: T
  /** Pairs of key and label. */
  values: readonly (readonly [NoInfer<T>, string])[]
  label: string
  onChange(value: NoInfer<T>): void
}

/** Shown for values that aren't loaded, instead of 0. */
export const unknownValue = '–'
/**
 * Class names are written out in full because Tailwind finds them by scanning the source; names
 * assembled at run time would get no styles.
 */
const tones = { blue: 'text-accent', amber: 'text-warning', emerald: 'text-success', rose: 'text-danger' }

/**
 * The value may be a number, a text such as unknownValue or any other node. Without a hint the
 * third line is left out.
 */
interface StatCardProps {
  icon: LucideIcon
  label: string
  value: ReactNode
  hint?: string
  tone?: keyof typeof tones
}

/**
 * Controlled by the owner: a click only reports the key, and the highlight moves once value
 * changes.
 */
export function StatsTabs<T extends string>({ value, values, label, onChange }: StatsTabsProps<T>) {
  return (
    <div
      role="tablist"
      aria-label={label}
      className="flex w-fit max-w-full overflow-x-auto rounded-card bg-hover p-0.5"
    >
      {values.map(([key, text]) => (
        <button
          key={key}
          type="button"
          role="tab"
          aria-selected={key === value}
          onClick={() => onChange(key)}
          className={clsx(
            'h-7 shrink-0 rounded-button px-3',
            key === value ? 'bg-elevated font-medium shadow-sm' : 'text-tertiary hover:text-primary',
          )}
        >
          {text}
        </button>
      ))}
    </div>
  )
}

/**
 * The icon is renamed to start with a capital, because JSX reads a lowercase tag as an HTML
 * element.
 */
export function StatCard({ icon: Icon, label, value, hint, tone = 'blue' }: StatCardProps) {
  return (
    <div className="rounded-card border border-line bg-elevated px-4 py-3">
      <p className="flex items-center justify-between gap-2 text-sm text-tertiary">
        <span className="truncate">{label}</span>
        <Icon aria-hidden className={clsx('size-4 shrink-0', tones[tone])} />
      </p>
      <p className="font-semibold text-2xl tabular-nums tracking-tight">{value}</p>
      {hint && <p className="truncate text-sm text-tertiary">{hint}</p>}
    </div>
  )
}

export function CardGrid({ children }: { children: ReactNode }) {
  return <div className="grid grid-cols-2 gap-3 lg:grid-cols-4">{children}</div>
}

interface StatsSectionProps {
  title: string
  description?: string
  children: ReactNode
}

/**
 * The min-w-0 lets the section shrink inside a grid or flex row; otherwise long titles in it would
 * widen the column instead of being truncated.
 */
export function StatsSection({ title, description, children }: StatsSectionProps) {
  return (
    <section className="min-w-0">
      <h2 className="font-medium">{title}</h2>
      {description && <p className="text-sm text-tertiary">{description}</p>}
      <div className="pt-2">{children}</div>
    </section>
  )
}

export function StatsEmptyState({ children }: { children: ReactNode }) {
  return (
    <p className="rounded-card border border-line border-dashed px-4 py-10 text-center text-tertiary">{children}</p>
  )
}

/**
 * The rate is a percentage from 0 to 100, worked out by the caller. The ring doesn't check it
 * against completed and total.
 */
interface CompletionRingProps {
  rate: number
  completed: number
  total: number
  label: string
}

/**
 * One percent is 3.6 degrees, so a rate of 25 fills 90 degrees. The second colour stop at 0 is
 * moved up to the end of the first, which gives a hard edge instead of a blend. The smaller disc
 * on top, in the page's background colour, turns the pie into a ring.
 */
export function CompletionRing({ rate, completed, total, label }: CompletionRingProps) {
  return (
    <div className="flex items-center gap-3">
      <span
        aria-hidden
        style={{
          background: `conic-gradient(var(--color-accent) ${rate * 3.6}deg, color-mix(in srgb, var(--color-accent) 15%, transparent) 0)`,
        }}
        className="grid size-12 place-items-center rounded-full"
      >
        <span className="grid size-9.5 place-items-center rounded-full bg-bg font-medium text-sm tabular-nums">
          {rate}%
        </span>
      </span>
      <span>
        <span className="block text-sm text-tertiary">{label}</span>
        <span className="tabular-nums">{`${completed} / ${total}`}</span>
      </span>
    </div>
  )
}

/**
 * The texts are ready for display, including the date. The id is the React key, so it must be
 * unique within a list.
 */
interface StatsItem {
  id: string
  title: string
  detail: string
  date?: string
  isCompleted: boolean
}

interface StatsItemListProps {
  title: string
  description?: string
  emptyText: string
  items: readonly StatsItem[]
}

/**
 * With no items the empty text appears under the heading, and the list below it renders without
 * entries.
 */
export function StatsItemList({ title, description, emptyText, items }: StatsItemListProps) {
  return (
    <StatsSection title={title} description={description}>
      {items.length === 0 && <StatsEmptyState>{emptyText}</StatsEmptyState>}
      <StatsItems items={items} />
    </StatsSection>
  )
}

/**
 * Just the rows, for places that bring their own heading and empty state. The icon is decorative,
 * so detail should also say what state the item is in.
 */
export function StatsItems({ items }: Pick<StatsItemListProps, 'items'>) {
  return (
    <ul className="divide-y divide-line">
      {items.map(({ id, title, detail, date, isCompleted }) => (
        <li key={id} className="flex items-center gap-3 py-2">
          <span
            aria-hidden
            className={clsx(
              'grid size-6 shrink-0 place-items-center rounded-button',
              isCompleted ? 'bg-success-muted text-success' : 'bg-accent-muted text-accent',
            )}
          >
            {isCompleted ? <Check className="size-3.5" /> : <Circle className="size-3" />}
          </span>
          <span className="min-w-0 flex-1">
            <span className="block truncate">{title}</span>
            <span className="block truncate text-sm text-tertiary">{detail}</span>
          </span>
          {date && <span className="shrink-0 text-sm text-tertiary tabular-nums">{date}</span>}
        </li>
      ))}
    </ul>
  )
}

/**
 * Labels are resolved by the caller, which has to choose a text for tasks without a project.
 */
interface ProjectProgressListProps {
  rows: readonly { id: string; label: string; done: number; total: number }[]
}

export function ProjectProgressList({ rows }: ProjectProgressListProps) {
  return (
    <ul className="space-y-3">
      {rows.map(({ id, label, done, total }) => {
        // Used for both the text and the bar width, so the two can't disagree.
        const percent = percentOf(done, total)
        return (
          <li key={id}>
            <p className="flex justify-between gap-3">
              <span className="truncate">{label}</span>
              <span className="shrink-0 text-tertiary tabular-nums">{`${done}/${total} · ${percent}%`}</span>
            </p>
            <span aria-hidden className="mt-1 block h-1.5 overflow-hidden rounded-full bg-hover">
              <span style={{ width: `${percent}%` }} className="block h-full rounded-full bg-accent" />
            </span>
          </li>
        )
      })}
    </ul>
  )
}
