/*
 * Checks the rules for showing text files: formatting JSON, splitting lines into table cells,
 * finding the separator and decoding bytes of unknown charset. The tests share no state and pass
 * literal text or bytes straight to the functions.
 */
import { expect, it } from 'vitest'
import { decodeText } from '@/lib/decodeText'
import { getSeparator, prettyPrintJson, splitDelimitedRows } from './textRules'

it.each([
  ['{"a":1,"b":[2]}', '{\n  "a": 1,\n  "b": [\n    2\n  ]\n}'],
  ['{"id":12345678901234567890}', '{"id":12345678901234567890}'],
  ['{"id":"12345678901234567890"}', '{\n  "id": "12345678901234567890"\n}'],
  ['{broken', '{broken'],
])('formats %s without changing its values', (text, expected) => {
  // The bare 20-digit number would be rounded by parsing, so that text stays as it is. In quotes
  // the same digits are a string and don't prevent formatting.
  expect(prettyPrintJson(text)).toBe(expected)
})

it('shows up to a thousand lines as a table', () => {
  // Quoted cells may contain separators, line breaks and doubled quotes. The blank line yields no
  // row.
  expect(splitDelimitedRows('a,"b,c"\r\n\n"d\n""e""",f\n', ',')).toEqual([
    ['a', 'b,c'],
    ['d\n"e"', 'f'],
  ])
  // The partial flag allows for the missing closing quote.
  expect(splitDelimitedRows('a,"b', ',', true)).toEqual([['a', 'b']])
  expect(splitDelimitedRows('5" pipe,b\nc,d', ',')).toEqual([
    ['5" pipe', 'b'],
    ['c', 'd'],
  ])
  expect(splitDelimitedRows('x\n'.repeat(1000), ',')).toHaveLength(1000)
  // One row too many gives no table at all, not the first thousand rows.
  expect(splitDelimitedRows('x\n'.repeat(1001), ',')).toEqual([])
})

it('decodes Chinese text in both encodings, even if a large file was cut off', () => {
  const utf8 = new TextEncoder().encode('姓名')
  const windows = new Uint8Array([0xd0, 0xd5, 0xc3, 0xfb])
  expect([utf8, windows].map((bytes) => decodeText(bytes))).toEqual(['姓名', '姓名'])
  // Without its last byte the second character is incomplete, and it is dropped instead of shown
  // as a replacement character.
  expect([utf8, windows].map((bytes) => decodeText(bytes.subarray(0, -1), true))).toEqual(['姓', '姓'])
})

it('detects semicolons as separators if numbers contain commas', () => {
  const text = '01.02.2026;12,50;Brot\n02.02.2026;3,20;Milch'
  // The first line splits into three parts at semicolons but two at the comma, so the semicolon
  // wins.
  expect(splitDelimitedRows(text, getSeparator(text))[0]).toEqual(['01.02.2026', '12,50', 'Brot'])
})

it.each([
  ['Müller', [0x4d, 0xfc, 0x6c, 0x6c, 0x65, 0x72]],
  ['Größe', [0x47, 0x72, 0xf6, 0xdf, 0x65]],
  ['It’s 5 €', [0x49, 0x74, 0x92, 0x73, 0x20, 0x35, 0x20, 0x80]],
  ['MÜNCHEN ÄÖÜ', [0x4d, 0xdc, 0x4e, 0x43, 0x48, 0x45, 0x4e, 0x20, 0xc4, 0xd6, 0xdc]],
  ['x和y', [0x78, 0xba, 0xcd, 0x79]],
  ['電話與網絡', [0xeb, 0x8a, 0xd4, 0x92, 0xc5, 0x63, 0xbe, 0x57, 0xbd, 0x6a]],
])('distinguishes Western from Chinese text: %s', (text, bytes) => {
  expect(decodeText(new Uint8Array(bytes))).toBe(text)
})

it('decodes a damaged UTF-8 file as UTF-8, and a page in its declared charset', () => {
  const damaged = new Uint8Array([
    ...new TextEncoder().encode('今天下雨，'),
    0xe4,
    ...new TextEncoder().encode('明天晴'),
  ])
  expect(decodeText(damaged)).toBe('今天下雨，\ufffd明天晴')
  const page = new TextEncoder().encode('<meta charset="windows-1250"><p>babi_ce')
  // The underscore holds the place of one byte: 0xe8 is "č" in windows-1250, while `TextEncoder`
  // would write two bytes.
  expect(decodeText(page.map((byte) => (byte === 0x5f ? 0xe8 : byte)))).toBe('<meta charset="windows-1250"><p>babičce')
})
