import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react'

const batchSize = 40

/** Renders the first items of a long list, and more when the user scrolls near its end. */
export function GrowingList<T>({ items, children }: { items: readonly T[]; children(item: T): ReactNode }) {
  const [count, setCount] = useState(batchSize)
  const end = useRef<HTMLDivElement>(null)
  const isComplete = count >= items.length
  // biome-ignore lint/correctness/useExhaustiveDependencies: the end may still be visible after each batch
  useEffect(() => {
    if (!end.current || isComplete) return
    const observer = new IntersectionObserver(
      ([entry]) => entry?.isIntersecting && setCount((before) => before + batchSize),
      {
        rootMargin: '600px',
      },
    )
    observer.observe(end.current)
    return () => observer.disconnect()
  }, [isComplete, count])
  return (
    <>
      {items.slice(0, count).map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the children have keys of their own
        <Fragment key={index}>{children(item)}</Fragment>
      ))}
      {!isComplete && <div ref={end} />}
    </>
  )
}
