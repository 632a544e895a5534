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

/** By method and pattern. A text says why nothing of others can be lost: what single value its sender has just chosen. */
export type Saves = Readonly<Record<string, Save | string>>
