import { computed, type ComputedRef } from 'vue'
import {
  type EditorAction,
  type EditorActions,
  fittingActions,
  isElementHidden,
  isTitle,
  type PptxElement,
  type PptxParagraph,
  type PptxParagraphStyle,
  type PptxRunStyle,
  type PptxTextElement,
} from '../../model'
import type { DeckBinding } from '../deck-binding'
import { type DeckSelection, isLocked } from '../deck-selection'
import { isCollapsed, rangesByParagraph } from './text-dom'
import { type Stretch, styleAction, type TextEditing } from './text-editing'
import { paragraphsAt, type TextPlace } from './typed-texts'

type Fields = Readonly<Record<string, unknown>>

export const FONT_SIZES = [
  8, 9, 10, 10.5, 11, 12, 14, 16, 18, 20, 24, 28, 32, 36, 40, 44, 48, 54, 60, 66, 72, 80, 88, 96,
]

/** How the selected text looks, and how it is made to look otherwise. */
export interface TextFormats {
  /** Something with text is selected. */
  readonly isPossible: ComputedRef<boolean>
  /** Of the first selected letter. */
  readonly run: ComputedRef<PptxRunStyle>
  /** The first selected one. */
  readonly paragraph: ComputedRef<PptxParagraph | undefined>
  /** The first selected text box or shape. */
  readonly box: ComputedRef<PptxTextElement | undefined>
  /** Run fields of the records; `null` goes back to what is inherited. */
  style(fields: Fields): void
  toggle(name: 'bold' | 'italic' | 'underline' | 'strike'): void
  /** One step along the usual sizes, for each letter from its own. */
  stepSize(step: 1 | -1): void
  styleParagraphs(fields: Fields): void
  /** Whether the first selected paragraph runs from the right, or a whole table begins there. */
  readonly isTurned: ComputedRef<boolean>
  turn(rtl: boolean): void
  /** Titles have a single level: further ones would look like nothing else on the slide. */
  readonly hasLevels: ComputedRef<boolean>
  stepLevel(step: number): void
  /** Fields of the text's frame, such as `verticalAlign` and `columns`. */
  styleBox(fields: Fields): void
  /** Where texts stand between the upper and lower edge of their frames and cells. */
  alignVertically(to: 't' | 'ctr' | 'b'): void
}

const SWITCHED = ['bold', 'italic', 'underline', 'strike'] as const
const PAINTED = [
  ...(['fontFamily', 'eastAsianFontFamily', 'fontSize', 'color', 'fillGradient', 'highlight'] as const),
  ...(['underlineStyle', 'underlineColor', 'capitalization', 'characterSpacing', 'baseline', 'outline'] as const),
] satisfies readonly (keyof EditorActions['updateTextRangeStyle'])[]

/** All that makes letters look as they do, as fields that give the same look to others. */
export const letterFormat = (run: PptxRunStyle): Fields => ({
  ...Object.fromEntries(PAINTED.map((name) => [name, run.themeRefs?.[name] ?? run[name] ?? null])),
  ...Object.fromEntries(SWITCHED.map((name) => [name, run[name] === true])),
})

const steppedSize = (size: number, step: 1 | -1) =>
  (step > 0 ? FONT_SIZES.find((one) => one > size) : FONT_SIZES.findLast((one) => one < size)) ??
  Math.max(1, size + step * (size >= 96 ? 12 : 1))

/** The letters of a text by their size; all of it unless stretches are given. */
function lettersBySize(paragraphs: readonly PptxParagraph[], within?: readonly Stretch[]): Map<number, Stretch[]> {
  const bySize = new Map<number, Stretch[]>()
  for (const [paragraphIndex, { runs }] of paragraphs.entries()) {
    const stretches = within
      ? within.filter((one) => one.paragraphIndex === paragraphIndex)
      : [{ startOffset: 0, endOffset: Infinity }]
    let at = 0
    for (const { text, fontSize = 18 } of runs) {
      const end = at + text.length
      for (const stretch of stretches) {
        const startOffset = Math.max(at, stretch.startOffset)
        const endOffset = Math.min(end, stretch.endOffset)
        if (startOffset >= endOffset) continue
        const same = bySize.get(fontSize)
        const letters = { paragraphIndex, startOffset, endOffset }
        if (same) same.push(letters)
        else bySize.set(fontSize, [letters])
      }
      at = end
    }
  }
  return bySize
}

