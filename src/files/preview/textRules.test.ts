import { expect, it } from 'vitest'
import { prettyPrintJson, splitDelimitedRows } from './textRules'

it.each([
  ['{"a":1,"b":[2]}', '{\n  "a": 1,\n  "b": [\n    2\n  ]\n}'],
  ['{"id":12345678901234567890}', '{"id":12345678901234567890}'],
  ['{"id":"12345678901234567890"}', '{\n  "id": "12345678901234567890"\n}'],
  ['{broken', '{broken'],
])('prints %s without changing what it says', (text, expected) => {
  expect(prettyPrintJson(text)).toBe(expected)
})

it('makes a table of a thousand lines, and none of more', () => {
  expect(splitDelimitedRows('a,"b,c"\r\n\nd\n', ',')).toEqual([['a', '"b', 'c"'], [''], ['d']])
  expect(splitDelimitedRows('x\n'.repeat(1000), ',')).toHaveLength(1000)
  expect(splitDelimitedRows('x\n'.repeat(1001), ',')).toEqual([])
})
