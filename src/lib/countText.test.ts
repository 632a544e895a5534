/*
 * Checks word counts across scripts: four Han characters and "two words" make 6, while white space
 * alone makes 0.
 */
import { expect, it } from 'vitest'
import { countText } from './countText'

it.each([
  ['Привет, как дела сегодня?', 4],
  ['你好，世界！ two words', 6],
  ['これは本です。', 6],
  ['안녕하세요 세계', 2],
  ['नमस्ते दुनिया', 2],
  ['می‌خواهم بروم', 2],
  ['สวัสดีครับ', 2],
  ["Don't — 3.14 is well-known!", 4],
  [' \n', 0],
])('%j has %i words', (text, words) => {
  expect(countText(text).words).toBe(words)
})
