import {
  brightnessOf,
  controlsOfLines,
  createBlankDocument,
  isFormOnly,
  mapNodes,
  mapParagraphs,
  type ParagraphBlock,
  resolveParagraphFormats,
  resolveRunTextFormat,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
  type WordStyle,
} from '@/word/model'

/** The text of a shape that has no blocks yet. Half way down it stands in the middle across, too. */
function plainBlocks(element: WordDrawingElement): ParagraphBlock[] {
  const { id, text = '', textFormat, verticalAlignment } = element
  const { textAlignment = verticalAlignment === 'middle' ? 'center' : 'left' } = element
  const { fontFamily, fontSizePt, bold, italic, color } = textFormat ?? {}
  const format = Object.fromEntries(
    Object.entries({ fontFamily, fontSizePt, bold, italic, color }).filter(([, value]) => value !== undefined),
  ) as TextFormat
  return text.split('\n').map((line, index) => ({
    id: `${id}-text-${index}`,
    type: 'paragraph',
    format: textAlignment !== 'left' ? { alignment: textAlignment } : {},
    children: line ? [{ id: `${id}-text-${index}-run`, type: 'text', text: line, format }] : [],
  }))
}

/** What a shape says, as it is edited. */
export const blocksOfShape = (element: WordDrawingElement): readonly WordBlock[] =>
  element.textBlocks?.length ? element.textBlocks : plainBlocks(element)

/** Letters as bright as this are lost on paper. */
const PALE = 200
const hasPaleLetters = ({ textFormat }: WordDrawingElement) => (brightnessOf(textFormat?.color) ?? 0) > PALE

/**
 * A shape without words whose style has white ones, though it has no fill: what is written there takes a colour that is seen.
 * Words that are there already may stand on a dark picture.
 */
function withSeenLetters(element: WordDrawingElement, blocks: readonly WordBlock[]): readonly WordBlock[] {
  const { fill = 'none', fillGradient } = element
  if (fill !== 'none' || fillGradient || !hasPaleLetters(element)) return blocks
  if (blocks.some((block) => block.type !== 'paragraph' || block.children.length > 0)) return blocks
  return mapParagraphs(blocks, (paragraph) => ({
    ...paragraph,
    __paragraphMarkFormat: { color: 'auto', ...paragraph.__paragraphMarkFormat },
  }))
}

/** The words of a shape that loses its fill, where they have the white of its style; nothing where all are seen. */
export function blocksWithoutFill(
  element: WordDrawingElement,
  styles: readonly WordStyle[],
): readonly WordBlock[] | undefined {
  if (!hasPaleLetters(element)) return undefined
  const before = blocksOfShape(element)
  const blocks = mapParagraphs(before, (paragraph) => {
    if (resolveParagraphFormats(styles, paragraph).textFormat.color) return paragraph
    const children = mapNodes(paragraph.children, (node) =>
      node.type === 'text' && !resolveRunTextFormat(styles, node.format)?.color
        ? { ...node, format: { ...node.format, color: 'auto' } }
        : node,
    )
    return children === paragraph.children ? paragraph : { ...paragraph, children }
  })
  return blocks === before ? undefined : blocks
}

/** A shape's text as a document of its own. */
export function textBoxDocument(
  element: WordDrawingElement,
  owner: WordDocument,
  widthPx: number,
  trackChanges = false,
): WordDocument {
  const { styles, tableStyles, numberingDefinitions, settings, themeColors, themeFonts, documentProtection } = owner
  const none = { top: 0, right: 0, bottom: 0, left: 0, header: 0, footer: 0 }
  const blocks = withSeenLetters(element, blocksOfShape(element))
  return {
    ...createBlankDocument('text-box'),
    blocks,
    trackChanges,
    revisions: owner.revisions,
    contentControls: controlsOfLines([], blocks, owner.contentControls),
    styles,
    tableStyles,
    numberingDefinitions,
    settings,
    ...(themeColors && { themeColors }),
    ...(themeFonts && { themeFonts }),
    // Of a form's text boxes, too, only the fields are filled in.
    ...(isFormOnly(owner) && { documentProtection }),
    sections: [{ id: 'text-box-section', pageSize: { width: widthPx, height: 20_000 }, pageMargins: none }],
  }
}

/** The edited blocks as the document takes them. New lists come with their look, since their numbers mean others there. */
export function textBoxBlocks(
  blocks: readonly WordBlock[],
  { numberingDefinitions }: WordDocument,
): readonly WordBlock[] {
  const lists = new Set(numberingDefinitions.map(({ id }) => id))
  return mapParagraphs(blocks, (paragraph) => {
    const { numbering, listId, listLevel: _, ...rest } = paragraph
    if (!numbering || (listId !== undefined && lists.has(listId))) return paragraph
    const { format, level, levelText, marker } = numbering
    const isBullet = format === 'bullet'
    const __pastedList = {
      kind: isBullet ? 'bullet' : 'numbering',
      level,
      format,
      levelText: isBullet ? marker : (levelText ?? `%${level + 1}.`),
    }
    return { ...rest, __pastedList } as ParagraphBlock
  })
}
