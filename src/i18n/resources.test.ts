/*
 * Compares the complete Chinese and English dictionaries, flattened to dotted keys, so that
 * neither language lacks a text or a value the other has.
 */
import { expect, it } from 'vitest'
import { type TextTree, texts } from './texts'
import { createTranslator } from './translator'

function flatten(tree: TextTree, prefix = ''): [string, string][] {
  return Object.entries(tree).flatMap(([key, value]) =>
    typeof value === 'string' ? [[prefix + key, value] as [string, string]] : flatten(value, `${prefix}${key}.`),
  )
}

const zh = new Map(flatten(texts['zh-CN'] as TextTree))
const en = new Map(flatten(texts.en as TextTree))
/**
 * `{{count}}` is cut to `{{count`. Repeats are dropped and the rest sorted, as word order differs
 * between languages.
 */
const placeholders = (text = '') => [...new Set(text.match(/{{\w+/g))].sort()

it('offers every text in both languages', () => {
  expect([...zh.keys()].filter((key) => !en.has(key))).toEqual([])
  // Chinese has no singular of its own.
  expect([...en.keys()].filter((key) => !zh.has(key.replace(/_one$/, '')))).toEqual([])
})

it('never shows a key in place of its text', () => {
  expect([...zh, ...en].filter(([key, text]) => text === key)).toEqual([])
  const { has } = createTranslator('en')
  // Every listed key must also be found by the translator itself.
  expect([...en.keys()].filter((key) => !has(key))).toEqual([])
})

it('fills the same values into both languages', () => {
  // Arrays are compared by identity, so both are turned into strings first.
  const differing = [...zh].filter(([key, text]) => `${placeholders(text)}` !== `${placeholders(en.get(key))}`)
  expect(differing).toEqual([])
})

it('shows no Chinese in English', () => {
  const chinese = [...en].filter(([, text]) => /\p{Script=Han}/u.test(text)).map(([key]) => key)
  // The one exception is the Chinese language's own name.
  expect(chinese).toEqual(['language.zh'])
})
