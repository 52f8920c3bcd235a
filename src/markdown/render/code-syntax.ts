import highlighter from 'highlight.js/lib/common'

export type SyntaxKind = 'comment' | 'string' | 'number' | 'literal' | 'attr' | 'keyword' | 'title'

/** Offsets in the code text, in UTF-16 units. */
export interface SyntaxToken {
  readonly start: number
  readonly end: number
  readonly kind: SyntaxKind
}

/** What a block without a language may be. */
const guessedLanguages = ['javascript', 'typescript', 'json', 'markdown', 'xml']
/** A block beyond this stays plain: nobody reads it for its colours, and they would hold up the page. */
const maxHighlightedLength = 100_000

const scopesByKind: Readonly<Record<SyntaxKind, string>> = {
  comment: 'comment doctag code formula',
  string: 'string regexp',
  number: 'number',
  literal: 'literal',
  attr: 'attr attribute selector-attr selector-class selector-id',
  keyword: 'keyword meta type variable',
  title: 'title name built_in symbol section selector-tag selector-pseudo',
}

const kinds = new Map(
  Object.entries(scopesByKind).flatMap(([kind, scopes]) =>
    scopes.split(' ').map((scope) => [scope, kind as SyntaxKind] as const),
  ),
)

/** A part of the highlighter's answer: text, or parts that a scope encloses. */
type SyntaxNode = string | { readonly scope?: string; readonly children: readonly SyntaxNode[] }

/** What stands out in a piece of code; nothing for a language that isn't known. */
export function codeSyntaxTokens(code: string, language: string): SyntaxToken[] {
  const name = language.trim().toLowerCase()
  if (code.length > maxHighlightedLength || (name && !highlighter.getLanguage(name))) return []
  let root: SyntaxNode
  try {
    const result = name
      ? highlighter.highlight(code, { language: name, ignoreIllegals: true })
      : highlighter.highlightAuto(code, guessedLanguages)
    root = (result as unknown as { readonly _emitter: { readonly rootNode: SyntaxNode } })._emitter.rootNode
  } catch {
    // Colours are a help; code without them is still readable.
    return []
  }
  const tokens: SyntaxToken[] = []
  let offset = 0
  const visit = (node: SyntaxNode, kind: SyntaxKind | undefined) => {
    if (typeof node === 'string') {
      if (node && kind) tokens.push({ start: offset, end: offset + node.length, kind })
      offset += node.length
      return
    }
    const scope = node.scope?.split('.', 1)[0] ?? ''
    // What looks like Markdown may be any code, of which the indented lines are no comments.
    const own = name || scope !== 'code' ? kinds.get(scope) : undefined
    for (const child of node.children) visit(child, own ?? kind)
  }
  visit(root, undefined)
  return tokens
}
