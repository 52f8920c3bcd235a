import { escapeHtml } from '@/ooxml'
import { serializeMathLinear } from './linear-writer'
import type { MathAst } from './math-ast'
import { mathWrittenLine } from './written-line'

/** Holds the formula, as LaTeX, on an element whose text is what other programs show. */
export const EQUATION_ATTRIBUTE = 'data-vornhall-equation'

/** `isDisplay` is for one that stands on a line of its own. */
export const equationHtml = (root: MathAst, isDisplay = false): string =>
  `<span ${EQUATION_ATTRIBUTE}="${escapeHtml(serializeMathLinear(root, 'latex'))}"${isDisplay ? ' style="display:block"' : ''}>${escapeHtml(mathWrittenLine(root))}</span>`
