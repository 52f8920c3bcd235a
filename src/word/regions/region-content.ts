import {
  controlledNodes,
  controlsOfLines,
  controlsRound,
  createBlankDocument,
  createParagraph,
  fieldOfRun,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  headerFooterRunsFromInlines,
  type InlineNode,
  isBesideText,
  isFormOnly,
  linePropertiesOf,
  type ParagraphBlock,
  type WordBlock,
  type WordDocument,
} from '@/word/model'

/** What a field says while nobody knows its page. */
export type FieldPreview = (fieldType: string) => string

export const fieldInstruction = (fieldType: string) => `${fieldType} \\* MERGEFORMAT`

function inlinesOf(run: HeaderFooterRun, id: string, preview: FieldPreview): InlineNode[] {
  switch (run.type) {
    case 'tab':
      return [{ id, type: 'tab', ...(run.positional && { positional: run.positional }) }]
    case 'object':
      return [run.node]
    case 'field': {
      const { fieldType, cachedText, locked, format = {} } = run
      const instruction = run.instruction ?? (fieldType === 'DATE' ? '' : fieldInstruction(fieldType))
      const text = cachedText ?? preview(fieldType)
      const children = [{ id: `${id}-result`, type: 'text' as const, text, format }]
      return [{ id, type: 'field', fieldType, instruction, syntax: 'simple', ...(locked && { locked }), children }]
    }
    default: {
      const nodes = run.text
        .split('\n')
        .flatMap((line, index): InlineNode[] => [
          ...(index > 0 ? [{ id: `${id}-break-${index}`, type: 'break', breakType: 'line' } as const] : []),
          ...(line ? [{ id: `${id}-line-${index}`, type: 'text', text: line, format: run.format ?? {} } as const] : []),
        ])
      return run.field ? [fieldOfRun(run.field, `${id}-field`, nodes)] : nodes
    }
  }
}

function linked(run: HeaderFooterRun, id: string, children: InlineNode[]): InlineNode[] {
  return run.hyperlink ? [{ ...run.hyperlink, id: `${id}-link`, type: 'hyperlink', children }] : children
}

function blockOf(markup: HeaderFooterMarkup, id: string, preview: FieldPreview): WordBlock {
  const { table, runs, format, alignment, tabStops, __frame, textFormat } = markup
  if (table) return table
  return {
    id,
    type: 'paragraph',
    children: controlledNodes(runs, id, (run, index) =>
      linked(run, `${id}-${index}`, inlinesOf(run, `${id}-${index}`, preview)),
    ),
    format: { ...format, ...(alignment && { alignment }), ...(tabStops && { tabStops }) },
    ...linePropertiesOf(markup),
    ...(__frame && { __frame }),
    ...(textFormat && { __paragraphMarkFormat: textFormat }),
  }
}

/** Where a header or footer begins on its page, in pixels. */
export interface RegionCorner {
  readonly left: number
  readonly top: number
}

/**
 * Where a region begins for those who edit it: not below its highest object. Boxes at the foot of a page stand there by
 * themselves, and only there it is known how high the text beside them begins.
 */
export function shownCorner(content: readonly HeaderFooterMarkup[], { left, top }: RegionCorner): RegionCorner {
  const tops = content.flatMap(({ runs }) =>
    runs.flatMap((run) => {
      const { relativeTo, offsetPx } =
        run.type === 'object' && isBesideText(run.node) ? (run.node.verticalPosition ?? {}) : {}
      return relativeTo === 'page' && offsetPx !== undefined ? [offsetPx] : []
    }),
  )
  return { left, top: tops.length > 0 ? Math.max(0, Math.min(top, ...tops)) : 0 }
}

/** Names the paragraph that only ends a region behind its last table. */
const END = '-end'

/**
 * A header's or footer's content as a document of its own, with the looks of the one that it belongs to. `name` begins the
 * names of its paragraphs. Objects that the page places stand as on a page where it begins at `corner`.
 */
export function regionDocument(
  content: readonly HeaderFooterMarkup[],
  owner: WordDocument,
  widthPx: number,
  preview: FieldPreview,
  name = 'hf',
  { left, top }: RegionCorner = { left: 0, top: 0 },
): WordDocument {
  const blocks = content.map((markup, index) => blockOf(markup, `${name}-p${index}`, preview))
  if (blocks.at(-1)?.type !== 'paragraph') blocks.push(createParagraph(name + END))
  const { styles, tableStyles, numberingDefinitions, settings, themeColors, themeFonts, documentProtection } = owner
  const pageMargins = { top, right: 0, bottom: 0, left, header: 0, footer: 0 }
  return {
    ...createBlankDocument('header-footer'),
    blocks,
    contentControls: controlsOfLines(content, blocks, owner.contentControls),
    styles,
    tableStyles,
    numberingDefinitions,
    settings,
    ...(themeColors && { themeColors }),
    ...(themeFonts && { themeFonts }),
    // In a form, only the fields are filled in.
    ...(isFormOnly(owner) && { documentProtection }),
    // So high that it never fills a page.
    sections: [{ id: 'header-footer-section', pageSize: { width: left + widthPx, height: 20_000 }, pageMargins }],
  }
}

function markupOf(paragraph: ParagraphBlock, partPath: string | undefined): HeaderFooterMarkup {
  const { children, format, __frame, __paragraphMarkFormat: textFormat } = paragraph
  const { alignment, tabStops, ...rest } = format
  return {
    runs: headerFooterRunsFromInlines(children, partPath),
    ...(Object.keys(rest).length > 0 && { format: rest }),
    ...(textFormat && { textFormat }),
    ...(alignment && { alignment }),
    ...(tabStops?.length && { tabStops }),
    ...linePropertiesOf(paragraph),
    ...(__frame && { __frame }),
    ...(partPath && { partPath }),
  }
}

/** A region's document as content again, without the paragraph that only ends it, unless somebody has written there. */
export function regionContent(
  { blocks, contentControls }: Pick<WordDocument, 'blocks' | 'contentControls'>,
  partPath?: string,
): HeaderFooterMarkup[] {
  const around = controlsRound(contentControls)
  const content = blocks.flatMap((block): HeaderFooterMarkup[] => {
    const controls = around.get(block.id)?.map(({ id }) => id)
    if (block.type === 'table')
      return [{ runs: [], table: block, ...(controls && { controls }), ...(partPath && { partPath }) }]
    return block.type === 'paragraph' ? [{ ...markupOf(block, partPath), ...(controls && { controls }) }] : []
  })
  if (blocks.at(-1)?.id.endsWith(END) && content.at(-1)?.runs.length === 0) content.pop()
  return content
}
