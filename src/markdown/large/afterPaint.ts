const maxDelay = 500

/** Does something once the page has been painted. A hidden page never is, and does it all the same. Gives what calls it off. */
export function afterPaint(work: () => void): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(run)
  })
  const timer = setTimeout(run, maxDelay)

  function callOff(): void {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
  }

  function run(): void {
    callOff()
    work()
  }

  return callOff
}
