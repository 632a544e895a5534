import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'

interface VirtualRowsProps {
  count: number
  /** Pixels, or a function for different heights. Pass the same function as long as the heights don't change. */
  rowHeight: number | ((index: number) => number)
  /** The scrolling element around the list. */
  scroller: RefObject<HTMLElement | null>
  /** Rows that are always rendered, because they have the focus. */
  kept?: readonly number[]
  row(index: number): ReactNode
}

/** Shorter lists are rendered completely. */
const maxWhole = 150
/** Number of rows rendered beyond the visible ones, and step by which the range moves. */
const margin = 20

/** Renders only the visible rows of a long list. */
export function VirtualRows({ count, rowHeight, scroller, kept = [], row }: VirtualRowsProps) {
  const list = useRef<HTMLDivElement>(null)
  const [from, setFrom] = useState(0)
  const [length, setLength] = useState(3 * margin)
  const isWhole = count <= maxWhole
  const tops = useMemo(() => (isWhole ? [] : rowTops(count, rowHeight)), [isWhole, count, rowHeight])

  const update = useCallback(() => {
    const box = scroller.current
    if (!box || !list.current || isWhole) return
    const above = box.getBoundingClientRect().top - list.current.getBoundingClientRect().top
    const first = rowAt(tops, above)
    setFrom(Math.max(0, (Math.floor(first / margin) - 1) * margin))
    setLength(rowAt(tops, above + box.clientHeight) - first + 1 + 3 * margin)
  }, [isWhole, tops, scroller])

  // Content above the list may have changed its height.
  useEffect(update)

  useEffect(() => {
    const box = scroller.current
    if (!box || isWhole) return
    const sizes = new ResizeObserver(update)
    sizes.observe(box)
    box.addEventListener('scroll', update, { passive: true })
    return () => {
      sizes.disconnect()
      box.removeEventListener('scroll', update)
    }
  }, [isWhole, update, scroller])

  const shown = new Set(kept.filter((index) => index >= 0 && index < count))
  const start = isWhole ? 0 : Math.min(from, Math.max(0, count - length))
  for (let index = start; index < Math.min(count, isWhole ? count : start + length); index += 1) shown.add(index)

  const children: ReactNode[] = []
  let next = 0
  const fillUpTo = (index: number) => {
    if (index > next) {
      const height = (tops[index] ?? 0) - (tops[next] ?? 0)
      children.push(<div key={`before ${index}`} style={{ height }} />)
    }
    next = index + 1
  }

  for (const index of [...shown].sort((a, b) => a - b)) {
    fillUpTo(index)
    children.push(row(index))
  }
  fillUpTo(count)
  return (
    <div ref={list} data-rows>
      {children}
    </div>
  )
}

/** The top of each row in pixels, followed by the total height. */
function rowTops(count: number, rowHeight: VirtualRowsProps['rowHeight']): number[] {
  const tops = [0]
  for (let index = 0; index < count; index += 1) {
    tops.push((tops[index] ?? 0) + (typeof rowHeight === 'number' ? rowHeight : rowHeight(index)))
  }
  return tops
}

function rowAt(tops: readonly number[], position: number): number {
  let [low, high] = [0, Math.max(0, tops.length - 2)]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((tops[middle] ?? 0) <= position) low = middle
    else high = middle - 1
  }
  return low
}
