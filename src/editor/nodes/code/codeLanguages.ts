/**
 * Supplies the language choices for code blocks by joining a fixed list with the registered
 * languages.
 */
const offeredLanguages = [
  'auto',
  'plaintext',
  'javascript',
  'typescript',
  'tsx',
  'jsx',
  'html',
  'css',
  'scss',
  'json',
  'xml',
  'python',
  'java',
  'c',
  'cpp',
  'csharp',
  'go',
  'rust',
  'php',
  'ruby',
  'kotlin',
  'swift',
  'bash',
  'shell',
  'powershell',
  'sql',
  'yaml',
  'markdown',
  'diff',
  'dockerfile',
  'maxscript',
  'mermaid',
] as const

/**
 * The set removes duplicates. 'auto' and 'plaintext' are taken out before sorting and put in
 * front, so they appear once even if registered.
 */
export function listCodeLanguages(registered: readonly string[]): string[] {
  const others = new Set<string>([...registered, ...offeredLanguages])
  others.delete('auto')
  others.delete('plaintext')
  return ['auto', 'plaintext', ...[...others].sort((a, b) => a.localeCompare(b))]
}
