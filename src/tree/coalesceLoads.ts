/** Milliseconds after which a load without a response no longer delays the next one. */
const loadTimeout = 15_000

/** Calls during a load share the next one. `restart` invalidates earlier loads: check `isCurrent` before storing. */
export function coalesceLoads(load: (isCurrent: () => boolean) => Promise<void>) {
  let generation = 0
  let startedAt = 0
  let currentLoad: Promise<void> | undefined
  let nextLoad: Promise<void> | undefined

  function restart(): Promise<void> {
    const ownGeneration = ++generation
    startedAt = Date.now()
    nextLoad = undefined
    const current = load(() => ownGeneration === generation).finally(() => {
      if (currentLoad === current) currentLoad = undefined
    })
    currentLoad = current
    return current
  }

  return {
    load(): Promise<void> {
      if (!currentLoad || Date.now() - startedAt > loadTimeout) return restart()
      const ownGeneration = generation
      nextLoad ??= currentLoad.then(() => (ownGeneration === generation ? restart() : (nextLoad ?? currentLoad)))
      return nextLoad
    },
    restart,
    async settled(): Promise<void> {
      while (currentLoad) await (nextLoad ?? currentLoad)
    },
    lastStartedAt: () => startedAt,
  }
}
