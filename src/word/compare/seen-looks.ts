import {
  type ParagraphBlock,
  paragraphsOf,
  projectDocumentTableStyles,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveStyle,
  type TextFormat,
  walkInlineNodes,
  type WordDocument,
} from '@/word/model'

type Format = Readonly<Record<string, unknown>>

/** What is so where nobody says otherwise. */
const USUAL: Format = { alignment: 'left', lineSpacing: 1, widowControl: true, color: 'auto', underline: 'none' }

const isUsual = (key: string, value: unknown) => !value || value === USUAL[key]

/** Some formats of a paragraph, and those of a text in it by the text's own. */
export interface SeenLook {
  readonly own: Format
  /** In its list, or in that of its style. */
  readonly listLevel: number
  text(format: TextFormat | undefined): Format
}

export type SeenDocuments = readonly [original: SeenLooks, revised: SeenLooks]

/**
 * What paragraphs look like in the end, whether they, their styles or the table around them say so. Some programs write
 * what styles give into each paragraph.
 */
export class SeenLooks {
  private shown: ReadonlyMap<string, ParagraphBlock> | undefined

  constructor(private readonly document: WordDocument) {}

  /** Some formats of a paragraph, and those of a text in it by the text's own. */
  of(paragraph: ParagraphBlock, keys: ReadonlySet<string>): SeenLook {
    const { styles } = this.document
    this.shown ??= new Map(paragraphsOf(projectDocumentTableStyles(this.document)).map((one) => [one.id, one]))
    const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, this.shown.get(paragraph.id) ?? paragraph)
    const chosen = (format: Format) =>
      Object.fromEntries(Object.entries(format).filter(([key, value]) => keys.has(key) && !isUsual(key, value)))
    const { lineSpacing } = paragraphFormat
    const leavesList = paragraph.format.listLevel !== undefined && paragraph.format.listType === undefined
    const givenLevel = leavesList ? undefined : resolveStyle(styles, paragraph.styleId)?.listLevel
    return {
      listLevel: paragraph.listLevel ?? givenLevel ?? 0,
      // Programs round it: 1.158 becomes 1.15.
      own: chosen({ ...paragraphFormat, ...(lineSpacing && { lineSpacing: Math.round(lineSpacing * 20) / 20 }) }),
      text: (format) => chosen(resolveRunTextFormat(styles, format, textFormat)),
    }
  }
}

/** What two paragraphs look like, in those formats that one of them or its texts state themselves. */
export function seenLooks(
  [original, revised]: SeenDocuments,
  before: ParagraphBlock,
  after: ParagraphBlock,
): readonly [SeenLook, SeenLook] {
  const stated = new Set([...Object.keys(before.format), ...Object.keys(after.format)])
  walkInlineNodes([before, after], (node) => {
    if ('format' in node) for (const key of Object.keys(node.format ?? {})) stated.add(key)
  })
  return [original.of(before, stated), revised.of(after, stated)]
}
