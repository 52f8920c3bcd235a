import { likePlace, type TextChange, typedChanges } from '@/text/differences'
import type { DrawingParagraphFormat, DrawingTextRun, TextAlignment } from './drawing-element'

export interface RunParagraph {
  readonly key: number
  readonly runs: readonly DrawingTextRun[]
  readonly format?: DrawingParagraphFormat
  readonly textAlignment?: TextAlignment
}

/** A paragraph ends at each line break and where the runs' paragraph number changes. */
export function groupRunsIntoParagraphs(runs: readonly DrawingTextRun[]): RunParagraph[] {
  const paragraphs: {
    key: number
    runs: DrawingTextRun[]
    format?: DrawingParagraphFormat
    textAlignment?: TextAlignment
  }[] = []
  for (const run of runs) {
    run.text.split('\n').forEach((text, piece) => {
      // A line break at the start only opens a paragraph.
      if (piece === 0 && text === '' && run.text.startsWith('\n')) return
      let current = paragraphs.at(-1)
      const isAnother = !!current?.runs.length && current.runs[0]!.paragraphIndex !== run.paragraphIndex
      if (!current || piece > 0 || isAnother) {
        const { paragraphFormat: format, textAlignment } = run
        current = { key: paragraphs.length, runs: [], format, textAlignment }
        paragraphs.push(current)
      }
      current.runs.push({ ...run, text })
    })
  }
  return paragraphs
}

/** The runs with every line break written into the run that it opens. */
function writtenOut(runs: readonly DrawingTextRun[]): DrawingTextRun[] {
  return groupRunsIntoParagraphs(runs).flatMap((paragraph, index) =>
    paragraph.runs.map((run, i) => (index > 0 && i === 0 ? { ...run, text: `\n${run.text}` } : run)),
  )
}

export const runsText = (runs: readonly DrawingTextRun[]): string =>
  writtenOut(runs)
    .map(({ text }) => text)
    .join('')

/** Runs that read as the new text; what was not changed keeps its format, what is new takes that of its place. */
export function replaceRunsText(runs: readonly DrawingTextRun[], text: string): DrawingTextRun[] {
  const written = writtenOut(runs)
  const before = written.map((run) => run.text).join('')
  return typedChanges(before, text).reduceRight(withChange, written)
}

function withChange(runs: DrawingTextRun[], change: TextChange): DrawingTextRun[] {
  const { start, end, text } = change
  let inserted: string | undefined = text
  const replaced: DrawingTextRun[] = []
  let offset = 0
  for (const run of runs) {
    const runEnd = offset + run.text.length
    const left = run.text.slice(0, Math.max(0, start - offset))
    const right = run.text.slice(Math.max(0, end - offset))
    const takes = inserted !== undefined && (likePlace(change) < runEnd || run === runs.at(-1))
    const content = left + (takes ? inserted : '') + right
    if (takes) inserted = undefined
    if (content) replaced.push({ ...run, text: content })
    offset = runEnd
  }
  return replaced
}
