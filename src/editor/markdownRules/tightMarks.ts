import { type AnyExtension, InputRule, Mark, markInputRule, PasteRule } from '@tiptap/core'

const delimitedMarks = ['bold', 'italic', 'strike', 'highlight', 'code']
/** Chinese and Japanese characters, with their punctuation */
const wide = '[\\p{sc=Han}\\u2014-\\u2026\\u3000-\\u30ff\\uff00-\\uffef]'
/** Bold text between words without spaces: `这是**重点**`. Not in code, or names hidden by asterisks: `张**、李**`. */
const boldBesideWide = new RegExp(
  `(?<=^[^\`]*(?:${wide}|[^\\s*\`](?=\\*\\*${wide})))\\*\\*([^\\s*\\p{Pe}\\p{Pf}（、，。；：！？,;:!?/][^*]*)\\*\\*$`,
  'u',
)

/** Ignores mark delimiters next to spaces, as in `2 * 3 * 4` and `a == b`: they must touch the marked text. */
export function withTightMarks(extension: AnyExtension): AnyExtension {
  if (!(extension instanceof Mark) || !delimitedMarks.includes(extension.name)) return extension
  return extension.extend({
    addInputRules() {
      const rules: InputRule[] = this.parent?.() ?? []
      if (extension.name === 'bold') rules.push(markInputRule({ find: boldBesideWide, type: this.type }))
      return rules.map(
        (rule) =>
          new InputRule({
            find: rule.find,
            undoable: rule.undoable,
            handler: (props) => (isTight(props.match) ? rule.handler(props) : null),
          }),
      )
    },
    addPasteRules() {
      const rules: PasteRule[] = this.parent?.() ?? []
      return rules.map(
        (rule) =>
          new PasteRule({
            find: rule.find,
            handler: (props) => (isTight(props.match) ? rule.handler(props) : undefined),
          }),
      )
    },
  })
}

/** The last group of the match is the text between the delimiters. */
const isTight = (match: readonly (string | undefined)[]) => !/^\s|\s$/.test(match.at(-1) ?? '')
