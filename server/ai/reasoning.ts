const opening = /^\s*<\s*(think|thinking|reasoning|思考|推理)(?:\s[^>]*)?>/i
const mayOpen = /^\s*(<[^>]{0,200})?$/

/** Removes the reasoning at the beginning of an answer. Later, the same tags may be part of the text. */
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
  // A block without an end may contain the answer, and a single "<" is text.
  if (!isAnswer && held.trim()) yield opening.test(held) ? afterMarker(held) : held
}

/** Returns the answer after the reasoning, or `undefined` while it is incomplete. */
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
