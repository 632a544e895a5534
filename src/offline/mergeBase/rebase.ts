import type { Note } from '@/api/records'
import { type Decided, decideRebase, hasTakenBack, type Rebased, type RebaseOptions } from '../rules'
import { traceStep } from '../trace'
import { isOtherFormat } from './ancestry'
import type { Ancestry, NotePayload } from './ancestryRecords'
import { prepareMerge } from './mergeBases'

/* Applies edits to a newer text on the server. `decideRebase` decides whether that is possible. */

/**
 * Applies an edit to the server's version if no one else has changed the same fields. Omits fields that only others
 * have changed; the content only if no editor still shows the older text, since it could save that over theirs.
 */
export function rebase<T extends object>(
  payload: T,
  ancestry: Ancestry | undefined,
  server: Note,
  meeting: RebaseOptions,
): Rebased<T> {
  return traced(payload, ancestry, server, decideRebase(payload, ancestry, server, meeting))
}

function traced<T extends object>(
  payload: T & NotePayload,
  ancestry: Ancestry | undefined,
  server: Note,
  { decisions, ...rebased }: Decided<T>,
): Rebased<T> {
  for (const [field, rule] of decisions) {
    traceStep(server.id, `meet.${rule}`, {
      own: { version: payload.version, [field]: payload[field] },
      base: { version: ancestry?.base?.version, [field]: ancestry?.base?.[field] },
      server: { version: server.version, [field]: server[field] },
    })
  }
  return rebased as Rebased<T>
}

/** Like `rebase`, but also merges if others have changed other blocks of a rich text, or the note's format. */
export async function rebaseOrMerge<T extends object>(
  payload: T,
  ancestry: Ancestry | undefined,
  server: Note,
  meeting: RebaseOptions,
): Promise<Rebased<T>> {
  const rebased = decideRebase(payload, ancestry, server, meeting)
  const isConverted = isOtherFormat(payload, server)
  const isToJoin = rebased.kind === 'conflict' || hasTakenBack(payload, ancestry)
  if (!isToJoin || !(ancestry?.base || isConverted)) return traced(payload, ancestry, server, rebased)
  const join = await prepareMerge(server.id, ancestry ?? { passed: [] }, { isOtherFormat: isConverted })
  return rebase(payload, ancestry, server, { ...meeting, join })
}
