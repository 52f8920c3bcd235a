import { isEqual } from '@/schema'
import {
  type EditorAction,
  isInheritedProjection,
  type PptxDocument,
  type PptxElement,
  type PptxSlide,
  type PptxTableElement,
  type PptxTextElement,
} from '../../model'
import type { PptxKernelSession } from '../../session'
import { columnsWithin, columnWidthsForLines, columnWidthsForWords } from './office-table'

const lettersOf = ({ paragraphs }: PptxTextElement): string =>
  JSON.stringify(paragraphs.map(({ runs }) => runs.map(({ fontFamily, fontSize }) => [fontFamily, fontSize])))

const fontsOf = ({ paragraphs }: PptxTextElement): string =>
  JSON.stringify(paragraphs.map(({ runs }) => runs.map(({ fontFamily }) => fontFamily)))

/** Whether a text has the place and the letters that it had: others left it as it is. */
const isAsBefore = (text: PptxTextElement, was: PptxElement | undefined): boolean =>
  was?.type === 'text' &&
  was.width === text.width &&
  was.height === text.height &&
  lettersOf(was) === lettersOf(text) &&
  isEqual(was.autoFit, text.autoFit)

/**
 * What has texts fit the places that they got on these slides, and boxes the letters that their texts got, where the deck
 * wants that. `before` has the elements as they were, by their ids on these slides. Slides that were there keep what has
 * stayed the same on them.
 */
export function fittingPlaces(
  slides: readonly PptxSlide[],
  before: ReadonlyMap<string, PptxElement>,
  areNew = true,
): readonly EditorAction[] {
  return slides.flatMap(({ id: slideId, elements }): EditorAction[] => {
    const texts = elements.filter(
      (element): element is PptxTextElement =>
        element.type === 'text' &&
        !isInheritedProjection(element) &&
        element.paragraphs.some(({ runs }) => runs.length > 0),
    )
    const shrinking = texts.filter(
      (text) =>
        text.placeholder && text.autoFit?.type === 'normal' && (areNew || !isAsBefore(text, before.get(text.id))),
    )
    const growing = texts.filter((text) => {
      const was = before.get(text.id)
      return text.autoFit?.type === 'shape' && was?.type === 'text' && lettersOf(was) !== lettersOf(text)
    })
    const fit = (type: 'autoFitTextToBox' | 'autoFitBoxToText', found: readonly PptxTextElement[]): EditorAction[] =>
      found.length > 0 ? [{ type, slideId, elementIds: found.map(({ id }) => id) }] : []
    return [...fit('autoFitTextToBox', shrinking), ...fit('autoFitBoxToText', growing)]
  })
}

/** Words may be so much narrower than they are estimated. */
const CERTAIN = 0.95

/** How wide columns are drawn, and how wide they have to be for their words and whole lines. */
function columnsOf({ colWidths, width, rows }: PptxTableElement) {
  const total = colWidths.reduce((sum, one) => sum + one, 0) || 1
  const cells = rows.map((row) => row.cells)
  const [words, lines] = [columnWidthsForWords(cells), columnWidthsForLines(cells)]
  return colWidths.map((one, column) => ({
    width: (one * width) / total,
    words: words[column] ?? 0,
    lines: lines[column] ?? 0,
  }))
}

/** The widths with which words stay whole as they were before, if that takes others: columns with spare room give way. */
function columnsForWords(table: PptxTableElement, was: PptxTableElement): readonly number[] | undefined {
  const before = columnsOf(was)
  const columns = columnsOf(table).map((column, at) => {
    const old = before[at] ?? column
    const breaks = column.words > Math.max(column.width, old.words) && old.words * CERTAIN <= old.width
    return { ...column, breaks, wanted: breaks ? column.words : column.width }
  })
  if (!columns.some(({ breaks }) => breaks)) return undefined
  const least = (kept: 'words' | 'lines') =>
    columns.map((column) => (column.breaks ? column.words : Math.min(column.width, column[kept])))
  const forLines = least('lines')
  const hasRoom = forLines.reduce((sum, one) => sum + one, 0) <= table.width
  return columnsWithin(
    columns.map(({ wanted }) => wanted),
    hasRoom ? forLines : least('words'),
    table.width,
  )
}

/**
 * What has texts fit their boxes in a font of another width as they did in theirs: those that overflow now get smaller, and
 * those that were made smaller as large again as they can be.
 */
function fittingFonts(
  before: PptxDocument,
  slides: readonly PptxSlide[],
  after: PptxDocument,
  session: PptxKernelSession,
) {
  const overflows = (deck: PptxDocument, slide: PptxSlide, text: PptxTextElement) =>
    session.measureText(deck, slide, text)?.overflowsY
  return slides.flatMap((slide): EditorAction[] => {
    const old = before.slides.find(({ id }) => id === slide.id)
    const [smaller, full]: [string[], string[]] = [[], []]
    const tables: EditorAction[] = []
    for (const text of slide.elements) {
      const was = old?.elements.find(({ id }) => id === text.id)
      if (text.type === 'table' && was?.type === 'table') {
        const colWidths = columnsForWords(text, was)
        if (colWidths) tables.push({ type: 'updateTableLayout', slideId: slide.id, elementId: text.id, colWidths })
      }
      if (text.type !== 'text' || was?.type !== 'text' || isInheritedProjection(text)) continue
      if (text.autoFit?.type === 'shape' || fontsOf(was) === fontsOf(text)) continue
      if ((text.autoFit?.fontScale ?? 100) < 100) smaller.push(text.id)
      else if (overflows(after, slide, text) && !overflows(before, old!, was)) full.push(text.id)
    }
    const [slideId, elementIds] = [slide.id, [...smaller, ...full]]
    return [
      ...tables,
      ...(smaller.length > 0
        ? [{ type: 'updateTextBoxFormat', slideId, elementIds: smaller, autoFit: { type: 'normal' } } as const]
        : []),
      ...(elementIds.length > 0 ? [{ type: 'autoFitTextToBox', slideId, elementIds } as const] : []),
    ]
  })
}

/** The actions that give these slides other places or letters, with what has their texts fit those. */
export function withFittedPlaces(
  actions: readonly EditorAction[],
  slideIds: ReadonlySet<string>,
  session: PptxKernelSession,
): readonly EditorAction[] {
  const before = session.peekDocument()
  const { document: after } = session.planActionsOnDocument(before, actions)
  const slides = after.slides.filter(({ id }) => slideIds.has(id))
  const elements = before.slides.flatMap((slide) => slide.elements.map((element) => [element.id, element] as const))
  return [
    ...actions,
    ...fittingPlaces(slides, new Map(elements), false),
    ...fittingFonts(before, slides, after, session),
  ]
}
