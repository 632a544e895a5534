import { bilibiliVideoPaste } from './bilibiliPaste'
import { linkMarkdownRule } from './linkRule'
import { punctuatedLinks } from './punctuatedLinks'
import { taskListMarkdownRule } from './taskListRule'

/** Typed Markdown and pasted addresses. Tiptap's own marks handle `~~strike~~` and `==highlight==`. */
export const markdownRules = [linkMarkdownRule, punctuatedLinks, taskListMarkdownRule, bilibiliVideoPaste]
