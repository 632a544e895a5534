import { mergeChange } from '@/lib/mergeChange'
import type { Database, Principal } from '../types'
import { type Input, textOf } from './input'
import { createLastSentMergeBase } from './lastSentMergeBase'
import { createNewestWriteCheck } from './newestWriteCheck'

/**
 * What a save brings: of all that a page sends, what its writer has changed, over what others have written since, however
 * late it comes, and however often.
 *
 *   const input = changesOf(user, `moment ${id}`, inputOf(request.body), { contentText, media }, ['mood'])
 *
 * `texts` are the texts and lists that several write in, as they stand: they are joined. `choices` are other fields that may
 * come late: the last one chosen counts. Secrets are never among them.
 *
 * Beside its fields, a body says what the form grew from (`base`, see `mergeChange`), which field or form it comes from
 * (`writer`, see `lastSentMergeBase.ts`), and when it was written: `step` for all, or `titleStep` for one (`src/api/writeStamps.ts`).
 */
export function createSaveMerger(db: Database) {
  const isNewest = createNewestWriteCheck(db)
  const sinceLastSent = createLastSentMergeBase(db)

  return function changesOf(
    user: Principal,
    place: string,
    body: Input,
    texts: Input = {},
    choices: readonly string[] = [],
  ): Input {
    const { step: _, ...sent } = body
    const changed = mergeChange(sent)
    const [field] = textOf(body, 'writer', 100)?.split(' ') ?? []
    for (const name of [...Object.keys(texts), ...choices]) {
      const written = `${name}Step` in body ? `${name}Step` : 'step'
      delete sent[written]
      const isJoined = name in texts
      if (!(name in sent && (isJoined || name in changed))) continue
      // Two windows write in one text, and both count: each has an order of its own.
      const order = [place, name, ...(isJoined && field ? [field] : [])].join(' ')
      if (!isNewest(order, textOf(body, written))) delete sent[name]
    }
    return mergeChange(sinceLastSent(user, place, sent, [...Object.keys(texts), ...choices]), texts)
  }
}
