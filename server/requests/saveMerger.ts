import { mergeChange } from '@/lib/mergeChange'
import type { Database, Principal } from '../types'
import { type Input, textOf } from './input'
import { createLastSentMergeBase } from './lastSentMergeBase'
import { createNewestWriteCheck } from './newestWriteCheck'

/**
 * Reduces a save to the fields that its author has changed since `base` (`mergeChange`), merged with changes by others.
 * `texts`: stored texts and lists, which are merged. `choices`: other fields, of which the latest value counts. Never
 * pass secrets. `writer` names the field or form (`lastSentMergeBase.ts`); `step` is the write stamp of all fields,
 * `titleStep` that of one (`src/api/writeStamps.ts`).
 */
export function createSaveMerger(db: Database) {
  const isNewest = createNewestWriteCheck(db)
  const withLastSentBase = createLastSentMergeBase(db)

  return function changesOf(
    user: Principal,
    resourceKey: string,
    body: Input,
    texts: Input = {},
    choices: readonly string[] = [],
  ): Input {
    const { step: _, ...input } = body
    const changed = mergeChange(input)
    const [field] = textOf(body, 'writer', 100)?.split(' ') ?? []
    for (const name of [...Object.keys(texts), ...choices]) {
      const stampName = `${name}Step` in body ? `${name}Step` : 'step'
      delete input[stampName]
      const isMerged = name in texts
      if (!(name in input && (isMerged || name in changed))) continue
      // Texts of several windows are merged, so each window has its own sequence of stamps.
      const sequence = [resourceKey, name, ...(isMerged && field ? [field] : [])].join(' ')
      if (!isNewest(sequence, textOf(body, stampName))) delete input[name]
    }
    return mergeChange(withLastSentBase(user, resourceKey, input, [...Object.keys(texts), ...choices]), texts)
  }
}
