/** How a language writes comments and brackets: what toggling a comment and closing a bracket need. */
import type { languages } from 'monaco-editor/editor'

const COMMENTS: [ids: string, comments: languages.CommentRule][] = [
  [
    'javascript typescript json scss less go rust java kotlin swift c cpp csharp php scala groovy dart',
    { lineComment: '//', blockComment: ['/*', '*/'] },
  ],
  [
    'yaml ini shell python ruby r graphql dockerfile makefile perl elixir powershell hcl',
    { lineComment: '#' },
  ],
  ['html xml markdown', { blockComment: ['<!--', '-->'] }],
  ['css', { blockComment: ['/*', '*/'] }],
  ['sql lua', { lineComment: '--' }],
  ['clojure', { lineComment: ';;' }],
  ['bat', { lineComment: 'REM' }],
]

const BRACKETS: languages.CharacterPair[] = [
  ['{', '}'],
  ['[', ']'],
  ['(', ')'],
]
const pair = (open: string, close = open) => ({ open, close })

export function languageConfiguration(id: string): languages.LanguageConfiguration {
  const brackets = BRACKETS.map(([open, close]) => pair(open, close))
  return {
    comments: COMMENTS.find(([ids]) => ids.split(' ').includes(id))?.[1],
    brackets: BRACKETS,
    // Not quotes: the last one of `f"{name}"` would be taken for a first one, and doubled.
    autoClosingPairs: brackets,
    // `indentAction` 1 indents the new line.
    onEnterRules: id === 'python' ? [{ beforeText: /:\s*(#.*)?$/, action: { indentAction: 1 } }] : undefined,
    surroundingPairs: [...brackets, pair('"'), pair("'"), pair('`')],
  }
}
