import { bilibiliVideoPaste } from './bilibiliPaste'
import { linkMarkdownRule } from './linkRule'
import { punctuatedLinks } from './punctuatedLinks'
import { taskListMarkdownRule } from './taskListRule'

/**
 * Markdown habits in rich text. The framework's own marks bring `~~strike~~` and `==highlight==` along, and the paste
 * pipeline takes pasted Markdown.
 */
export const markdownRules = [linkMarkdownRule, punctuatedLinks, taskListMarkdownRule, bilibiliVideoPaste]
