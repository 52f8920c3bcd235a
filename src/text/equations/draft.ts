import { mathFormulaKey } from './formula'
import { type MathLinearInput, type MathSyntax, parseMathLinear } from './linear-parser'
import type { MathAst } from './math-ast'
import { renderMathAstMathMl } from './math-ml'

/** What a dialog holds while an equation is typed. */
export interface MathEquationDraft {
  readonly text: string
  readonly syntax?: MathSyntax
  /** On a line of its own. */
  readonly display?: boolean
}

export interface MathDraftOptions {
  readonly mode: 'insert' | 'edit'
  /** The draft that the dialog began with when it changes an equation. */
  readonly initial?: MathEquationDraft
}

export interface MathDraftEvaluation {
  /** With single line feeds, and none at its end. */
  readonly text: string
  readonly syntax: MathSyntax
  readonly display: boolean
  readonly root: MathAst
  /** For the preview. */
  readonly mathMl: string
  /** The first thing that the parser didn't understand. */
  readonly parseError?: string
  /** Whether submitting would change the equation. */
  readonly dirty: boolean
  readonly canSubmit: boolean
}

/** Fails only for characters that no document can hold. */
export function evaluateMathEquationDraft(draft: MathEquationDraft, options: MathDraftOptions): MathDraftEvaluation {
  const { syntax = 'unicodeMath', display = false } = draft
  const { mode, initial } = options
  const text = writtenText(draft)
  const { root, errors } = parseDraft({ text, syntax })
  const isUnchanged =
    mode === 'edit' &&
    initial !== undefined &&
    (initial.display ?? false) === display &&
    !mathLinearDraftChanged(asInput({ ...initial, text: writtenText(initial) }), asInput({ text, syntax }))
  return {
    text,
    syntax,
    display,
    root,
    mathMl: renderMathAstMathMl(root),
    ...(errors[0] && { parseError: errors[0].message }),
    dirty: !isUnchanged,
    canSubmit: isUnchanged || text.trim() !== '',
  }
}

/** Enter at the end of the text begins no line yet. */
const writtenText = ({ text }: MathEquationDraft) => text.replace(/\r\n?/g, '\n').replace(/\n\s*$/, '')

function asInput({ text, syntax = 'unicodeMath' }: MathEquationDraft): MathLinearInput {
  return { text, syntax, multiline: 'equationArray' }
}

function parseDraft(draft: MathEquationDraft) {
  return parseMathLinear(asInput(draft))
}

/** The tree of a draft, as it is displayed. */
export function mathEquationDraftRoot(draft: MathEquationDraft): MathAst {
  return { ...parseDraft(draft).root, display: draft.display ?? false }
}

/** Whether two texts say different equations; blanks between signs make no difference. */
export function mathLinearDraftChanged(before: MathLinearInput, after: MathLinearInput): boolean {
  const isSame = before.text === after.text && before.syntax === after.syntax && before.multiline === after.multiline
  return !isSame && mathFormulaKey(parseMathLinear(before).root) !== mathFormulaKey(parseMathLinear(after).root)
}

export interface MathEquationPreset {
  readonly id: string
  /** English; catalogs may have it under "equation.preset." and the id. */
  readonly label: string
  readonly text: string
  readonly syntax: MathSyntax
  readonly mathMl: string
}

function preset(id: string, label: string, syntax: MathSyntax, text: string): MathEquationPreset {
  return Object.freeze({ id, label, text, syntax, mathMl: renderMathAstMathMl(parseDraft({ text, syntax }).root) })
}

/** The sample equations that dialogs offer. */
export const MATH_EQUATION_PRESETS: readonly MathEquationPreset[] = Object.freeze([
  preset('quadratic', 'Quadratic formula', 'latex', String.raw`x=\frac{-b\pm\sqrt{b^2-4ac}}{2a}`),
  preset('pythagorean', 'Pythagorean theorem', 'unicodeMath', 'a^2+b^2=c^2'),
  preset('euler', "Euler's identity", 'latex', String.raw`e^{i\pi}+1=0`),
  preset('circle-area', 'Circle area', 'latex', String.raw`A=\pi r^2`),
  preset('newton', "Newton's second law", 'unicodeMath', 'F=ma'),
  preset('sum', 'Finite sum', 'latex', String.raw`\sum_{i=1}^{n}i=\frac{n(n+1)}{2}`),
  preset('integral', 'Definite integral', 'latex', String.raw`\int_{a}^{b}f(x)dx`),
  preset('derivative', 'Derivative limit', 'latex', String.raw`f'(x)=\lim_{h\to0}\frac{f(x+h)-f(x)}{h}`),
  preset('product', 'Finite product', 'latex', String.raw`\prod_{k=1}^{n}k=n!`),
  preset('bayes', "Bayes' theorem", 'latex', String.raw`P(A|B)=\frac{P(B|A)P(A)}{P(B)}`),
  preset('matrix', '2 × 2 matrix', 'latex', String.raw`\begin{matrix}a&b\\c&d\end{matrix}`),
  preset('system', 'Equation system', 'unicodeMath', 'x+y=1\nx-y=0'),
])
