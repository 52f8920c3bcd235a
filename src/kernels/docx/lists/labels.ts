import {
  type DrawingNode,
  formatListNumber,
  type InlineNode,
  isEmptyInlines,
  mergeFormats,
  type NumberingDefinition,
  type NumberingLevel,
  type ParagraphBlock,
  type ParagraphNumbering,
  resolveStyle,
  stableStringify,
  type TableBlock,
  type TextFormat,
  type WordBlock,
  withPreviousProperties,
  type WordStyle,
} from '@/word/model'

/** A definition with what only the package says: levels that begin anew with this list, and levels in plain digits. */
export type ListDefinition = NumberingDefinition & {
  readonly __startOverrides?: Readonly<Record<number, number>>
  readonly __legalLevels?: readonly number[]
  /** Formats of the markers, by level. */
  readonly __markerFormats?: Readonly<Record<number, TextFormat>>
}

/** How the number or sign of a level looks: as its package says, with what was changed since. */
export function markerFormat(definition: ListDefinition, level: NumberingLevel): TextFormat {
  const known = definition.__markerFormats?.[level.level] ?? {}
  return {
    ...known,
    ...(level.markerFontFamily !== undefined &&
      known.fontFamily !== level.markerFontFamily && { fontFamily: level.markerFontFamily }),
    ...(level.markerFontSizePt !== undefined && { fontSizePt: level.markerFontSizePt }),
    ...(level.markerColor !== undefined && { color: level.markerColor }),
  }
}

/** The list and level that a paragraph counts in: its own, or those of its style. */
export interface ListBinding {
  readonly definition: ListDefinition
  readonly level: NumberingLevel
}

/** Finds lists quickly while many paragraphs are asked for. */
export class ListSheet {
  private readonly byId = new Map<string, ListDefinition>()
  private readonly styleBindings = new Map<string, { listId?: string; listLevel?: number }>()

  constructor(
    definitions: readonly NumberingDefinition[],
    private readonly styles: readonly WordStyle[],
  ) {
    for (const definition of definitions) this.byId.set(definition.id, definition)
  }

  definition(id: string): ListDefinition | undefined {
    return this.byId.get(id)
  }

  binding({ listId, listLevel, styleId, format }: ParagraphBlock): ListBinding | undefined {
    if (listId !== undefined) return this.at(listId, listLevel ?? 0)
    if (format.listLevel !== undefined && format.listType === undefined) return undefined
    const style = this.styleBinding(styleId ?? 'Normal')
    return style.listId === undefined ? undefined : this.at(style.listId, listLevel ?? style.listLevel ?? 0)
  }

  private at(id: string, level: number): ListBinding | undefined {
    const definition = this.byId.get(id)
    const found = definition?.levels.find((one) => one.level === level)
    return definition && found ? { definition, level: found } : undefined
  }

  private styleBinding(id: string): { listId?: string; listLevel?: number } {
    let binding = this.styleBindings.get(id)
    if (!binding) {
      const visited = new Set<string>()
      let style = this.styles.find((one) => one.id === id)
      while (style && style.listId === undefined && style.basedOn !== undefined && !visited.has(style.id)) {
        visited.add(style.id)
        const { basedOn } = style
        style = this.styles.find((one) => one.id === basedOn)
      }
      this.styleBindings.set(id, (binding = { listId: style?.listId, listLevel: style?.listLevel }))
    }
    return binding
  }
}

interface Count {
  /** By level: the number last given; none where the level hasn't begun. */
  readonly values: (number | undefined)[]
  readonly lists: Set<string>
}

/** Counts the paragraphs of all lists in reading order. */
export class ListCounter {
  private readonly counts = new Map<string, Count>()
  private inBoxes: ListCounter | undefined

  constructor(private readonly sheet: ListSheet) {}

  /** Text boxes count their lists apart from the text round them. */
  get boxes(): ListCounter {
    return (this.inBoxes ??= new ListCounter(this.sheet))
  }

  /** One that has counted nothing yet. */
  get anew(): ListCounter {
    return new ListCounter(this.sheet)
  }

  next({ definition, level: { level } }: ListBinding): readonly (number | undefined)[] {
    const key = definition.abstractId ?? definition.id
    let count = this.counts.get(key)
    if (!count) this.counts.set(key, (count = { values: [], lists: new Set() }))
    const { values } = count
    const overrides = definition.__startOverrides
    if (!count.lists.has(definition.id)) {
      count.lists.add(definition.id)
      for (const one of Object.keys(overrides ?? {})) values[Number(one)] = undefined
    }
    const startOf = (at: number) => overrides?.[at] ?? definition.levels.find((one) => one.level === at)?.start ?? 1
    const before = values[level]
    values[level] = before === undefined ? startOf(level) : before + 1
    for (let above = 0; above < level; above++) values[above] ??= startOf(above)
    for (let below = level + 1; below < 9; below++) {
      const restart = definition.levels.find((one) => one.level === below)?.restartAfter
      // Zero never begins anew; otherwise the level that counts is named from one.
      if (restart === undefined ? true : restart > 0 && level < restart) values[below] = undefined
    }
    return values
  }

  marker(binding: ListBinding, values: readonly (number | undefined)[]): string {
    const { definition, level } = binding
    if (level.format === 'bullet') return level.levelText
    const isLegal = definition.__legalLevels?.includes(level.level)
    return level.levelText.replace(/%([1-9])/g, (_, digit: string) => {
      const at = Number(digit) - 1
      const format = definition.levels.find((one) => one.level === at)?.format ?? 'decimal'
      return formatListNumber(values[at] ?? 1, isLegal && format !== 'none' ? 'decimal' : format)
    })
  }

