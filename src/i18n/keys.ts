import type { ParseKeys } from 'i18next'
import type { en } from './shell/en'

/** Each feature declares its own texts here, in its `texts.ts`. */
export interface TextSources {
  shell: typeof en
}

type All<T> = (T extends unknown ? (source: T) => void : never) extends (source: infer Whole) => void ? Whole : never

declare module 'i18next' {
  interface CustomTypeOptions {
    resources: { translation: All<TextSources[keyof TextSources]> }
    nsSeparator: false
  }
}

/** The path of a text. The compiler knows them all: a key that has no text doesn't build. */
export type TextKey = ParseKeys<'translation'>

/** What follows the name of a group, for keys that are put together: "undo" is a `TextIn<'tiptap'>`. */
export type TextIn<T extends string> = TextKey extends infer Key
  ? Key extends `${T}.${infer Name}`
    ? Name
    : never
  : never

/** The same, for names with a description beside them: "bold" when there is "boldDesc", too. */
export type DescribedIn<T extends string> =
  TextIn<T> extends infer Name ? (Name extends `${infer Described}Desc` ? Described : never) : never
