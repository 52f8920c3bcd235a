import { computed, type ComputedRef, ref, type Ref } from 'vue'
import {
  evaluateMathEquationDraft,
  type MathAst,
  type MathDraftEvaluation,
  mathEquationDraftRoot,
  mathFormulaKey,
  type MathSyntax,
  serializeMathLinear,
} from '@/text/equations'

/** An equation that somebody types as a line of text. */
export interface EquationDraft {
  readonly text: Ref<string>
  readonly syntax: Ref<MathSyntax>
  /** On a line of its own, in full height. */
  readonly display: Ref<boolean>
  /** The equation that is changed says more than a line of text can; what is typed takes its place. */
  readonly isOpaque: boolean
  readonly result: ComputedRef<MathDraftEvaluation>
}

/** Begins empty, or with an equation that is changed. */
export function useEquationDraft(equation?: MathAst, isDisplayed = false): EquationDraft {
  const initial = equation && {
    text: serializeMathLinear(equation, 'unicodeMath'),
    syntax: 'unicodeMath' as const,
    display: isDisplayed,
  }
  const text = ref(initial?.text ?? '')
  const syntax = ref<MathSyntax>('unicodeMath')
  const display = ref(isDisplayed)
  const isOpaque =
    initial !== undefined &&
    mathFormulaKey(equation!) !==
      mathFormulaKey(mathEquationDraftRoot({ text: initial.text, syntax: initial.syntax, display: isDisplayed }))
  const result = computed(() =>
    evaluateMathEquationDraft(
      { text: text.value, syntax: syntax.value, display: display.value },
      { mode: initial ? 'edit' : 'insert', ...(initial && { initial }) },
    ),
  )
  return { text, syntax, display, isOpaque, result }
}
