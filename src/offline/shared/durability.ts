/**
 * Tracks how far the changes of a shared note have got: local only, sent in a pending operation,
 * or stored by the server. Sending moves a count from the local total to an operation, an
 * acknowledgement drops it, and a failure or disconnection moves it back. Each method returns a
 * fresh snapshot derived from these counts. An error takes precedence in the status, then
 * 'saving', then 'local', while dirty depends on the counts alone.
 */
export interface DurabilitySnapshot {
  status: 'error' | 'saving' | 'local' | 'saved' | 'idle'
  /** There are local changes that the server hasn't confirmed. */
  dirty: boolean
  lastPersistedAt: string | null
  errorCode: string | null
}

/** Counts the changes of one shared note that the server has not stored yet. */
export function createDurabilityTracker() {
  const pending = new Map<string, number>()
  let localOnlyChanges = 0
  let lastPersistedAt: string | null = null
  let errorCode: string | null = null

  function getSnapshot(): DurabilitySnapshot {
    const pendingStatus = pending.size > 0 ? 'saving' : localOnlyChanges > 0 ? 'local' : null
    return {
      status: errorCode ? 'error' : (pendingStatus ?? (lastPersistedAt ? 'saved' : 'idle')),
      dirty: pendingStatus !== null,
      lastPersistedAt,
      errorCode,
    }
  }

  function clearErrorWhenSent(): void {
    // An error stays visible while changes still wait to be sent, even if another operation is
    // acknowledged.
    if (localOnlyChanges === 0) errorCode = null
  }

  return {
    getSnapshot,
    markLocalChange(count = 1): DurabilitySnapshot {
      localOnlyChanges += atLeastOne(count)
      return getSnapshot()
    },
    markSent(
      operationId: string,
      { coversAllLocalChanges = false, localChanges }: { coversAllLocalChanges?: boolean; localChanges?: number } = {},
    ): DurabilitySnapshot {
      const waiting = atLeastOne(localOnlyChanges)
      // Never takes more than is waiting: with 5 local changes and localChanges 2, the operation
      // holds 2 and 3 remain local. With none waiting, it still holds 1, so that it shows as
      // pending.
      const changeCount = coversAllLocalChanges ? waiting : Math.min(atLeastOne(localChanges), waiting)
      pending.set(operationId, changeCount)
      localOnlyChanges = Math.max(0, localOnlyChanges - changeCount)
      clearErrorWhenSent()
      return getSnapshot()
    },
    acknowledge(operationId: string, persistedAt: string): DurabilitySnapshot {
      // An unknown id, such as one acknowledged after markDisconnected, leaves the last stored
      // time unchanged.
      if (pending.delete(operationId)) {
        lastPersistedAt = persistedAt
        clearErrorWhenSent()
      }
      return getSnapshot()
    },
    fail(operationId: string | null, code: string): DurabilitySnapshot {
      if (operationId === null) localOnlyChanges += 1
      else {
        localOnlyChanges += pending.get(operationId) ?? 0
        pending.delete(operationId)
      }
      errorCode = code
      return getSnapshot()
    },
    markDisconnected(): DurabilitySnapshot {
      for (const changeCount of pending.values()) localOnlyChanges += changeCount
      pending.clear()
      errorCode = null
      return getSnapshot()
    },
    /** Call when the server has all local changes. */
    markServerBaseline(persistedAt: string): DurabilitySnapshot {
      pending.clear()
      localOnlyChanges = 0
      errorCode = null
      lastPersistedAt = persistedAt
      return getSnapshot()
    },
  }
}

/**
 * Rounds down with a minimum of 1: 2.7 gives 2, while undefined, NaN, 0 and negative counts give
 * 1.
 */
const atLeastOne = (count: number | undefined) => Math.max(1, Math.floor(count || 0))
