import { Code } from '@tiptap/extension-code'

/** By default, inline code excludes all other marks. Notes can contain bold, linked and highlighted code. */
export const code = Code.extend({ excludes: 'code' })
