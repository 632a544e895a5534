import { type AnyExtension, InputRule, Mark, PasteRule } from '@tiptap/core'

const delimitedMarks = ['bold', 'italic', 'strike', 'highlight', 'code']

/** Ignores mark delimiters next to spaces, as in `2 * 3 * 4` and `a == b`: they must touch the marked text. */
export function withTightMarks(extension: AnyExtension): AnyExtension {
  if (!(extension instanceof Mark) || !delimitedMarks.includes(extension.name)) return extension
  return extension.extend({
    addInputRules() {
      const rules: InputRule[] = this.parent?.() ?? []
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
