import { type ReactNode, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'

interface VirtualRowsProps {
  count: number
  /** A function for rows of several heights; always the same one while the rows stay as they are. */
  rowHeight: number | ((index: number) => number)
  /** The element that scrolls, somewhere around the list. */
  scroller: RefObject<HTMLElement | null>
  /** These rows stay in the page wherever the list stands, because the keyboard is in them. */
  kept?: readonly number[]
  row(index: number): ReactNode
}

/** Shorter lists stand in the page as a whole. */
const maxWhole = 150
/** Rows beyond the visible ones, and the step in which the window moves. */
const margin = 20

/** Rows of known heights, of which only those in sight are in the page. */
export function VirtualRows({ count, rowHeight, scroller, kept = [], row }: VirtualRowsProps) {
  const list = useRef<HTMLDivElement>(null)
  const [from, setFrom] = useState(0)
  const [length, setLength] = useState(3 * margin)
  const isWhole = count <= maxWhole
  const tops = useMemo(() => (isWhole ? [] : topsOf(count, rowHeight)), [isWhole, count, rowHeight])

  const update = useCallback(() => {
    const box = scroller.current
    if (!box || !list.current || isWhole) return
    const above = box.getBoundingClientRect().top - list.current.getBoundingClientRect().top
    const first = rowAt(tops, above)
    setFrom(Math.max(0, (Math.floor(first / margin) - 1) * margin))
    setLength(rowAt(tops, above + box.clientHeight) - first + 1 + 3 * margin)
  }, [isWhole, tops, scroller])

  // What stands above the list may have grown or shrunk.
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

/** Where each row begins, and behind the last one the end. */
function topsOf(count: number, rowHeight: VirtualRowsProps['rowHeight']): number[] {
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
