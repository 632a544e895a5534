import { measureTyping } from './typing'

export const rows = async () => [
  await measureTyping({
    name: 'A key in a note of 5,000 blocks',
    page: 'richText.html',
    line: 'Line 2500 of',
    goal: 1.5,
  }),
]
