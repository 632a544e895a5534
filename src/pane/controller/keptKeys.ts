import { onceLoaded } from '@/lib/onceLoaded'
import { randomUuid } from '@/lib/randomUuid'
import { isOtherPageOpen, type KeptWords, openShelf, pageId, whenWordsMayLeave } from '@/offline'
import type { Caret, TitleCaret } from './readCaret'
import type { KeptKeys } from './sendKeys'

/*
 * What somebody types while their note has no editor lies on this device until one is there. Whoever leaves the note
 * before that, or the page, finds it in the note all the same.
 */

const shelf = openShelf<KeptKeys>('keys')
/** Those for which an editor is still awaited here. */
const awaited = new Set<string>()
const loadBringing = onceLoaded(() => import('./sendKeys'))

export const startKeptKeys = () => whenWordsMayLeave(bring)

function bring(): void {
  if (listLeft().length > 0) loadBringing().then(({ sendKeys }) => sendKeys(shelf, listLeft), console.error)
}

/** What nobody looks after any more. */
function listLeft(): KeptWords<KeptKeys>[] {
  return shelf.list().filter(({ id, page }) => (page === pageId ? !awaited.has(id) : !isOtherPageOpen(page)))
}

export function keepKeys(noteId: string, caret: Caret | TitleCaret) {
  const id = randomUuid()
  awaited.add(id)
  return {
    keep: (typed: string) => void (typed ? shelf.keep(id, { noteId, caret, typed }) : shelf.drop(id)),
    /** The editor has them. */
    drop: () => shelf.drop(id),
    end: () => {
      awaited.delete(id)
      if (shelf.read(id)) bring()
    },
  }
}
