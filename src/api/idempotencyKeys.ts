import { randomUuid } from '@/lib/randomUuid'

/*
 * An answer may get lost after the server has done what it was asked. Each POST therefore carries a key, and the server does
 * each key once (`server/requests/idempotency.ts`). Whoever asks for the same again, the page or somebody who was told that
 * it failed, takes the key along; whoever wants two equal things gets two.
 */

interface Unanswered {
  asked: string
  body: unknown
  key: string
  at: number
  /** Somebody who meant the same has got the answer. */
  isHeard?: boolean
}

/**
 * Work that goes on after its answer. Of all else the server knows whether what it has made is still there, but what an import has
 * brought may be just what was deleted.
 */
const goesOn = /import|jobs/
const rememberedFor = 10 * 60_000
const maxRemembered = 100
let unanswered: Unanswered[] = []
/** What nobody has heard of yet: whoever presses again meanwhile means the same thing. */
let underWay: Unanswered[] = []

/** Requests that take something away, or back, by POST. */
const takesBack = /[/-](?:delete|cleanup|empty|remove|undo|leave|restore|transfers)(?:[/?\s-]|$)/

/**
 * Requests that say how something shall be. Once they were followed by another choice, the first words ask for a change
 * again, and doing that twice does no harm.
 */
const saysHow =
  /\/(?:auto|change-password|checkins|dir|import-file|members|reset-password|versions\/[^/]+\/restore)(?:[?\s]|$)/

/** For a request to be sent: its key, which has to be told how it ended. `asked`: the address, and who asks. */
export function takeIdempotencyKey(asked: string, content: unknown): { key: string; end(isAnswered: boolean): void } {
  const body = comparable(content)
  unanswered = unanswered.filter(({ at }) => Date.now() - at < rememberedFor)
  const isSame = (one: Unanswered) => one.asked === asked && one.body === body
  const known = unanswered.find(isSame)
  if (known) unanswered.splice(unanswered.indexOf(known), 1)
  // Whoever drops one photo twice wants to see it twice.
  const twin = content instanceof FormData ? undefined : underWay.find(isSame)
  const key = (known ?? twin)?.key ?? randomUuid()
  const own: Unanswered = { asked, body, key, at: Date.now() }
  underWay.push(own)
  function end(isAnswered: boolean): void {
    underWay = underWay.filter((one) => one !== own)
    if (isAnswered) {
      for (const one of underWay) one.isHeard ||= one.key === key
      if (takesBack.test(asked)) forgetIdempotencyKeys()
    } else if (!own.isHeard && !saysHow.test(asked)) {
      unanswered = [...unanswered.filter((one) => one.key !== key), { ...own, at: Date.now() }].slice(-maxRemembered)
    }
  }
  return { key, end }
}

/** Something was deleted: whoever brings it again wants it anew. */
export function forgetIdempotencyKeys(): void {
  unanswered = unanswered.filter(({ asked }) => !goesOn.test(asked))
}

/** A form is made anew for each try, with the same fields and files. */
function comparable(body: unknown): unknown {
  if (!(body instanceof FormData)) return body ?? ''
  return JSON.stringify(
    [...body].map(([name, value]) =>
      typeof value === 'string' ? [name, value] : [name, value.name, value.size, value.type, value.lastModified],
    ),
  )
}
