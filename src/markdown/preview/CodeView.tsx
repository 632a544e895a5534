/*
 * Shows a block of code under a header with its language, its line count and a copy button. The
 * code appears as plain text at once, while an effect loads the highlighter and stores a syntax
 * tree. That tree is then turned into nested spans by a recursive function. Plain languages and
 * code above the length limit never start the loading.
 */
import { Check, Copy } from 'lucide-react'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { maxHighlightedLength } from '@/content/readingLimits'
import type { CodeHighlighter } from '@/content/runtime/codeHighlighter'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { useCopy } from '@/platform/useCopy'
import '@/editor/texts'

const languageNames: Record<string, string> = {
  bash: 'Bash',
  shell: 'Shell',
  sh: 'Shell',
  markdown: 'Markdown',
  md: 'Markdown',
  maxscript: 'MAXScript',
  ms: 'MAXScript',
  mcr: 'MAXScript',
  python: 'Python',
  py: 'Python',
  yml: 'YAML',
  text: 'Text',
  javascript: 'JavaScript',
  js: 'JavaScript',
  typescript: 'TypeScript',
  ts: 'TypeScript',
}

const plainLanguages = new Set(['text', 'plaintext', 'plain', 'txt'])

export function CodeView({ code, language }: { code: string; language: string }) {
  const { t } = useTranslation()
  // Splitting an empty string would give one line, so empty code is counted as 0. A final line
  // break counts as a further line: "a\n" gives 2.
  const lines = code ? code.split('\n').length : 0
  const { isCopied, copy } = useCopy()
  const copyLabel = t(isCopied ? 'common.copied' : 'common.copy')
  return (
    <div className="code-view">
      <header>
        <span>{languageNames[language] ?? language.toUpperCase()}</span>·
        <span>
          {lines} {lines === 1 ? 'line' : 'lines'}
        </span>
        <button
          type="button"
          title={isCopied ? copyLabel : t('code.copyTitle')}
          aria-label={isCopied ? copyLabel : t('code.copyTitle')}
          onClick={() => void copy(code)}
        >
          {isCopied ? <Check /> : <Copy />}
          {copyLabel}
        </button>
      </header>
      <pre>
        <code className={`language-${language}`}>{useHighlightedCode(code, language)}</code>
      </pre>
    </div>
  )
}

type Tree = ReturnType<CodeHighlighter['highlight']>

/** Returns plain text until the code is highlighted, or permanently for unknown languages. */
function useHighlightedCode(code: string, language: string): ReactNode {
  // The tree is kept with the code it was made from, so that a render can tell whether it still
  // fits.
  const [parsed, setParsed] = useState<{ code: string; tree: Tree } | null>(null)
  useEffect(() => {
    if (plainLanguages.has(language) || code.length > maxHighlightedLength) return
    // The cleanup clears this flag when the code or language changes or the view unmounts, so a
    // late result can't replace a newer one.
    let isCurrent = true
    loadCodeHighlighter().then(
      (highlight) => {
        if (isCurrent && highlight.registered(language)) setParsed({ code, tree: highlight.highlight(language, code) })
      },
      (error) => console.warn('[markdown] code highlighting is not available:', error),
    )
    return () => {
      isCurrent = false
    }
  }, [code, language])

  // After a change from "a" to "b", the stored code is still "a", so "b" is shown plain until its
  // own tree arrives.
  return parsed?.code === code && parsed.tree.children.length > 0 ? parsed.tree.children.map(renderNode) : code
}

type TreeNode = Tree['children'][number]

/**
 * Indexes are sufficient as keys because the nodes hold no state.
 */
function renderNode(node: TreeNode, index: number): ReactNode {
  if (node.type === 'text') return node.value
  if (node.type !== 'element') return null
  const names = node.properties.className
  return (
    <span key={index} className={Array.isArray(names) ? names.join(' ') : undefined}>
      {node.children.map((child, position) => renderNode(child as TreeNode, position))}
    </span>
  )
}
