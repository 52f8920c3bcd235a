/*
 * Works out which formatting applies at a position in a paragraph. `effectiveRunFormat` resolves
 * the surroundings of a paragraph once and returns a function for its runs. `readResolvedFormat`
 * checks the position, picks the run there and fills what is not set from the default tables
 * below. It also lists the chain of styles and tells whether the paragraph's runs look different
 * from each other.
 */
import {
  collectTextSpans,
  findParagraph,
  paragraphStyleId,
  type ParagraphBlock,
  paragraphText,
  projectDocumentTableStyles,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveStyle,
  resolveTableTextFormat,
  type TextFormat,
  type WordDocument,
} from '@/word/model'
import { invalid, refusal } from '../errors'

/** Gives what a run looks like in its paragraph: with the styles and the table around it. */
export function effectiveRunFormat(
  document: WordDocument,
  paragraph: ParagraphBlock,
  defaults: TextFormat = {},
): (format: TextFormat | undefined) => TextFormat {
  // Everything up to `base` is the same for all runs of the paragraph, so it is done here and not
  // in the returned function, which may be called for each run.
  const { styles } = document
  const style = resolveStyle(styles, paragraphStyleId(paragraph, styles))
  // The paragraph is taken from the document with table styles projected onto it; the one passed
  // in serves if it isn't found there.
  const styled = findParagraph(projectDocumentTableStyles(document), paragraph.id) ?? paragraph
  const base = resolveTableTextFormat(style, styled, defaults)
  return (format) => (format ? resolveRunTextFormat(styles, format, base) : base)
}

const TYPOGRAPHY: TextFormat = {
  bold: false,
  italic: false,
  underline: 'none',
  strikethrough: false,
  doubleStrikethrough: false,
  superscript: false,
  subscript: false,
  allCaps: false,
  smallCaps: false,
  color: 'auto',
}
/**
 * Font family, slots and size have no default in the table above, so they are missing from the
 * answer when nothing sets them.
 */
const TYPOGRAPHY_KEYS = [...Object.keys(TYPOGRAPHY), 'fontFamily', 'fontSlots', 'fontSizePt']

const PARAGRAPH = {
  alignment: 'left',
  leftIndentPt: 0,
  rightIndentPt: 0,
  firstLineIndentPt: 0,
  spaceBeforePt: 0,
  spaceAfterPt: 0,
  lineSpacing: 1,
  keepWithNext: false,
  keepLinesTogether: false,
  pageBreakBefore: false,
  widowControl: true,
}

const LONGEST_CHAIN = 64

function styleChain({ styles }: WordDocument, first: string): string[] {
  const chain: string[] = []
  // Stops at a style already seen, so that styles based on each other don't loop: A on B on A
  // gives A, B.
  for (let id: string | undefined = first; id !== undefined && !chain.includes(id) && chain.length < LONGEST_CHAIN;) {
    const style = styles.find((one) => one.id === id)
    if (!style) break
    chain.push(id)
    id = style.basedOn
  }
  // An unknown first style still gives its own id, so the chain is never empty.
  return chain.length > 0 ? chain : [first]
}

/** What applies at a place, and the styles that it comes from. */
export function readResolvedFormat(document: WordDocument, blockId: string, offset = 0) {
  const paragraph = findParagraph(document, blockId)
  if (!paragraph) throw refusal('NotFound', `Paragraph not found: ${blockId}`, { path: 'blockId' })
  const { length } = paragraphText(paragraph)
  // The offset may equal the length, which is the place after the last character.
  if (!Number.isInteger(offset) || offset < 0 || offset > length) {
    throw invalid("Format offset must be within the paragraph's UTF-16 text.", { path: 'offset' })
  }
  const { paragraphFormat } = resolveParagraphFormats(document.styles, paragraph)
  const runs = collectTextSpans(paragraph.children, 0, [], true)
  // Runs include their start but not their end. With runs 0 to 5 and 5 to 9, offset 5 belongs to
  // the second, and 9 falls back to the last. An empty paragraph may have no run; then the base
  // format is used.
  const run =
    runs.find(({ start, end }) => start <= offset && offset < end) ?? (offset === length ? runs.at(-1) : undefined)
  const resolve = effectiveRunFormat(document, paragraph, { fontSizePt: 10 })
  const format = resolve(run?.format)
  // Undefined values are dropped here, as spreading them would overwrite the defaults.
  const typography = TYPOGRAPHY_KEYS.flatMap((key) => (format[key] === undefined ? [] : [[key, format[key]]]))
  const styleId = paragraphStyleId(paragraph, document.styles)
  // Compares resolved formats, so runs that are set differently but come out the same don't count
  // as mixed.
  const looks = new Set(runs.map((one) => JSON.stringify(resolve(one.format))))
  return {
    revision: document.revision,
    blockId,
    offset,
    styleId,
    styleChain: styleChain(document, styleId),
    ...(run?.format.characterStyleId && { characterStyleId: run.format.characterStyleId }),
    typography: { ...TYPOGRAPHY, ...Object.fromEntries(typography) },
    paragraphFormat: {
      ...PARAGRAPH,
      ...Object.fromEntries(
        Object.entries(paragraphFormat).filter(([key, value]) => !key.startsWith('__') && value !== undefined),
      ),
    },
    mixedRuns: looks.size > 1,
    unresolved: format.fontFamily === undefined ? ['fontFamily'] : [],
    coverage:
      'Resolved paragraph/character styles and direct formatting. Excludes table-style regions, theme fallback font selection and numbering marker metrics.',
  }
}
