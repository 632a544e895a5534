import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'

it('CodeMirror still limits positions of composed text', () => {
  const source = readFileSync('node_modules/@codemirror/view/dist/index.js', 'utf8')
  // Otherwise, check on Android whether `correctComposedPositions` can be removed.
  expect(source).toContain('contextPos = Math.min(contextPos, clipLen);')
})
