/*
 * Provides a Tiptap input rule that builds a link mark from typed Markdown, provided that the
 * schema has links and the address is allowed.
 */
import { Extension, InputRule } from '@tiptap/core'
import { isAllowedLinkHref } from '@/content/linkUrls'

/** Converts `[text](address "title")` to a link when the closing bracket is typed. */
export const linkMarkdownRule = Extension.create({
  name: 'linkMarkdownRule',

  addInputRules() {
    // The pattern also consumes the character before the bracket, to leave images,
    // `![text](address)`, alone. Its first group excludes that character.
    return [
      new InputRule({
        find: /(?:^|[^!])(\[([^\]]+)\]\((\S+?)(?:\s+"([^"]*)")?\))$/,
        handler({ state, range, match }) {
          const [, linkMarkdown = '', text = '', href = '', title] = match
          const { link } = state.schema.marks
          if (!link || !isAllowedLinkHref(href)) return null
          const start = range.to - linkMarkdown.length
          // Marks at the caret are kept, so a link typed in bold text stays bold.
          const marks = state.doc.resolve(range.to).marks()
          const mark = link.create({ href, title: title ?? null })
          state.tr.replaceWith(start, range.to, state.schema.text(text, mark.addToSet(marks))).removeStoredMark(link)
        },
      }),
    ]
  },
})
