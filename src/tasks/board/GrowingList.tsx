import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react'

const step = 40

/** Renders the first items of a long list, and more when the user scrolls near its end. */
export function GrowingList<T>({ items, children }: { items: readonly T[]; children(item: T): ReactNode }) {
  const [count, setCount] = useState(step)
  const end = useRef<HTMLDivElement>(null)
  const isWhole = count >= items.length
  // biome-ignore lint/correctness/useExhaustiveDependencies: the end may still be visible after each batch
  useEffect(() => {
    if (!end.current || isWhole) return
    const watcher = new IntersectionObserver(
      ([entry]) => entry?.isIntersecting && setCount((before) => before + step),
      {
        rootMargin: '600px',
      },
    )
    watcher.observe(end.current)
    return () => watcher.disconnect()
  }, [isWhole, count])
  return (
    <>
      {items.slice(0, count).map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the children have keys of their own
        <Fragment key={index}>{children(item)}</Fragment>
      ))}
      {!isWhole && <div ref={end} />}
    </>
  )
}
