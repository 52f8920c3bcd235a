import {
  controlsOfLines,
  createBlankDocument,
  isFormOnly,
  mapParagraphs,
  type ParagraphBlock,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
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

/** A shape's text as a document of its own. */
export function textBoxDocument(
  element: WordDrawingElement,
  owner: WordDocument,
  widthPx: number,
  trackChanges = false,
): WordDocument {
  const { styles, tableStyles, numberingDefinitions, settings, themeColors, themeFonts, documentProtection } = owner
  const none = { top: 0, right: 0, bottom: 0, left: 0, header: 0, footer: 0 }
  const blocks = blocksOfShape(element)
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
