/*
 * Streams text from an AI model for help with writing and for questions about notes. Input is read
 * and checked before `streamAnswer` is called, while the search for evidence and the model call
 * happen inside the stream. Both question routes share `prepare` and keep its result in a variable
 * of the request, from which the first events take the references. Meanwhile a timer has texts
 * extracted from attachments until the app closes.
 */
import type { FastifyRequest } from 'fastify'
import type { AiTurn, ReliableContextMode } from '@/api/records'
import { streamAnswer } from '../ai/answerStream'
import { createConfiguration } from '../ai/configuration'
import { prepareAnswer } from '../ai/evidence/answer'
import { createEvidence, type EvidenceScope } from '../ai/evidence/evidence'
import { withoutDelimiters, writingMessages } from '../ai/prompts'
import { createProvider, isTooLong } from '../ai/provider'
import { HttpError, invalid } from '../httpError'
import { anyLength, type Input, inputOf, listOf, textOf } from '../requests/input'
import type { RouteFamily, SpaceQuery } from '../services'
import type { Space } from '../types'

const modes: readonly ReliableContextMode[] = ['knowledge', 'current-note', 'selection']
const maxQuestionLength = 20_000
const readInterval = 30_000

/** Answers of AI models: help with writing, and questions about the notes. */
export const aiRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, secrets } = services
  const { askModel } = createProvider(createConfiguration(db, secrets))
  const { findEvidence, attachmentSearch } = createEvidence(services)

  // Every 30,000 ms, which is half a minute. `unref` keeps this timer from holding the process
  // open.
  const readTimer = setInterval(attachmentSearch.extractMissingTexts, readInterval).unref()
  app.addHook('onClose', async () => {
    // Stopped first, so that the timer can't start another run after the search is closed.
    clearInterval(readTimer)
    attachmentSearch.close()
  })

  app.post('/ai/chat', (request, reply) => {
    const user = auth.requireSession(request)
    const input = inputOf(request.body)
    // Long texts are accepted here. If the model finds them too long, `withTooLongError` reports
    // it.
    const messages = writingMessages(
      textOf(input, 'action') ?? '',
      textOf(input, 'text', anyLength) ?? '',
      textOf(input, 'context', anyLength),
      textOf(input, 'customPrompt', anyLength),
    )
    return streamAnswer(request, reply, (signal) =>
      withoutDelimiters(messages, withTooLongError(askModel(user, messages, { signal }))),
    )
  })

  /** Common preparation of both kinds of questions. */
  function prepare(request: FastifyRequest, space: Space, input: Input, scope: EvidenceScope) {
    const user = auth.requireSession(request)
    // Read with `anyLength`, so that a long question reaches the check below and gets its own
    // message. Blank input counts as no question.
    const question = textOf(input, 'question', anyLength)?.trim() ?? ''
    if (!question) throw invalid('Please ask a question.', '请输入问题')
    if (question.length > maxQuestionLength) throw invalid('This question is too long.', '问题过长')
    const history = readHistory(input)
    // Not awaited, so the answer doesn't wait for the extraction.
    void attachmentSearch.extractMissingTexts()
    // Returned as a function, so that the errors above are thrown before streaming starts, and the
    // search runs only when the stream asks for it.
    return async () => {
      const evidence = await findEvidence(request, space, question, scope)
      return prepareAnswer(askModel, request, user, { question, history, evidence })
    }
  }

  app.post<SpaceQuery>('/ai/ask', (request, reply) => {
    const space = access.forFeature('notes').openSpace(auth.requireSession(request), request.query.workspaceId)
    const input = inputOf(request.body)
    const ask = prepare(request, space, input, { mode: 'knowledge', ...readScope(input) })
    let preparedAnswer: Awaited<ReturnType<typeof ask>> | undefined
    return streamAnswer(
      request,
      reply,
      async (signal) => {
        preparedAnswer = await ask()
        return preparedAnswer.answer(signal)
      },
      { getFirstEvents: () => [{ data: preparedAnswer?.references() ?? [] }] },
    )
  })

  app.post<SpaceQuery>('/user-preferences/ai-reliable/ask', (request, reply) => {
    const space = access.forFeature('notes').openSpace(auth.requireSession(request), request.query.workspaceId)
    const input = inputOf(request.body)
    // An unknown or missing mode falls back to 'knowledge'.
    const ask = prepare(request, space, input, {
      mode: modes.find((mode) => mode === input.mode) ?? 'knowledge',
      currentNoteId: textOf(input, 'currentNoteId'),
      selectedText: textOf(input, 'selectedText', anyLength),
      ...readScope(input),
    })
    let preparedAnswer: Awaited<ReturnType<typeof ask>> | undefined
    return streamAnswer(
      request,
      reply,
      async (signal) => {
        preparedAnswer = await ask()
        return preparedAnswer.answer(signal)
      },
      {
        canHandleEvents: true,
        // Sends two named events, where `/ai/ask` sends a single one without a name.
        getFirstEvents: () =>
          preparedAnswer
            ? [
                { name: 'references', data: preparedAnswer.references() },
                { name: 'diagnostics', data: preparedAnswer.diagnostics() },
              ]
            : [],
      },
    )
  })
}

/**
 * An empty id counts as no notebook. `includeChildren` has to be the boolean `true`, so the text
 * 'true' doesn't count.
 */
function readScope(input: Input): Omit<EvidenceScope, 'mode'> {
  return {
    notebookId: textOf(input, 'notebookId') || undefined,
    includeChildren: input.includeChildren === true,
  }
}

/** Ends the answer with an error code for texts that are too long, so that the page can retry with less. */
async function* withTooLongError(answer: AsyncIterable<string>): AsyncGenerator<string> {
  // The model's error appears while the answer is being read, not when `askModel` is called, so
  // the `try` has to surround the iteration.
  try {
    yield* answer
  } catch (error) {
    if (!isTooLong(error)) throw error
    throw new HttpError(413, 'AI_TEXT_TOO_LONG', {
      en: 'This text is too long for the AI model. Select a part of it.',
      zh: '文字超出 AI 模型的长度限制，请选中其中一部分',
    })
  }
}

/**
 * Blank turns are dropped, and every role other than 'assistant' becomes 'user'. A client
 * therefore can't add a turn with the role 'system'.
 */
function readHistory(input: Input): AiTurn[] {
  if (input.history === undefined || input.history === null) return []
  return listOf(input, 'history').flatMap((turn) => {
    const content = textOf(turn, 'content', anyLength) ?? ''
    return content.trim() ? { role: turn.role === 'assistant' ? 'assistant' : 'user', content } : []
  })
}
