import { mathAstTextFallback, type MathAst, mathWrittenLine, normalizeMathAst, writtenScript } from '@/text/equations'
import type { PptxParagraph, PptxRun, PptxRunStyle, PptxTextElement } from '../../model'
import { withWrittenSymbols } from '../../render'
import type { TextPoint, TextRange } from './text-dom'

export const equationRun = (typed: MathAst, display: boolean): PptxRun => {
  const tree = { ...normalizeMathAst(typed), display }
  const plainText = mathAstTextFallback(tree)
  return { text: plainText, math: { plainText, tree, display } }
}

/** The text of runs for places that hold no equations, raised letters and symbol fonts. */
export const writtenText = (runs: readonly PptxRun[]): string =>
  runs
    .map((run) => {
      const { text, math, baseline = 0 } = withWrittenSymbols(run)
      if (math?.tree) return mathWrittenLine(math.tree)
      return baseline ? writtenScript(text, baseline > 0 ? 'superscript' : 'subscript') : text
    })
    .join('')

/** The equation that the caret touches; without a caret, the first of the text. */
export function equationAt(
  element: PptxTextElement,
  range?: TextRange,
): { run: PptxRun; place: TextRange } | undefined {
  for (const [paragraph, { runs }] of element.paragraphs.entries()) {
    let end = 0
    for (const run of runs) {
      const start = end
      end += run.text.length
      if (!run.math) continue
      const touches = (point: TextPoint) =>
        point.paragraph === paragraph && point.offset >= start && point.offset <= end
      if (!range || (touches(range.from) && touches(range.to)))
        return { run, place: { from: { paragraph, offset: start }, to: { paragraph, offset: end } } }
    }
  }
  return undefined
}

/** The text with an equation in place of a stretch of one paragraph. It is as large as the words beside it; links hold none. */
export function withEquation(
  { paragraphs, defaultRunStyle }: Pick<PptxTextElement, 'paragraphs' | 'defaultRunStyle'>,
  { from, to }: TextRange,
  equation: PptxRun,
): PptxParagraph[] {
  return paragraphs.map((paragraph, index) => {
    if (index !== from.paragraph) return paragraph
    const last = to.paragraph === index ? to.offset : Infinity
    const before: PptxRun[] = []
    const after: PptxRun[] = []
    let around: PptxRunStyle = paragraph.endRunStyle ?? defaultRunStyle ?? {}
    let end = 0
    for (const run of paragraph.runs) {
      const start = end
      end += run.text.length
      if (start <= from.offset) around = run
      if (start < from.offset) before.push({ ...run, text: run.text.slice(0, from.offset - start) })
      if (end > last) after.push({ ...run, text: run.text.slice(Math.max(0, last - start)) })
    }
    const { math: _, fieldType: __, fieldId: ___, ...look }: Partial<PptxRun> = around
    const { hyperlink: ____, hyperlinkAction: _____, hyperlinkTooltip: ______, ...letters } = look
    return { ...paragraph, runs: [...before, { ...letters, ...equation }, ...after] }
  })
}
