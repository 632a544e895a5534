/*
 * Streams a model's answer to a question together with the evidence that fits its context, and
 * falls back to a plain list of excerpts when AI is off or not set up. The three returned
 * functions share `fitted`, the evidence as it was last cut, so the references and diagnostics
 * describe what the latest attempt sent.
 */
import { randomUUID } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { AiDiagnostics, AiReference, AiTurn } from '@/api/records'
import { HttpError, type Localize, localizerFor } from '../../httpError'
import { excerpt } from '../../notes/searchText'
import type { Principal } from '../../types'
import { latestTurns, questionMessages } from '../prompts'
import { isTooLong, type Provider } from '../provider'
import { type Evidence, type FittedSource, fitEvidence } from './evidence'

/** Both limits in tokens. */
const evidenceBudget = 6000
const historyBudget = 2000

/** Read `references` and `diagnostics` once `answer` has begun, since it may shorten the evidence. */
export function prepareAnswer(
  askModel: Provider['askModel'],
  request: FastifyRequest,
  user: Pick<Principal, 'id'>,
  { question, history, evidence }: { question: string; history: readonly AiTurn[]; evidence: Evidence },
) {
  // The body of a generator doesn't run before its first piece is requested, so this first cut
  // gives `references` and `diagnostics` something to read until then.
  let fitted = fitEvidence(evidence, evidenceBudget)

  async function* answer(signal: AbortSignal): AsyncGenerator<string> {
    // The first attempt has 6000 tokens for evidence and 2000 for history, the second 3000 and
    // 1000.
    for (const budgetFactor of [1, 0.5]) {
      fitted = fitEvidence(evidence, evidenceBudget * budgetFactor)
      const turns = latestTurns(history, historyBudget * budgetFactor)
      // Once a piece has gone out, a second attempt would append a new answer to the beginning of
      // the old one, so the error is passed on instead.
      let hasStarted = false
      try {
        for await (const piece of askModel(user, questionMessages(question, turns, fitted.sources), { signal })) {
          hasStarted = true
          yield piece
        }
        return
      } catch (error) {
        if (error instanceof HttpError && error.status === 409) {
          yield listSources(fitted.sources, question, localizerFor(request), error.code === 'AI_DISABLED')
          return
        }
        // The context length of a model is unknown until it returns an error. Then half of the text is tried once.
        if (hasStarted || budgetFactor < 1 || !isTooLong(error)) throw error
      }
    }
  }

  function references(): AiReference[] {
    // Selected text has no note to link to, so it is left out here, though it still appears among
    // the hits of the diagnostics.
    return fitted.sources.flatMap(({ kind, id, title, attachmentId, attachmentFilename }) =>
      kind === 'selection' ? [] : [{ kind, id, title: title || '—', attachmentId, attachmentFilename }],
    )
  }

  function diagnostics(): AiDiagnostics {
    return {
      requestId: randomUUID(),
      retrieval: evidence.retrieval,
      context: fitted.context,
      index: { stale: evidence.isStale },
      hits: fitted.sources.map(({ kind, id, title, rankReason, score, text }) => {
        return { kind, id, title, rankReason, score, preview: excerpt(text, []) }
      }),
    }
  }

  return { answer, references, diagnostics }
}

/** The answer without a model: a list of matching excerpts. */
function listSources(
  sources: readonly FittedSource[],
  question: string,
  localize: Localize,
  isDisabled: boolean,
): string {
  const reason = isDisabled
    ? { en: 'The AI configuration is switched off.', zh: 'AI 配置已关闭。' }
    : { en: 'No AI service is set up yet.', zh: '尚未配置 AI 服务。' }
  const summary =
    sources.length > 0
      ? { en: 'These notes match your question:', zh: '以下笔记与你的问题相关：' }
      : { en: 'Nothing was found for your question.', zh: '没有找到与问题相关的内容。' }
  // Takes up to 12 runs of at least two letters or digits: "Is B2 ok?" gives Is, B2 and ok.
  // Chinese text without punctuation forms one single run.
  const terms = question.match(/[\p{L}\p{N}]{2,}/gu)?.slice(0, 12) ?? []
  const list = sources.map(({ title, text }, index) => {
    const preview = excerpt(text, terms)
    return `${index + 1}. **${escapeMarkdown(title) || '—'}**${preview ? `\n\n   ${escapeMarkdown(preview)}` : ''}`
  })
  return [localize({ en: `${reason.en} ${summary.en}`, zh: reason.zh + summary.zh }), ...list].join('\n\n')
}

function escapeMarkdown(text: string): string {
  // The order matters. Line breaks become spaces first, so that the text stays in its list item.
  // The dot after a leading number comes last, as its backslash would otherwise be escaped again:
  // "1. a*b" becomes "1\. a\*b".
  return text
    .replace(/\s+/g, ' ')
    .replace(/[\\`*_{}[\]()<>#+!|~$&-]/g, '\\$&')
    .replace(/^(\d+)\./, '$1\\.')
}
