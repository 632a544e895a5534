/*
 * Describes MAXScript to the highlighter as a function that receives its helpers and returns
 * keyword lists and patterns. Words outside the patterns are looked up in the keyword lists,
 * ignoring case.
 */
import type { LanguageFn } from 'lowlight'

/** Grammar of the scripting language of a 3D program. Only used for code blocks that name it. */
export const maxscript: LanguageFn = (hljs) => {
  // Kept as strings, with doubled backslashes, so that they can be joined into the larger patterns
  // below.
  const name = '[A-Za-z_]\\w*'
  const sceneName = `(?:'[^'\\r\\n]*'|[A-Za-z_*?][\\w*?]*)`
  // The parts of an array in begin are numbered from 1. In 'fn grow', part 1 is the keyword and
  // part 3 the title, while the space between them gets no scope.
  function definition(keywords: string, scope: string) {
    return {
      begin: [`\\b(?:${keywords})\\b`, /\s+/, name],
      beginScope: { 1: 'keyword', 3: scope },
    }
  }
  return {
    name: 'MAXScript',
    aliases: ['ms', 'mcr'],
    case_insensitive: true,
    disableAutodetect: true,
    keywords: {
      keyword: words(
        'about across and animate as at by case catch collect continue coordsys do else exit for fn from function ' +
          'global if in include into local macroscript mapped max not of off on or parameters persistent plugin ' +
          'private public return rollout set struct then throw to tool try utility when where while with xor',
      ),
      literal: words('true false undefined unsupplied ok dontcollect'),
      built_in: words(
        'array bitarray boolean box2 class color controller datapair dictionary double eulerangles float fraction ' +
          'framerange integer interval matrix3 mesh node object point2 point3 point4 quat quaternion ray string ' +
          'symbol time value classof copy deepcopy execute filein format getprop iskindof print setprop superclassof',
      ),
    },
    contains: [
      hljs.COMMENT('--', '$', { relevance: 0 }),
      hljs.COMMENT('/\\*', '\\*/', { relevance: 0 }),
      definition('fn|function', 'title.function'),
      definition('struct|rollout|utility|macroscript|plugin', 'title.class'),
      { scope: 'string', begin: '@"', end: '"', contains: [{ begin: '""', relevance: 0 }] },
      { scope: 'string', begin: '"', end: '"', contains: [hljs.BACKSLASH_ESCAPE] },
      { scope: 'literal', begin: /#\{/, end: /\}/, contains: [hljs.NUMBER_MODE] },
      { scope: 'symbol', begin: `#${name}`, relevance: 0 },
      { scope: 'variable', begin: `\\$${sceneName}(?:/${sceneName})*`, relevance: 0 },
      {
        scope: 'number',
        begin: /\b0x[\da-f]+[fsmt]?\b|(?:\b\d+(?:\.\d*)?|\B\.\d+)(?:e[+-]?\d+)?[fsmt]?\b/,
        relevance: 0,
      },
    ],
  }
}

/**
 * Lists joined from several strings need a space at the end of each piece, or two words would
 * merge into one.
 */
const words = (text: string) => text.split(' ')
