import { escapeHtml } from '@/ooxml'
import { serializeMathLinear } from './linear-writer'
import type { MathAst } from './math-ast'
import { mathWrittenLine } from './written-line'

/** Holds the formula, as LaTeX, on an element whose text is what other programs show. */
export const EQUATION_ATTRIBUTE = 'data-vornhall-equation'

export const equationHtml = (root: MathAst): string =>
  `<span ${EQUATION_ATTRIBUTE}="${escapeHtml(serializeMathLinear(root, 'latex'))}">${escapeHtml(mathWrittenLine(root))}</span>`
