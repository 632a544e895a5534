export interface DurabilitySnapshot {
  status: 'error' | 'saving' | 'local' | 'saved' | 'idle'
  /** Something typed here is not known to be on the server. */
  dirty: boolean
  lastPersistedAt: string | null
  errorCode: string | null
}

const atLeastOne = (count: number | undefined) => Math.max(1, Math.floor(count || 0))

/** Counts the changes of one shared note that the server has not stored yet. */
export class DurabilityTracker {
  /** How many changes each operation carries. */
  private readonly pending = new Map<string, number>()
  private localOnlyChanges = 0
  private lastPersistedAt: string | null = null
  private errorCode: string | null = null

  getSnapshot(): DurabilitySnapshot {
    const { pending, localOnlyChanges, lastPersistedAt, errorCode } = this
    const isWaiting = pending.size > 0 ? 'saving' : localOnlyChanges > 0 ? 'local' : null
    return {
      status: errorCode ? 'error' : (isWaiting ?? (lastPersistedAt ? 'saved' : 'idle')),
      dirty: isWaiting !== null,
      lastPersistedAt,
      errorCode,
    }
  }

  markLocalChange(count = 1): DurabilitySnapshot {
    this.localOnlyChanges += atLeastOne(count)
    return this.getSnapshot()
  }

  markSent(
    operationId: string,
    { coversAllLocalChanges = false, localChanges }: { coversAllLocalChanges?: boolean; localChanges?: number } = {},
  ): DurabilitySnapshot {
    const waiting = atLeastOne(this.localOnlyChanges)
    const carried = coversAllLocalChanges ? waiting : Math.min(atLeastOne(localChanges), waiting)
    this.pending.set(operationId, carried)
    this.localOnlyChanges = Math.max(0, this.localOnlyChanges - carried)
    this.forgiveWhenSent()
    return this.getSnapshot()
  }

  acknowledge(operationId: string, persistedAt: string): DurabilitySnapshot {
    if (this.pending.delete(operationId)) {
      this.lastPersistedAt = persistedAt
      this.forgiveWhenSent()
    }
    return this.getSnapshot()
  }

  fail(operationId: string | null, code: string): DurabilitySnapshot {
    if (operationId === null) this.localOnlyChanges += 1
    else {
      this.localOnlyChanges += this.pending.get(operationId) ?? 0
      this.pending.delete(operationId)
    }
    this.errorCode = code
    return this.getSnapshot()
  }

  markDisconnected(): DurabilitySnapshot {
    for (const carried of this.pending.values()) this.localOnlyChanges += carried
    this.pending.clear()
    this.errorCode = null
    return this.getSnapshot()
  }

  /** The server holds everything that is here. */
  markServerBaseline(persistedAt: string): DurabilitySnapshot {
    this.pending.clear()
    this.localOnlyChanges = 0
    this.errorCode = null
    this.lastPersistedAt = persistedAt
    return this.getSnapshot()
  }

  private forgiveWhenSent(): void {
    if (this.localOnlyChanges === 0) this.errorCode = null
  }
}