  label(paragraph: ParagraphBlock): ParagraphNumbering | undefined {
    const binding = this.sheet.binding(paragraph)
    if (!binding) return undefined
    const { definition, level } = binding
    const isCarrier = paragraph.sectionBreakCarrier && isEmptyInlines(paragraph.children)
    if (isCarrier) return undefined
    const marker = this.marker(binding, this.next(binding))
    if (marker === '') return undefined
    const own = markerFormat(definition, level)
    const format = paragraph.__paragraphMarkFormat
    const textFormat = mergeFormats<TextFormat>(withoutUnderline(format), own)
    return {
      id: definition.id,
      level: level.level,
      marker,
      format: level.format,
      levelText: level.levelText,
      suffix: level.suffix ?? 'tab',
      ...((level.alignment === 'right' || level.alignment === 'center') && { alignment: level.alignment }),
      start: level.start,
      ...(Object.keys(textFormat).length > 0 && { __textFormat: textFormat }),
      ...(level.tabStopPt !== undefined && { __tabStopPt: level.tabStopPt }),
    }
  }
}

/** A paragraph whose change of list or level is tracked, with the label of before: files say only which list it was. */
function labelPrevious(paragraph: ParagraphBlock, counter: ListCounter): ParagraphBlock {
  const { propertyRevision } = paragraph
  if (!propertyRevision || propertyRevision.previousNumbering) return paragraph
  const before = withPreviousProperties(paragraph)
  const listOf = ({ listId, listLevel = 0, styleId }: ParagraphBlock) => [listId, listLevel, styleId].join()
  // Its number is that of today, which a new count doesn't know.
  if (listOf(before) === listOf(paragraph)) return paragraph
  const previousNumbering = counter.anew.label(before)
  return previousNumbering ? { ...paragraph, propertyRevision: { ...propertyRevision, previousNumbering } } : paragraph
}

/** A marker isn't underlined with its paragraph's mark. */
function withoutUnderline(format: TextFormat | undefined): TextFormat | undefined {
  if (!format || format.underline === undefined) return format
  const { underline: _, underlineColor: __, ...rest } = format
  return rest
}

/** The blocks with up-to-date labels; what doesn't change keeps its identity, the list too. */
export function labelBlocks(
  blocks: readonly WordBlock[],
  definitions: readonly NumberingDefinition[],
  styles: readonly WordStyle[],
): readonly WordBlock[] {
  const counter = new ListCounter(new ListSheet(definitions, styles))
  return labelList(blocks, counter)
}

/** The same for a list of blocks that goes on with what was counted before. */
export function labelList(blocks: readonly WordBlock[], counter: ListCounter): readonly WordBlock[] {
  let next: WordBlock[] | undefined
  for (let index = 0; index < blocks.length; index++) {
    const block = blocks[index]!
    const labelled =
      block.type === 'paragraph'
        ? labelParagraph(block, counter)
        : block.type === 'table'
          ? labelTable(block, counter)
          : block
    if (labelled !== block) (next ??= blocks.slice())[index] = labelled
  }
  return next ?? blocks
}

function labelParagraph(paragraph: ParagraphBlock, counter: ListCounter): ParagraphBlock {
  const label = counter.label(paragraph)
  const block = labelPrevious(labelBoxes(paragraph, counter), counter)
  const { numbering, ...rest } = block
  if (!label) return numbering === undefined ? block : rest
  return numbering && isSameLabel(numbering, label) ? block : { ...rest, numbering: label }
}

export const holdsBoxes = (node: InlineNode): node is DrawingNode =>
  node.type === 'inlineDrawing' && node.elements.some((element) => element.textBlocks)

function labelBoxes(paragraph: ParagraphBlock, counter: ListCounter): ParagraphBlock {
  const { children } = paragraph
  if (!children.some(holdsBoxes)) return paragraph
  let isChanged = false
  const next = children.map((node) => {
    if (!holdsBoxes(node)) return node
    const elements = node.elements.map((element) => {
      const textBlocks = element.textBlocks && labelList(element.textBlocks, counter.boxes)
      return textBlocks === element.textBlocks ? element : { ...element, textBlocks }
    })
    if (elements.every((element, index) => element === node.elements[index])) return node
    isChanged = true
    return { ...node, elements }
  })
  return isChanged ? { ...paragraph, children: next } : paragraph
}

const isSameLabel = (a: ParagraphNumbering, b: ParagraphNumbering) =>
  a.marker === b.marker && a.id === b.id && a.level === b.level && stableStringify(a) === stableStringify(b)

function labelTable(table: TableBlock, counter: ListCounter): TableBlock {
  let isChanged = false
  const rows = table.rows.map((row) => {
    let cells: typeof row.cells | undefined
    for (const [index, cell] of row.cells.entries()) {
      const blocks = labelList(cell.blocks, counter)
      if (blocks !== cell.blocks) cells = (cells ?? row.cells).with(index, { ...cell, blocks })
    }
    if (!cells) return row
    isChanged = true
    return { ...row, cells }
  })
  return isChanged ? { ...table, rows } : table
}

/** Style lookups are cached by the list of styles, so asking for each paragraph costs little. */
export const styleOf = (styles: readonly WordStyle[], id: string | undefined) => resolveStyle(styles, id ?? 'Normal')
