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

it.each([
  ['Müller', [0x4d, 0xfc, 0x6c, 0x6c, 0x65, 0x72]],
  ['Größe', [0x47, 0x72, 0xf6, 0xdf, 0x65]],
  ['It’s 5 €', [0x49, 0x74, 0x92, 0x73, 0x20, 0x35, 0x20, 0x80]],
  ['MÜNCHEN ÄÖÜ', [0x4d, 0xdc, 0x4e, 0x43, 0x48, 0x45, 0x4e, 0x20, 0xc4, 0xd6, 0xdc]],
  ['x和y', [0x78, 0xba, 0xcd, 0x79]],
  ['電話與網絡', [0xeb, 0x8a, 0xd4, 0x92, 0xc5, 0x63, 0xbe, 0x57, 0xbd, 0x6a]],
])('tells Western text from Chinese: %s', (text, bytes) => {
  expect(decodeText(new Uint8Array(bytes))).toBe(text)
})

it.each([
  [
    'windows-1251',
    'Привет, завтра встреча в два часа',
    'cff0e8e2e5f22c20e7e0e2f2f0e020e2f1f2f0e5f7e020e220e4e2e020f7e0f1e0',
  ],
  ['koi8-r', 'Привет, завтра встреча в два часа', 'f0d2c9d7c5d42c20dac1d7d4d2c120d7d3d4d2c5dec120d720c4d7c120dec1d3c1'],
  ['shift-jis', '明日は東京で打ち合わせです。', '96be93fa82cd938c8b9e82c591c582bf8d8782ed82b982c582b78142'],
  ['euc-jp', '明日は東京で打ち合わせです。', 'ccc0c6fca4cfc5ecb5fea4c7c2c7a4c1b9e7a4efa4bba4c7a4b9a1a3'],
  [
    'euc-kr',
    '오늘은 아침부터 비가 왔습니다. 내일은',
    'bfc0b4c3c0ba20bec6c4a7bacec5cd20baf1b0a120bfd4bdc0b4cfb4d92e20b3bbc0cfc0ba',
  ],
  [
    'big5',
    '我們討論了明年的預算，會議在下午兩點開始。',
    'a7daadccb051bdd7a446a9faa67eaabab977bae2a141b77cc4b3a662a455a4c8a8e2c249b67da96ca143',
  ],
  [
    'windows-1250',
    'Zażółć gęślą jaźń, spotkanie się zaczęło',
    '5a61bff3b3e62067ea9c6cb9206a619ff12c2073706f746b616e6965207369ea207a61637aeab36f',
  ],
  ['utf-16-le', 'Grüße an Jörg', '47007200fc00df006500200061006e0020004a00f60072006700'],
])('knows a text in %s by its letters', (_, text, hex) => {
  expect(decodeText(Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16)))).toBe(text)
})
