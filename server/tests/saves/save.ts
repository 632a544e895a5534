import type { TestClient, TestServer } from '../testServer'

/** Two forms opened at the same time with different changes. */
interface TwoForms {
  client?: TestClient
  path: string
  base: object
  mine: object
  theirs: object
  read(): Promise<unknown>
  /** Fields expected in the result of `read` after both were saved, in either order. */
  merged: object
}

export interface Save {
  /** The client function that creates the request body. */
  clientFunction: string
  /** Creates something that both can change. */
  setUp(people: { ann: TestClient; ben: TestClient; admin: TestClient; server: TestServer }): Promise<TwoForms>
}

/** A list of four items: one user moves an item to the front, the other moves one to the end. */
export function listOrder(
  clientFunction: string,
  path: string,
  add: (ann: TestClient, title: string) => Promise<string>,
  list: (ann: TestClient) => Promise<{ id: string; title: string }[]>,
): Save {
  return {
    clientFunction,
    async setUp({ ann }) {
      const [a, b, c, d] = [await add(ann, 'a'), await add(ann, 'b'), await add(ann, 'c'), await add(ann, 'd')]
      const order = (...ids: string[]) => ({ items: ids.map((id, sortOrder) => ({ id, sortOrder })) })
      await ann.ask(path, { method: 'PUT', body: order(a, b, c, d) })
      return {
        path,
        base: order(a, b, c, d),
        mine: order(c, a, b, d),
        theirs: order(b, c, d, a),
        read: async () => (await list(ann)).filter(({ id }) => [a, b, c, d].includes(id)).map(({ title }) => title),
        merged: ['c', 'b', 'd', 'a'],
      }
    },
  }
}

/** Tests by method and route pattern. A text explains why the route can't overwrite changes of others. */
export type Saves = Readonly<Record<string, Save | string>>
