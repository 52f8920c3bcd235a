export type { MathAst, MathNode, MathNodeKind, MathSlotKind } from './math-ast'
