import { expect, it } from 'vitest'
import { decodeText } from '@/lib/decodeText'
import { prettyPrintJson, separatorIn, splitDelimitedRows } from './textRules'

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

it('tables of spreadsheets whose numbers have commas keep their columns', () => {
  const text = '01.02.2026;12,50;Brot\n02.02.2026;3,20;Milch'
  expect(splitDelimitedRows(text, separatorIn(text))[0]).toEqual(['01.02.2026', '12,50', 'Brot'])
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
  ['windows-1250', 'Svíčková s knedlíky od babičky', '5376ede86b6f76e12073206b6e65646ced6b79206f642062616269e86b79'],
  ['iso-8859-2', 'Zażółć gęślą jaźń', '5a61bff3b3e62067eab66cb1206a61bcf1'],
  ['windows-1250', 'Árvíztűrő tükörfúrógép', 'c17276ed7a74fb72f52074fc6bf67266fa72f367e970'],
  [
    'windows-1251',
    'Список справ на п’ятницю: купити їжу, зателефонувати',
    'd1efe8f1eeea20f1eff0e0e220ede020ef92fff2ede8f6fe3a20eaf3efe8f2e820bfe6f32c20e7e0f2e5ebe5f4eeedf3e2e0f2e8',
  ],
  [
    'ibm866',
    'Купить хлеб и молоко, позвонить бабушке',
    '8ae3afa8e2ec20e5aba5a120a820acaeabaeaaae2c20afaea7a2aeada8e2ec20a1a0a1e3e8aaa5',
  ],
  [
    'windows-1254',
    'Taşınma planı: kitapları kutulara koy, ışığı kapat',
    '5461fefd6e6d6120706c616efd3a206b697461706c6172fd206b7574756c617261206b6f792c20fdfefdf0fd206b61706174',
  ],
  [
    'windows-1253',
    'Αγορές για το Σάββατο: γάλα, ψωμί και ελιές',
    'c1e3eff1ddf220e3e9e120f4ef20d3dce2e2e1f4ef3a20e3dcebe12c20f8f9ecdf20eae1e920e5ebe9ddf2',
  ],
  [
    'windows-1255',
    'לקנות חלב, ביצים ולחם, ולהתקשר לאמא בערב',
    'ecf7f0e5fa20e7ece12c20e1e9f6e9ed20e5ece7ed2c20e5ece4faf7f9f820ece0eee020e1f2f8e1',
  ],
  [
    'windows-1256',
    'شراء الحليب والخبز والاتصال بالطبيب في الصباح',
    'd4d1c7c120c7e1cde1edc820e6c7e1cec8d220e6c7e1c7cad5c7e120c8c7e1d8c8edc820dded20c7e1d5c8c7cd',
  ],
  ['windows-874', 'ซื้อนมและไข่ที่ตลาดพรุ่งนี้เช้า', 'abd7e9cdb9c1e1c5d0e4a2e8b7d5e8b5c5d2b4bec3d8e8a7b9d5e9e0aae9d2'],
  ['utf-16-le', '买菜清单\n鸡蛋、牛奶', '704edc83056e55530a00219ecb8601305b727659'],
  [
    'the encoding that a page names',
    '<meta charset="windows-1250"><p>babičce',
    '3c6d65746120636861727365743d2277696e646f77732d31323530223e3c703e62616269e86365',
  ],
  [
    'windows-1252',
    '¿Qué hacemos en Año Nuevo? Los niños quieren ir a la montaña.',
    'bf5175e920686163656d6f7320656e2041f16f204e7565766f3f204c6f73206e69f16f73207175696572656e2069722061206c61206d6f6e7461f1612e',
  ],
  [
    'windows-1252',
    'Perché non andiamo più al mare? Così i bambini',
    '5065726368e9206e6f6e20616e6469616d6f207069f920616c206d6172653f20436f73ec20692062616d62696e69',
  ],
  [
    'windows-1257',
    'šiandien gavome tavo laišką ir labai apsidžiaugėme',
    'f069616e6469656e206761766f6d65207461766f206c6169f06be0206972206c61626169206170736964fe69617567eb6d65',
  ],
  [
    'utf-16-le',
    '今天学会了做红烧肉，关键是先把糖炒到冒小泡。',
    'ca4e2959665b1a4f864e5a50a27ee77089800cff73512e952f6648518a62d67c9270305292510f5ce16c0230',
  ],
  ['utf-16-le', 'Grüße an Jörg', '47007200fc00df006500200061006e0020004a00f60072006700'],
])('knows a text in %s by its letters', (_, text, hex) => {
  expect(decodeText(Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16)))).toBe(text)
})
