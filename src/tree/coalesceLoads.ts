/** A server that has stopped answering must not keep later loads waiting. */
const loadTimeout = 15_000

/**
 * Loads that would overlap become one: whoever asks during a load shares the one that follows it. After `restart` the
 * loads before it no longer count; they ask `isCurrent` before they store anything.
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
