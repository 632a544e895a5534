/*
 * Fixes, in two tables of inputs and results, which format a text is detected as and how format
 * names are normalized.
 */
import { expect, test } from 'vitest'
import { detectFormat, normalizeContentFormat } from './formats'

// Near misses count as Markdown: a document inside an array, JSON that breaks off, an address in
// angle brackets, a tag that never closes.
test.each([
  [null, 'empty'],
  [' \u200B\uFEFF\n', 'empty'],
  ['{}', 'empty'],
  ['[]', 'empty'],
  ['{"type":"doc"}', 'tiptap-json'],
  ['{"type":"x","content":[]}', 'tiptap-json'],
  ['[{"type":"doc"}]', 'md'],
  ['{"type":"doc"', 'md'],
  ['<!-- a -->\n<!DOCTYPE html><p>', 'html'],
  ['<!-- a --><p>x</p>', 'md'],
  ['<br/>', 'html'],
  ['<https://a.b>', 'md'],
  ['<p unfinished', 'md'],
  ['# <b>x</b>', 'md'],
])('detects %j as %s', (content, format) => expect(detectFormat(content)).toBe(format))

test.each([
  [' MD ', 'markdown'],
  ['HTM', 'html'],
  [null, 'tiptap-json'],
  ['  ', 'tiptap-json'],
  [' Other ', 'other'],
])('normalizes the format name %j to %s', (name, format) => expect(normalizeContentFormat(name)).toBe(format))
