import {
  brightnessOf,
  type ClipboardFragment,
  findParagraph,
  formatsInRange,
  type InlineNode,
  inlineText,
  lookOfMark,
  mapNodes,
  mapParagraphs,
  type ParagraphBlock,
  paragraphsOf,
  type ParagraphFormat,
  PROMPT_COLOR,
  type RichInsertParagraph,
  type RichTextParagraph,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  type WordPosition,
} from '@/word/model'

/** Pasted text keeps these, so that what was emphasised still is. */
const KEPT = [
  'bold',
  'italic',
  'underline',
  'strikethrough',
  'doubleStrikethrough',
  'superscript',
  'subscript',
  'highlight',
] as const satisfies readonly (keyof TextFormat)[]

/** How words stand in their cells belongs to the table: its columns of figures, and its low rows. */
const KEPT_IN_CELLS = [
  'alignment',
  'leftIndentPt',
  'rightIndentPt',
  'firstLineIndentPt',
  'spaceBeforePt',
  'spaceAfterPt',
  'lineSpacing',
  'rightToLeft',
  'listType',
  'listLevel',
] as const satisfies readonly (keyof ParagraphFormat)[]

const formatInCell = (own: ParagraphFormat): ParagraphFormat =>
  Object.fromEntries(KEPT_IN_CELLS.flatMap((key) => (own[key] === undefined ? [] : [[key, own[key]]])))

const hasTabs = ({ children }: ParagraphBlock): boolean => inlineText(children).includes('\t')

interface Destination {
  readonly text: TextFormat
  readonly paragraph: ParagraphFormat
  readonly styleId?: string
}

function destinationAt(document: WordDocument, { blockId, offset }: WordPosition): Destination {
  const paragraph = findParagraph(document, blockId)
  if (!paragraph) return { text: {}, paragraph: {} }
  const { listType: _, listLevel: __, ...format } = paragraph.format
  const [text = {}] = formatsInRange(paragraph, offset, offset)
  return { text, paragraph: format, ...(paragraph.styleId !== undefined && { styleId: paragraph.styleId }) }
}

/** By which one sees that words are a link. */
const LINK_STYLE = 'Hyperlink'

/** Light letters need the ground that they have; without their colour, others would vanish on it. */
const LIGHT_LETTERS = 150

function matchingText(own: TextFormat, { text }: Destination): TextFormat {
  const isMarked = (brightnessOf(own.color) ?? 0) < LIGHT_LETTERS
  const kept = KEPT.filter((key) => own[key] !== undefined && (key !== 'highlight' || isMarked))
  const isLink = own.characterStyleId === LINK_STYLE
  return {
    ...text,
    ...(isLink && { characterStyleId: LINK_STYLE }),
    ...Object.fromEntries(kept.map((key) => [key, own[key]])),
  }
}

/** Paragraphs in cells whose colour comes along: theirs are the letters that can be read on it. */
function paragraphsOnOwnGround(blocks: readonly WordBlock[]): ReadonlySet<string> {
  const tables = blocks.filter((block) => block.type === 'table')
  const cells = tables.flatMap(({ rows, styleId }) =>
    rows.flatMap((row) => row.cells.filter(({ shading }) => shading ?? styleId)),
  )
  return new Set(cells.flatMap((cell) => paragraphsOf(cell).map(({ id }) => id)))
}

/** Copied content that looks like the text at a place. */
export function matchingFragment(
  fragment: ClipboardFragment,
  document: WordDocument,
  at: WordPosition,
): ClipboardFragment {
  const destination = destinationAt(document, at)
  // The words of an item stand behind its marker, also in the lines below.
  const { leftIndentPt: _left, firstLineIndentPt: _first, ...besideLists } = destination.paragraph
  const asking = new Set(
    fragment.contentControls?.flatMap(({ importedShowingPlaceholder, inlineNodeId, blockIds = [] }) =>
      importedShowingPlaceholder ? [inlineNodeId ?? blockIds].flat() : [],
    ),
  )
  const grounded = paragraphsOnOwnGround(fragment.blocks)
  const inCells = new Set(
    paragraphsOf({ blocks: fragment.blocks.filter(({ type }) => type === 'table') }).map(({ id }) => id),
  )
  const inGray = (nodes: readonly InlineNode[]) =>
    mapNodes(nodes, (node) =>
      node.type === 'text' ? { ...node, format: { ...node.format, color: PROMPT_COLOR } } : node,
    )
  const blocks = mapParagraphs(fragment.blocks, (paragraph) => {
    const { listType, listLevel, leftIndentPt, firstLineIndentPt } = paragraph.format
    const { styleId: _, __paragraphMarkFormat: _mark, ...rest } = paragraph
    const list = listType && {
      listType,
      ...(listLevel !== undefined && { listLevel }),
      ...(leftIndentPt !== undefined && { leftIndentPt }),
      ...(firstLineIndentPt !== undefined && { firstLineIndentPt }),
    }
    // Without their stops, blanks to fill in and columns of a list would shrink.
    const stops = hasTabs(paragraph) && paragraph.format.tabStops
    const withStops = (format: ParagraphFormat) => (stops ? { ...format, tabStops: stops } : format)
    const children = mapNodes(paragraph.children, (node) => {
      if (node.type === 'text') {
        const { color: around, ...format } = matchingText(node.format, destination)
        const color = grounded.has(paragraph.id) ? node.format.color : around
        return { ...node, format: { ...format, ...(color && { color }) } }
      }
      return node.type === 'inlineGroup' && asking.has(node.id) ? { ...node, children: inGray(node.children) } : node
    })
    const mark = lookOfMark(children)
    return {
      ...rest,
      ...(mark && { __paragraphMarkFormat: mark }),
      ...(destination.styleId !== undefined && { styleId: destination.styleId }),
      format: inCells.has(paragraph.id)
        ? formatInCell(paragraph.format)
        : withStops(list ? { ...besideLists, ...list } : destination.paragraph),
      children: asking.has(paragraph.id) ? inGray(children) : children,
    }
  })
  // Without the styles of its own document it can't look as it did there.
  return { ...fragment, blocks, ...(fragment.styles && { styles: [] }) }
}

/** Text of other programs that looks like the text at a place. */
export function matchingParagraphs<Paragraph extends Pick<RichTextParagraph, 'runs' | 'format' | 'styleId'>>(
  paragraphs: readonly Paragraph[],
  document: WordDocument,
  at: WordPosition,
): Paragraph[] {
  const destination = destinationAt(document, at)
  return paragraphs.map((paragraph) => {
    const { listType, listLevel } = paragraph.format ?? {}
    const { styleId: _, ...rest } = paragraph
    return {
      ...rest,
      ...(destination.styleId !== undefined && { styleId: destination.styleId }),
      format: { ...destination.paragraph, ...(listType && { listType, listLevel: listLevel ?? 0 }) },
      runs: paragraph.runs.map((run) => ({ ...run, format: matchingText(run.format ?? {}, destination) })),
    } as unknown as Paragraph
  })
}

const PLAIN = Object.fromEntries(KEPT.map((key) => [key, null]))

/** Text of other programs with its own look: what the words around it are emphasised by doesn't reach it. */
export const withOwnEmphasis = (paragraphs: readonly RichInsertParagraph[]): RichInsertParagraph[] =>
  paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => ({ ...run, format: { ...PLAIN, ...run.format } })),
  }))
