/*
 * Times a key in the middle of a long note within its pane.
 */
import { measureTyping } from './typing'

export const rows = async () => [
  await measureTyping({
    name: 'A key in a note of 5,000 blocks, through the pane and beside its editor alone',
    page: 'pane.html',
    line: 'Line 2500 of',
    goal: 1.25,
  }),
]
