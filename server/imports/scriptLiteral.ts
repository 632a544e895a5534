export type Literal = string | number | boolean | null | Literal[] | { [name: string]: Literal }

const maxDepth = 50

/**
 * Parses the object literal that a script assigns to `name`, without running the script. Supports objects, arrays, strings
 * (also in the page's own function `JsDecode('…')`), numbers, booleans and null. All other expressions are read as null.
 */
export function readScriptObject(script: string, name: string): Record<string, Literal> | undefined {
  const assigned = script.indexOf(`${name} = {`)
  if (assigned === -1) return undefined
  let at = assigned + name.length + 3

  function blanks(): void {
    for (;;) {
      while (/\s/.test(script[at] ?? '')) at += 1
      const end = script.startsWith('//', at) ? '\n' : script.startsWith('/*', at) ? '*/' : undefined
      if (!end) return
      const found = script.indexOf(end, at)
      at = found === -1 ? script.length : found + end.length
    }
  }

  function text(): string {
    const quote = script[at]
    const from = at + 1
    at = from
    while (at < script.length && script[at] !== quote) at += script[at] === '\\' ? 2 : 1
    at += 1
    return withoutEscapes(script.slice(from, at - 1))
  }

  function value(depth: number): Literal {
    blanks()
    const next = script[at] ?? ''
    if (depth > maxDepth || at >= script.length) throw new SyntaxError('This is no plain object.')
    if (next === '{') return record(depth)
    if (next === '[') return list(depth)
    let read: Literal = null
    if (next === '"' || next === "'") read = text()
    else {
      const word = /[\w$.-]*/y
      word.lastIndex = at
      const found = word.exec(script)?.[0] ?? ''
      at += found.length
      if (found === 'JsDecode' && /['"]/.test(script[at + 1] ?? '')) {
        at += 1
        read = text()
        at += 1
      } else if (found === 'true' || found === 'false') read = found === 'true'
      else if (found && !Number.isNaN(Number(found))) read = Number(found)
    }
    const isNumber = /\s*\*\s*1\b/y
    isNumber.lastIndex = at
    const made = isNumber.exec(script)?.[0]
    if (made) {
      at += made.length
      read = Number(read)
    }
    skipRest()
    return read
  }

  /** Skips the rest of an expression that isn't a literal. */
  function skipRest(): void {
    let open = 0
    for (; at < script.length; at += 1) {
      const next = script[at] ?? ''
      if (next === '"' || next === "'") {
        text()
        at -= 1
      } else if ('([{'.includes(next)) open += 1
      else if (open === 0 && ',]}'.includes(next)) return
      else if (')]}'.includes(next)) open -= 1
    }
  }

  function record(depth: number): Record<string, Literal> {
    const read: Record<string, Literal> = Object.create(null)
    at += 1
    for (;;) {
      blanks()
      const next = script[at]
      if (next === '}') break
      if (next === ',') {
        at += 1
        continue
      }
      let key: string
      if (next === '"' || next === "'") key = text()
      else {
        const word = /[\w$]+/y
        word.lastIndex = at
        key = word.exec(script)?.[0] ?? ''
        if (!key) throw new SyntaxError('This is no plain object.')
        at += key.length
      }
      blanks()
      if (script[at] !== ':') throw new SyntaxError('This is no plain object.')
      at += 1
      read[key] = value(depth + 1)
    }
    at += 1
    return read
  }

  function list(depth: number): Literal[] {
    const read: Literal[] = []
    at += 1
    for (;;) {
      blanks()
      if (script[at] === ']') break
      if (script[at] === ',') at += 1
      else read.push(value(depth + 1))
    }
    at += 1
    return read
  }

  try {
    return record(0)
  } catch {
    // Not a plain object. The caller uses the rest of the page.
    return undefined
  }
}

function withoutEscapes(written: string): string {
  return written.replace(
    /\\(?:x([0-9a-f]{2})|u([0-9a-f]{4})|([\s\S]))/gi,
    (_, two?: string, four?: string, one = '') => {
      const code = two ?? four
      if (code) return String.fromCharCode(Number.parseInt(code, 16))
      return ({ n: '\n', r: '\r', t: '\t' } as Record<string, string>)[one] ?? one
    },
  )
}
