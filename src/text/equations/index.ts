export {
  evaluateMathEquationDraft,
  MATH_EQUATION_PRESETS,
  type MathDraftEvaluation,
  type MathDraftOptions,
  type MathEquationDraft,
  mathEquationDraftRoot,
  type MathEquationPreset,
  mathLinearDraftChanged,
} from './draft'
export {
  applyMathOperatorKey,
  finishTypedMath,
  deleteMathBackward,
  deleteMathForward,
  type EquationTemplate,
  equationTemplates,
  hasMathPlaceholder,
  insertEquationTemplate,
  insertMathText,
  isMathOperatorKey,
  keptMathCaret,
  lastMathCaret,
  leaveTypedMath,
  type MathCaret,
  type MathEdit,
  mathSlotContent,
  moveMathCaret,
  moveMathCaretByLine,
  nextMathPlaceholder,
  wrapInEquationTemplate,
} from './editing'
export {
  mathAstText,
  mathAstTextFallback,
  type MathCompatibility,
  mathCompatibility,
  mathFormulaKey,
  normalizeMathAst,
} from './formula'
export { EQUATION_ATTRIBUTE, equationHtml } from './html'
export { isBreakingSign } from './line-breaks'
export {
  type MathLinearInput,
  type MathParseError,
  type MathParseResult,
  type MathSyntax,
  parseMathLinear,
} from './linear-parser'
export { serializeMathLinear } from './linear-writer'
export { plainLatex } from './plain-latex'
export { mathWrittenLine, writtenScript } from './written-line'
export {
  cloneMathAst,
  createMathId,
  createMathNode,
  createMathPlaceholder,
  createMathRoot,
  isSafeAuthoredMathAst,
  withoutMathMarkup,
  type MathAst,
  type MathNode,
  type MathNodeKind,
  type MathProps,
  mathSlot,
  type MathSlotKind,
  walkMathAst,
} from './math-ast'
export { MATH_DEFINITIONS, mathNode, mathTree } from './tree-fields'
export {
  BROKEN_LINE_INDENT,
  escapeMathXml,
  MATHML_NAMESPACE,
  type MathMlOptions,
  mathMlTag,
  renderMathAstMathMl,
  renderMathNodeMathMl,
} from './math-ml'
export { OFFICE_MATH_NS } from './omml'
export { exportMathAstOmml } from './omml-export'
export { type ImportedMath, importOmmlMathAst } from './omml-import'
