/*
 * Tests the pure helpers behind the chat: splitting long answers into parts, matching answers to
 * questions, building the history, and merging messages from the server.
 */
import { expect, it } from 'vitest'
import {
  type AiChatMessage,
  conversationTitleFromQuestion,
  findQuestionIndex,
  mergeMessages,
  nextMessageId,
  toHistory,
} from './messages'
import { splitAnswer } from './splitAnswer'

it('cuts a long answer only where nothing spans the cut, and always in the same places', () => {
  const list = Array.from({ length: 200 }, (_, number) => `* item ${number}\n\n`).join('')
  // The blank lines inside the code block are tempting places to cut, but the block must stay
  // whole.
  const code = `\`\`\`\n${'line\n\n'.repeat(500)}\`\`\`\n\n`
  const text = `${list}After the list\n\n${code}## Heading\n\nEnd`
  const parts = splitAnswer(text)
  expect(parts.join('')).toBe(text)
  expect(parts.map((part) => part.slice(0, 8))).toEqual(['* item 0', 'After th', '## Headi'])
  // Imitates an answer that is still growing. All parts but the last must already be final.
  for (const length of [1000, 3000, 5000]) {
    const begun = splitAnswer(text.slice(0, length))
    expect(parts.slice(0, begun.length - 1)).toEqual(begun.slice(0, -1))
  }
  // A link definition can affect text anywhere before it, so the answer must stay in one part.
  expect(splitAnswer(`${text}\n[a]: https://example.com`)).toHaveLength(1)
})

it('knows which question an answer belongs to, and what the model reads of the talk', () => {
  const message = (id: string, role: AiChatMessage['role'], content = id): AiChatMessage => ({ id, role, content })
  const talk = [
    message('u1', 'user'),
    message('a1', 'assistant'),
    message('a2', 'assistant'),
    message('u2', 'user', ' '),
  ]
  expect(findQuestionIndex(talk, 'a2')).toBe(0)
  expect(findQuestionIndex(talk, 'u2')).toBe(-1)
  expect(findQuestionIndex(talk.slice(1), 'a1')).toBe(-1)
  // Of five messages, the blank question and the streaming answer are left out.
  expect(toHistory([...talk, { ...message('a3', 'assistant'), isStreaming: true }])).toHaveLength(3)
  expect(conversationTitleFromQuestion('  What \n about  the keys of the cellar?')).toBe('What about the keys ')
  // Without their prefixes, ids must increase even if both are created in the same millisecond.
  expect(nextMessageId('u').slice(2) < nextMessageId('a').slice(2)).toBe(true)
})

it('takes what other devices have said and deleted, and keeps what only this page has', () => {
  const say = (id: string): AiChatMessage => ({ id, role: id.startsWith('u') ? 'user' : 'assistant', content: id })
  const shown = [say('u2'), { ...say('a2'), isUnstored: true }, say('u3'), say('a3')]
  const joined = mergeMessages(shown, ['u1', 'a1', 'u2', 'a3', 'u4'].map(say))
  // u1 and a1 come before the first shown message, so they stay out. u3 is gone from the server
  // and disappears, a2 stays as unstored, and u4 is new.
  expect(joined.map(({ id }) => id)).toEqual(['u2', 'a2', 'a3', 'u4'])
})
