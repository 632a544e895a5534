import { type AnyExtension, InputRule, Mark, PasteRule } from '@tiptap/core'

const names = ['bold', 'italic', 'strike', 'highlight', 'code']

/** In `2 * 3 * 4` and `a == b == c` the signs mean themselves: those of a mark touch what they stand around. */
export function withTightMarks(extension: AnyExtension): AnyExtension {
  if (!(extension instanceof Mark) || !names.includes(extension.name)) return extension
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

/** The last group is the text between the signs. */
const isTight = (match: readonly (string | undefined)[]) => !/^\s|\s$/.test(match.at(-1) ?? '')
