/*
 * Describes equation trees as schema fields. `mathTree` and `mathNode` are references by name, and
 * `MATH_DEFINITIONS` holds the records under those same names, so the two must stay in step.
 */
import { anyOf, choice, type Field, flag, internal, list, map, number, recordOf, shared, text } from '@/schema'
import type { MathAst, MathNode, MathNodeKind } from './math-ast'

/**
 * Only the keys matter. `satisfies` makes the compiler reject a missing or unknown kind, which a
 * plain list of strings would not.
 */
const KINDS = {
  row: 1,
  run: 1,
  opaque: 1,
  fraction: 1,
  radical: 1,
  superscript: 1,
  subscript: 1,
  subSuperscript: 1,
  preSubSuper: 1,
  limitLower: 1,
  limitUpper: 1,
  nary: 1,
  delimiter: 1,
  matrix: 1,
  matrixRow: 1,
  equationArray: 1,
  accent: 1,
  bar: 1,
  borderBox: 1,
  box: 1,
  phantom: 1,
  groupChar: 1,
  function: 1,
  numerator: 1,
  denominator: 1,
  base: 1,
  degree: 1,
  subArgument: 1,
  superArgument: 1,
  limit: 1,
  functionName: 1,
} satisfies Record<MathNodeKind, 1>

/**
 * A reference by name, made before its record, so that a node's children can be nodes again.
 */
const node = shared<MathNode>('MathNode')
const inside = { id: text(), children: list('', node) }
const facts = {
  text: text(),
  props: map('', anyOf('', text(), number(), flag())),
  style: map('', text()),
  sourceXml: internal(text()),
}

/** An equation's tree. Its schema refers to `MATH_DEFINITIONS`. */
export const mathTree = shared<MathAst>('MathTree')
export const mathNode = node

/** What schemas with equations refer to. */
export const MATH_DEFINITIONS = {
  MathTree: recordOf<MathAst>()('', { ...inside, kind: choice('', ['root']), display: flag() }, facts),
  MathNode: recordOf<MathNode>()(
    '',
    { ...inside, kind: choice('', Object.keys(KINDS) as MathNodeKind[]) },
    facts,
  ) as Field<MathNode>,
}
