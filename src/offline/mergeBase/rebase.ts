import type { Note } from '@/api/records'
import { decideRebase, isReverted, type Rebase, type RebaseOptions, type TracedRebase } from '../rules'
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
  options: RebaseOptions,
): Rebase<T> {
  return traceDecisions(payload, ancestry, server, decideRebase(payload, ancestry, server, options))
}

function traceDecisions<T extends object>(
  payload: T & NotePayload,
  ancestry: Ancestry | undefined,
  server: Note,
  { decisions, ...rebased }: TracedRebase<T>,
): Rebase<T> {
  for (const [field, rule] of decisions) {
    traceStep(server.id, `meet.${rule}`, {
      own: { version: payload.version, [field]: payload[field] },
      base: { version: ancestry?.base?.version, [field]: ancestry?.base?.[field] },
      server: { version: server.version, [field]: server[field] },
    })
  }
  return rebased as Rebase<T>
}

/** Like `rebase`, but also merges if others have changed other blocks of a rich text, or the note's format. */
export async function rebaseOrMerge<T extends object>(
  payload: T,
  ancestry: Ancestry | undefined,
  server: Note,
  options: RebaseOptions,
): Promise<Rebase<T>> {
  const rebased = decideRebase(payload, ancestry, server, options)
  const isConverted = isOtherFormat(payload, server)
  const needsMerge = rebased.kind === 'conflict' || isReverted(payload, ancestry)
  if (!needsMerge || !(ancestry?.base || isConverted)) return traceDecisions(payload, ancestry, server, rebased)
  const merge = await prepareMerge(server.id, ancestry ?? { passed: [] }, { isOtherFormat: isConverted })
  return rebase(payload, ancestry, server, { ...options, merge })
}
