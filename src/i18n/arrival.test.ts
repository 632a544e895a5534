/*
 * Checks from the source text alone that every file loaded later brings the texts it uses. It
 * follows static imports from `main.ts` and from each target of a dynamic `import()`, then looks
 * for the used keys in the shell's texts and in the `texts.ts` files that come along. Nothing is
 * executed, so only keys and paths written as plain literals are seen.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, it } from 'vitest'
import { en } from './shell/en'
import { type TextTree, texts } from './texts'

const source = join(process.cwd(), 'src')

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

function resolve(from: string, name: string): string[] {
  const path = name.startsWith('@/') ? join(source, name.slice(2)) : join(dirname(from), name)
  // The bare path comes first, for names with an extension. A folder such as `./shell` exists but
  // is no file, so its `index.ts` is taken.
  const found = ['', '.ts', '.tsx', '/index.ts', '/index.tsx'].map((end) => path + end)
  return found.filter((one) => existsSync(one) && statSync(one).isFile()).slice(0, 1)
}

/** All that is there once a file has been loaded, as far as it isn't loaded later. */
function loadedWith(root: string, seen = new Set<string>()): Set<string> {
  // Ends the recursion when files import each other in a circle.
  if (seen.has(root)) return seen
  seen.add(root)
  // Type imports vanish at build time and load nothing, so they must not count as bringing texts.
  const code = readFileSync(root, 'utf8').replace(/import type [^']*'[^']+'/g, '')
  // Only names starting with `@` or a dot are followed, and `resolve` drops those that lead to no
  // file in the project.
  for (const [, name = ''] of code.matchAll(/^(?:import|export)\s(?:[^'()]*?from\s+)?'([@.][^']+)'/gm)) {
    for (const file of resolve(root, name)) loadedWith(file, seen)
  }
  return seen
}

it('whatever is loaded on first use brings its texts along', () => {
  const atStart = loadedWith(join(source, 'main.ts'))
  const known = new Set([...keysOf(texts.en?.translation as TextTree)])
  const inShell = new Set(keysOf(en))
  const later = new Set<string>()
  for (const file of filesIn(source)) {
    for (const [, name = ''] of readFileSync(file, 'utf8').matchAll(/import\(\s*'([@.][^']+)'\s*\)/g)) {
      for (const target of resolve(file, name)) if (!atStart.has(target)) later.add(target)
    }
  }
  const missing = [...later, join(source, 'main.ts')].flatMap((root) => {
    // A later root answers only for what it adds; files present at the start are checked once,
    // under `main.ts`.
    const files = [...loadedWith(root)].filter((file) => root.endsWith('main.ts') || !atStart.has(file))
    const brought = files.filter((file) => file.endsWith('/texts.ts')).map((file) => readFileSync(file, 'utf8'))
    const has = (key: string) => {
      // Only the last part is compared: for `wordImport.says.start`, some `texts.ts` must contain
      // `start:`.
      const name = key.split('.').at(-1) ?? ''
      return inShell.has(key) || brought.some((text) => new RegExp(`['"\\s{]${name}['"]?:`).test(text))
    }
    return files
      .filter((file) => !file.includes('/i18n/') && !file.endsWith('/texts.ts'))
      .flatMap((file) => {
        const used = [...readFileSync(file, 'utf8').matchAll(/'([a-zA-Z]+(?:\.\w+)+)'/g)].map(([, key = '']) => key)
        return used.filter((key) => known.has(key) && !has(key)).map((key) => `${key} in ${relative(source, file)}`)
      })
  })
  expect([...new Set(missing)]).toEqual([])
})
