/*
 * Times a key typed near the top of a long Markdown note in three settings, chosen by the query
 * string; each measurement is awaited before the next one starts.
 */
import { measureTyping } from './typing'

export const rows = async () => [
  await measureTyping({
    name: 'A key in a Markdown note of 150,000 characters',
    page: 'markdown.html',
    line: 'Line 12 of',
    goal: 2,
  }),
  await measureTyping({
    name: 'A key in live preview of 150,000 characters',
    page: 'markdown.html',
    search: 'live',
    line: 'Line 12 of',
    goal: 2,
  }),
  await measureTyping({
    name: 'A key in a Markdown note of 150,000 characters that is written together',
    page: 'markdown.html',
    search: 'shared',
    line: 'Line 12 of',
    goal: 2,
  }),
]
