import { Code } from '@tiptap/extension-code'

/** Code stands without other formats, but a link may lead from it. */
export const code = Code.extend({ excludes: 'bold italic strike underline highlight textStyle' })
