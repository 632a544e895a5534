const maxDelay = 500

/** Runs `work` after the next paint, or after a timeout in hidden pages. Returns a function that cancels it. */
export function afterPaint(work: () => void): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(run)
  })
  const timer = setTimeout(run, maxDelay)

  function cancel(): void {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }

  function run(): void {
    cancel()
    work()
  }

  return cancel
}
