import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'

interface VirtualRowsProps {
  count: number
  /** Pixels, or a function for different heights. Pass the same function as long as the heights don't change. */
  rowHeight: number | ((index: number) => number)
  /** The scrolling element around the list. */
  scroller: RefObject<HTMLElement | null>
  /** Rows that are always rendered, because they have the focus. */
  alwaysRendered?: readonly number[]
  row(index: number): ReactNode
}

/** Shorter lists are rendered completely. */
const maxFullyRendered = 150
/** Number of rows rendered beyond the visible ones, and step by which the range moves. */
const margin = 20

export function VirtualRows({ count, rowHeight, scroller, alwaysRendered = [], row }: VirtualRowsProps) {
  const list = useRef<HTMLDivElement>(null)
  const [from, setFrom] = useState(0)
  const [length, setLength] = useState(3 * margin)
  const isComplete = count <= maxFullyRendered
  const tops = useMemo(() => (isComplete ? [] : getRowTops(count, rowHeight)), [isComplete, count, rowHeight])

  const update = useCallback(() => {
    const scrollElement = scroller.current
    if (!scrollElement || !list.current || isComplete) return
    const visibleTop = scrollElement.getBoundingClientRect().top - list.current.getBoundingClientRect().top
    const first = findRow(tops, visibleTop)
    setFrom(Math.max(0, (Math.floor(first / margin) - 1) * margin))
    setLength(findRow(tops, visibleTop + scrollElement.clientHeight) - first + 1 + 3 * margin)
  }, [isComplete, tops, scroller])

  // Content above the list may have changed its height.
  useEffect(update)

  useEffect(() => {
    const scrollElement = scroller.current
    if (!scrollElement || isComplete) return
    const resizeObserver = new ResizeObserver(update)
    resizeObserver.observe(scrollElement)
    scrollElement.addEventListener('scroll', update, { passive: true })
    return () => {
      resizeObserver.disconnect()
      scrollElement.removeEventListener('scroll', update)
    }
  }, [isComplete, update, scroller])

  const shown = new Set(alwaysRendered.filter((index) => index >= 0 && index < count))
  const start = isComplete ? 0 : Math.min(from, Math.max(0, count - length))
  for (let index = start; index < Math.min(count, isComplete ? count : start + length); index += 1) shown.add(index)

  const children: ReactNode[] = []
  let next = 0
  const addSpacerBefore = (index: number) => {
    if (index > next) {
      const height = (tops[index] ?? 0) - (tops[next] ?? 0)
      children.push(<div key={`before ${index}`} style={{ height }} />)
    }
    next = index + 1
  }

  for (const index of [...shown].sort((a, b) => a - b)) {
    addSpacerBefore(index)
    children.push(row(index))
  }
  addSpacerBefore(count)
  return (
    <div ref={list} data-rows>
      {children}
    </div>
  )
}

/** The top of each row in pixels, followed by the total height. */
function getRowTops(count: number, rowHeight: VirtualRowsProps['rowHeight']): number[] {
  const tops = [0]
  for (let index = 0; index < count; index += 1) {
    tops.push((tops[index] ?? 0) + (typeof rowHeight === 'number' ? rowHeight : rowHeight(index)))
  }
  return tops
}

function findRow(tops: readonly number[], position: number): number {
  let [low, high] = [0, Math.max(0, tops.length - 2)]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((tops[middle] ?? 0) <= position) low = middle
    else high = middle - 1
  }
  return low
}
