import { bilibiliVideoPaste } from './bilibiliPaste'
import { linkMarkdownRule } from './linkRule'
import { punctuatedLinks } from './punctuatedLinks'
import { taskListMarkdownRule } from './taskListRule'

/** Converts typed Markdown. `~~strike~~` and `==highlight==` are handled by Tiptap's own marks. */
export const markdownRules = [linkMarkdownRule, punctuatedLinks, taskListMarkdownRule, bilibiliVideoPaste]
