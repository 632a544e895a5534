/** Milliseconds after which a load without a response no longer delays the next one. */
const loadTimeout = 15_000

/**
 * Merges overlapping loads: calls during a load share the next one. `restart` starts a load at once and invalidates
 * earlier ones. Therefore, `load` has to check `isCurrent` before it stores anything.
 */
export function coalesceLoads(load: (isCurrent: () => boolean) => Promise<void>) {
  let turn = 0
  let startedAt = 0
  let running: Promise<void> | undefined
  let next: Promise<void> | undefined

  function restart(): Promise<void> {
    const own = ++turn
    startedAt = Date.now()
    next = undefined
    const current = load(() => own === turn).finally(() => {
      if (running === current) running = undefined
    })
    running = current
    return current
  }

  return {
    load(): Promise<void> {
      if (!running || Date.now() - startedAt > loadTimeout) return restart()
      const own = turn
      next ??= running.then(() => (own === turn ? restart() : (next ?? running)))
      return next
    },
    restart,
    async settled(): Promise<void> {
      while (running) await (next ?? running)
    },
    lastStartedAt: () => startedAt,
  }
}
