import type { ParseKeys } from 'i18next'
import type { en } from './shell/en'

/** Each feature adds its texts to this interface in its `texts.ts`. */
export interface TextSources {
  shell: typeof en
}

type IntersectionOf<T> = (T extends unknown ? (source: T) => void : never) extends (source: infer Intersection) => void
  ? Intersection
  : never

declare module 'i18next' {
  interface CustomTypeOptions {
    resources: { translation: IntersectionOf<TextSources[keyof TextSources]> }
    nsSeparator: false
  }
}

/** All existing keys: a missing text is a type error. */
export type TextKey = ParseKeys<'translation'>

/** The names in a group, for keys that are built at run time: "undo" is a `TextIn<'tiptap'>`. */
export type TextIn<T extends string> = TextKey extends infer Key
  ? Key extends `${T}.${infer Name}`
    ? Name
    : never
  : never

/** The names in a group that also have a description: "bold" if "boldDesc" exists. */
export type DescribedTextIn<T extends string> =
  TextIn<T> extends infer Name ? (Name extends `${infer Described}Desc` ? Described : never) : never
