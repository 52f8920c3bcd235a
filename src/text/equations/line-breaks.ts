import type { MathAst, MathNode } from './math-ast'

/** Signs before which an equation may go on in the next line, as they are shown. */
export const isBreakingSign = (sign: string): boolean => /^[-−+±∓×·÷∙∗⋅=<>≤≥≪≫≠≈≡∼≅∝→⇒⇔←↔∈⊂⊆]$/u.test(sign)

/**
 * The outermost parts of an equation by lines. Those after the first begin with the breaking signs that `breaks` names: by
 * their places among all such signs of the outermost runs.
 */
export function mathLines({ children }: MathAst, breaks: readonly number[]): readonly (readonly MathNode[])[] {
  const lines: MathNode[][] = [[]]
  let signs = 0
  for (const node of children) {
    const { kind, text = '', props } = node
    let start = 0
    if (kind === 'run' && !props?.normalText) {
      for (const { 0: sign, index } of text.matchAll(/[^]/gu)) {
        if (!isBreakingSign(sign) || !breaks.includes(signs++)) continue
        if (index > start) lines.at(-1)!.push({ ...node, text: text.slice(start, index) })
        lines.push([])
        start = index
      }
    }
    lines.at(-1)!.push(start > 0 ? { ...node, text: text.slice(start) } : node)
  }
  return lines
}