/** How a line looks a level lower or higher in its list; nothing where it stays. `others` are those that don't go with it. */
function steppedLine(
  { level: old = 0, bullet, autoNumber }: PptxParagraph,
  step: number,
  others: readonly PptxParagraph[],
): Partial<PptxParagraphStyle> | undefined {
  const level = Math.min(8, Math.max(0, old + step))
  // What goes below something else is a point of a list.
  const isPoint = Boolean(bullet ?? autoNumber)
  const isNew = step > 0 && !isPoint
  if (level === old && !isNew) return undefined
  // What goes back among plain lines is one of them.
  const beside = others.filter((one) => (one.level ?? 0) === level)
  const isPlain = step < 0 && isPoint && beside.length > 0 && beside.every((one) => !one.bullet && !one.autoNumber)
  return { level, ...(isNew && { bullet: true }), ...(isPlain && { bullet: false }) }
}

const textsOf = (element: PptxElement): readonly PptxParagraph[] => {
  if (element.type === 'text') return element.paragraphs
  return element.type === 'table' ? element.rows.flatMap(({ cells }) => cells.flatMap(({ text }) => text)) : []
}

export function useTextFormats(deck: DeckBinding, selection: DeckSelection, editing: TextEditing): TextFormats {
  const targets = computed(() =>
    selection.elements.value.filter((one) => {
      const isFree = !isLocked(one) || one.id === editing.place.value?.elementId
      return (one.type === 'text' || one.type === 'table') && isFree && !isElementHidden(one)
    }),
  )
  const box = computed(() => targets.value.find((one) => one.type === 'text'))
  const paragraphs = computed(() => {
    const { value: place } = editing.place
    if (place)
      return (
        paragraphsAt(
          targets.value.find(({ id }) => id === place.elementId),
          place.cell,
        ) ?? []
      )
    const { value: cells } = selection.cells
    const { value: table } = selection.table
    if (cells && table) return table.rows[cells.startRow]?.cells[cells.startColumn]?.text ?? []
    return targets.value.flatMap(textsOf)
  })
  const paragraph = computed(() => paragraphs.value[editing.range.value?.from.paragraph ?? 0])

  const run = computed((): PptxRunStyle => {
    const { value: first } = paragraph
    const fallback = first?.endRunStyle ?? box.value?.defaultRunStyle ?? {}
    const { value: range } = editing.range
    if (!first) return fallback
    if (!range) return first.runs.find(({ text }) => text.trim() !== '') ?? first.runs[0] ?? fallback
    // A caret has the style of the letter before it, a selection that of its first letter.
    const at = isCollapsed(range) ? range.from.offset : range.from.offset + 1
    let end = 0
    let found: PptxRunStyle | undefined
    for (const one of first.runs) {
      found ??= one
      if (end >= at) break
      found = one
      end += one.text.length
    }
    return { ...(found ?? fallback), ...editing.nextStyle.value }
  })

  const texts = () => paragraphs.value.map(({ runs }) => runs.map(({ text }) => text).join(''))
  const target = () => ({ slideId: selection.slide.value!.id, elementIds: targets.value.map(({ id }) => id) })
  const fitting = () =>
    targets.value.flatMap((one) => (one.type === 'text' ? fittingActions(selection.slide.value!.id, one) : []))

  /** The cell that is typed into, else those that are selected. */
  function chosenCells() {
    const { cell } = editing.place.value ?? {}
    if (!cell) return selection.cells.value
    return { startRow: cell.row, endRow: cell.row, startColumn: cell.column, endColumn: cell.column }
  }

  /** In cells: of what is selected in the text, else of whole cells. */
  function cellAction(fields: {
    readonly textStyle?: Fields
    readonly paragraphStyle?: Fields
  }): EditorAction | undefined {
    const { value: table } = selection.table
    if (!table) return undefined
    const chosen = chosenCells()
    const { slideId } = target()
    const { value: letters } = editing.range
    const ranges = editing.place.value?.cell && letters && rangesByParagraph(texts(), letters)
    return {
      type: 'updateTableCellStyle',
      slideId,
      elementId: table.id,
      ...(chosen && { range: chosen }),
      ...(ranges && { ranges }),
      ...fields,
    } as EditorAction
  }

  /** The text that is typed into, else those of the selected cells, else of all selected elements. */
  function selectedTexts(): readonly (readonly [TextPlace, readonly PptxParagraph[]])[] {
    if (editing.place.value) return [[editing.place.value, paragraphs.value]]
    const { slideId } = target()
    const { value: chosen } = selection.cells
    return targets.value.flatMap((one) => {
      const place = { slideId, elementId: one.id }
      if (one.type === 'text') return [[place, one.paragraphs] as const]
      if (one.type !== 'table') return []
      return one.rows.flatMap(({ cells }, row) =>
        cells.flatMap(({ text }, column) => {
          const isChosen =
            !chosen ||
            (row >= chosen.startRow &&
              row <= chosen.endRow &&
              column >= chosen.startColumn &&
              column <= chosen.endColumn)
          return isChosen ? [[{ ...place, cell: { row, column } }, text] as const] : []
        }),
      )
    })
  }

  /** A table that is selected with all its cells. */
  const wholeTable = computed(() => {
    const { value: table } = selection.table
    const { value: chosen } = selection.cells
    if (!table || editing.place.value) return undefined
    const { startRow = 0, startColumn = 0, endRow = Infinity, endColumn = Infinity } = chosen ?? {}
    const isWhole =
      startRow === 0 && startColumn === 0 && endRow >= table.rows.length - 1 && endColumn >= table.colWidths.length - 1
    return isWhole ? table : undefined
  })

  function paragraphActions(fields: Fields): readonly EditorAction[] {
    const inCells = cellAction({ paragraphStyle: fields })
    if (inCells) return [inCells]
    const { value: chosen } = editing.range
    const ranges =
      chosen &&
      rangesByParagraph(
        paragraphs.value.map(() => ''),
        chosen,
      )
    return [
      {
        type: 'updateParagraphStyle',
        ...target(),
        ...(ranges && { ranges: ranges.map(({ paragraphIndex }) => ({ paragraphIndex })) }),
        ...fields,
      } as EditorAction,
      ...fitting(),
    ]
  }

  /** Commands give the keyboard back to the text. */
  function runAndReturn(actions: readonly EditorAction[]) {
    deck.run(actions)
    editing.focus()
  }

  const formats: TextFormats = {
    isPossible: computed(() => deck.isEditable.value && targets.value.length > 0),
    run,
    paragraph,
    box,
    hasLevels: computed(() => !targets.value.some(isTitle)),
    style(fields) {
      if (!formats.isPossible.value) return
      editing.flush()
      const { value: place } = editing.place
      const { value: chosen } = editing.range
      if (place && chosen && isCollapsed(chosen) && texts()[chosen.from.paragraph] !== '') {
        editing.styleNext(fields)
        editing.focus()
        return
      }
      const inCells = cellAction({ textStyle: fields })
      if (inCells) return runAndReturn([inCells])
      if (place && chosen) {
        const { slideId, elementId } = place
        const ranges = rangesByParagraph(texts(), chosen)
        return runAndReturn([
          { type: 'updateTextRangeStyle', slideId, elementId, ranges, ...fields } as EditorAction,
          ...fitting(),
        ])
      }
      runAndReturn([{ type: 'updateTextStyle', ...target(), ...fields } as EditorAction, ...fitting()])
    },
    toggle(name) {
      // The letters before the caret may still wait to be written.
      editing.flush()
      formats.style({ [name]: !run.value[name] })
    },
    stepSize(step) {
      if (!formats.isPossible.value) return
      editing.flush()
      const { value: letters } = editing.range
      const sized = selectedTexts().map(([place, text]) => {
        const within = letters && rangesByParagraph(texts(), letters)
        return [place, lettersBySize(text, within)] as const
      })
      const sizes = new Set(sized.flatMap(([, bySize]) => [...bySize.keys()]))
      if (sizes.size < 2) return formats.style({ fontSize: steppedSize(run.value.fontSize ?? 18, step) })
      const actions = sized.flatMap(([place, bySize]) =>
        Array.from(bySize, ([size, ranges]) => styleAction(place, ranges, { fontSize: steppedSize(size, step) })),
      )
      runAndReturn([...actions, ...fitting()])
    },
    styleParagraphs(fields) {
      if (!formats.isPossible.value) return
      editing.flush()
      runAndReturn(paragraphActions(fields))
    },
    isTurned: computed(() => {
      const { value: table } = wholeTable
      return (table ? table.rightToLeft : paragraph.value?.rtl) === true
    }),
    turn(rtl) {
      if (!formats.isPossible.value) return
      editing.flush()
      const { id: elementId } = wholeTable.value ?? {}
      const { slideId } = target()
      runAndReturn([
        ...paragraphActions({ rtl }),
        ...(elementId ? [{ type: 'updateTableStyle', slideId, elementId, rightToLeft: rtl } as const] : []),
      ])
    },
    stepLevel(step) {
      if (!formats.isPossible.value || (step > 0 && !formats.hasLevels.value)) return
      editing.flush()
      if (selection.table.value) {
        const { value: first } = paragraph
        const others = paragraphs.value.filter((one) => one !== first)
        const fields = steppedLine(first ?? { runs: [] }, step, others)
        return fields && formats.styleParagraphs(fields)
      }
      const { value: letters } = editing.range
      const actions = selectedTexts().flatMap(([{ slideId, elementId }, lines]) => {
        const every = lines.map(() => '')
        const chosen = letters
          ? rangesByParagraph(every, letters).map(({ paragraphIndex }) => paragraphIndex)
          : [...every.keys()]
        const others = lines.filter((_, index) => !chosen.includes(index))
        return chosen.flatMap((paragraphIndex) => {
          const fields = steppedLine(lines[paragraphIndex]!, step, others)
          const ranges = [{ paragraphIndex }]
          return fields
            ? [{ type: 'updateParagraphStyle', slideId, elementIds: [elementId], ranges, ...fields } as EditorAction]
            : []
        })
      })
      if (actions.length > 0) runAndReturn([...actions, ...fitting()])
    },
    styleBox(fields) {
      const { value: first } = box
      if (!deck.isEditable.value || !first) return
      // Texts fit at once in their new way, or in the room that is left to them.
      const isOtherRoom = ['autoFit', 'padding', 'columns'].some((name) => name in fields)
      const { slideId } = target()
      const fits = targets.value.flatMap((one) =>
        isOtherRoom && one.type === 'text' ? fittingActions(slideId, { ...one, ...fields }) : [],
      )
      runAndReturn([{ type: 'updateTextBoxFormat', ...target(), ...fields } as EditorAction, ...fits])
    },
    alignVertically(verticalAlign) {
      if (!formats.isPossible.value) return
      const { slideId } = target()
      const range = chosenCells()
      const elementIds = targets.value.filter(({ type }) => type === 'text').map(({ id }) => id)
      const inTables = targets.value
        .filter(({ type }) => type === 'table')
        .map(({ id: elementId }): EditorAction => ({
          type: 'updateTableCellStyle',
          slideId,
          elementId,
          verticalAlign,
          ...(range && { range }),
        }))
      const inFrames: EditorAction = { type: 'updateTextBoxFormat', slideId, elementIds, verticalAlign }
      runAndReturn(elementIds.length > 0 ? [inFrames, ...inTables] : inTables)
    },
  }
  return formats
}
