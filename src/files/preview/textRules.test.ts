import { expect, it } from 'vitest'
import { decodeText } from '@/lib/decodeText'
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
  expect(splitDelimitedRows('a,"b,c"\r\n\n"d\n""e""",f\n', ',')).toEqual([
    ['a', 'b,c'],
    ['d\n"e"', 'f'],
  ])
  expect(splitDelimitedRows('a,"b', ',', true)).toEqual([['a', 'b']])
  expect(splitDelimitedRows('5" pipe,b\nc,d', ',')).toEqual([
    ['5" pipe', 'b'],
    ['c', 'd'],
  ])
  expect(splitDelimitedRows('x\n'.repeat(1000), ',')).toHaveLength(1000)
  expect(splitDelimitedRows('x\n'.repeat(1001), ',')).toEqual([])
})

it('reads Chinese text of either encoding, also where a large file was cut', () => {
  const utf8 = new TextEncoder().encode('姓名')
  const windows = new Uint8Array([0xd0, 0xd5, 0xc3, 0xfb])
  expect([utf8, windows].map((bytes) => decodeText(bytes))).toEqual(['姓名', '姓名'])
  expect([utf8, windows].map((bytes) => decodeText(bytes.subarray(0, -1), true))).toEqual(['姓', '姓'])
})
