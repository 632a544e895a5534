/*
 * Checks that texts travel with the code that uses them: it searches the source files for quoted
 * dotted keys and reports those missing from the `texts.ts` files that the same file imports. The
 * search reads plain source, so keys assembled at run time go unnoticed.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, it } from 'vitest'
import { en } from './shell/en'
import { type TextTree, texts } from './texts'

/**
 * The path starts at the working directory, so the test has to run from the project root.
 */
const source = join(process.cwd(), 'src')

/**
 * Flattens groups to dotted keys: `{ a: { b: 'x' } }` gives `['a.b']`.
 */
const keysOf = (tree: TextTree, prefix = ''): string[] =>
  Object.entries(tree).flatMap(([key, value]) =>
    typeof value === 'string' ? prefix + key : keysOf(value, `${prefix}${key}.`),
  )

function filesIn(folder: string): string[] {
  return readdirSync(folder).flatMap((name) => {
    const path = join(folder, name)
    if (statSync(path).isDirectory()) return filesIn(path)
    return /\.tsx?$/.test(name) && !/\.test\./.test(name) ? path : []
  })
}

/** The lists of texts that a file imports. */
function textsOf(file: string, code: string): string[] {
  return [...code.matchAll(/'([@.][^']*\/texts)'/g)]
    .map(([, name = '']) => (name.startsWith('@/') ? join(source, name.slice(2)) : join(dirname(file), name)))
    .filter((path) => existsSync(`${path}.ts`))
    .map((path) => readFileSync(`${path}.ts`, 'utf8'))
}

it('every file that uses a text imports the `texts.ts` that contains it', () => {
  const inShell = new Set(keysOf(en))
  // `texts.en` must be filled by then, because `Object.entries` throws on undefined.
  const known = new Set(keysOf(texts.en as TextTree).filter((key) => !inShell.has(key)))
  const missing = filesIn(source)
    .filter((file) => !file.includes('/i18n/') && !file.endsWith('/texts.ts'))
    .flatMap((file) => {
      const code = readFileSync(file, 'utf8')
      const lists = textsOf(file, code)
      // Only the last name of a key is compared: `folderImport.back` needs a `back:` in one of the
      // lists.
      const has = (key: string) => lists.some((list) => new RegExp(`['"\\s{]${key.split('.').at(-1)}['"]?:`).test(list))
      const named = [...code.matchAll(/'([a-zA-Z]+(?:\.\w+)+)'/g)].map(([, key = '']) => key)
      return named.filter((key) => known.has(key) && !has(key)).map((key) => `${key} in ${relative(source, file)}`)
    })
  expect([...new Set(missing)]).toEqual([])
})
