import { Code } from '@tiptap/extension-code'

/** Of its own, code excludes every other format; notes have bold code, links from code, and marked code. */
export const code = Code.extend({ excludes: 'code' })
