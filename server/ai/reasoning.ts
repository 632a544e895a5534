const opening = /^\s*<\s*(think|thinking|reasoning|思考|推理)(?:\s[^>]*)?>/i
const mayOpen = /^\s*(<[^>]{0,200})?$/

/**
 * Takes out what a model thinks before it answers. Only at the beginning: further on, the same tags may be part of a text.
 */
export async function* withoutReasoning(pieces: AsyncIterable<string>): AsyncGenerator<string, void, undefined> {
  let held = ''
  let isAnswer = false
  for await (const piece of pieces) {
    if (isAnswer) {
      yield piece
      continue
    }
    held += piece
    const rest = answerIn(held)
    if (rest === undefined) continue
    isAnswer = true
    held = ''
    yield rest
  }
  // A block that never ends may hold the answer after all; a lone "<" is one.
  if (!isAnswer && held.trim()) yield opening.test(held) ? afterMarker(held) : held
}

/** undefined while it isn't clear yet. */
function answerIn(text: string): string | undefined {
  let rest = text
  while (true) {
    const block = opening.exec(rest)
    if (!block) return mayOpen.test(rest) ? undefined : rest
    const end = new RegExp(`<\\s*/\\s*${block[1]}\\s*>\\s*`, 'i').exec(rest)
    if (!end) return undefined
    rest = rest.slice(end.index + end[0].length)
  }
}

function afterMarker(text: string): string {
  const marker = /(?:最终答案|答案|Final|Answer|Result)\s*[:：]\s*/i.exec(text)
  return marker ? text.slice(marker.index + marker[0].length) : ''
}
