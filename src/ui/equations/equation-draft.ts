import { computed, type ComputedRef, ref, type Ref } from 'vue'
import {
  evaluateMathEquationDraft,
  type MathAst,
  type MathDraftEvaluation,
  type MathSyntax,
  serializeMathLinear,
} from '@/text/equations'

/** An equation that somebody types as a line of text. */
export interface EquationDraft {
  readonly text: Ref<string>
  readonly syntax: Ref<MathSyntax>
  readonly result: ComputedRef<MathDraftEvaluation>
}

/** Begins empty, or with an equation that is changed. */
export function useEquationDraft(equation?: MathAst): EquationDraft {
  const initial = equation && {
    text: serializeMathLinear(equation, 'unicodeMath'),
    syntax: 'unicodeMath' as const,
  }
  const text = ref(initial?.text ?? '')
  const syntax = ref<MathSyntax>('unicodeMath')
  const result = computed(() =>
    evaluateMathEquationDraft(
      { text: text.value, syntax: syntax.value },
      { mode: initial ? 'edit' : 'insert', ...(initial && { initial }) },
    ),
  )
  return { text, syntax, result }
}
