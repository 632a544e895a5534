import type { TestServer, Visitor } from '../testServer'

/** Two forms that were opened at once, each with another change. */
interface TwoForms {
  /** Who saves them, if it isn't Ann. */
  who?: Visitor
  /** As the page calls it, with ids. */
  path: string
  /** What both would have sent untouched. */
  base: object
  mine: object
  theirs: object
  read(): Promise<unknown>
  /** Some of what `read` finds once both were saved, in either order. */
  after: object
}

export interface Save {
  /** The page's function that makes the body. */
  by: string
  /** Something new, which both have read. `ben` may change what `ann` has made, if anybody may. */
  begin(people: { ann: Visitor; ben: Visitor; admin: Visitor; server: TestServer }): Promise<TwoForms>
}

/** Three things of a list, which one person moves to the front, and another to the end. */
export function listOrder(
  by: string,
  path: string,
  add: (ann: Visitor, title: string) => Promise<string>,
  list: (ann: Visitor) => Promise<{ id: string; title: string }[]>,
): Save {
  return {
    by,
    async begin({ ann }) {
      const [a, b, c, d] = [await add(ann, 'a'), await add(ann, 'b'), await add(ann, 'c'), await add(ann, 'd')]
      const order = (...ids: string[]) => ({ items: ids.map((id, sortOrder) => ({ id, sortOrder })) })
      await ann.ask(path, { method: 'PUT', body: order(a, b, c, d) })
      return {
        path,
        base: order(a, b, c, d),
        mine: order(c, a, b, d),
        theirs: order(b, c, d, a),
        read: async () => (await list(ann)).filter(({ id }) => [a, b, c, d].includes(id)).map(({ title }) => title),
        after: ['c', 'b', 'd', 'a'],
      }
    },
  }
}

/** By method and pattern. A text says why nothing of others can be lost: what single value its sender has just chosen. */
export type Saves = Readonly<Record<string, Save | string>>
