import {
  type NumberingDefinition,
  type ParagraphFormat,
  presetBorders,
  type TableBlock,
  type TextFormat,
  type WordStyle,
} from '@/word/model'

/** What Markdown calls code, in a line or on lines of its own. */
export const codeFont = 'Courier New'

export const markdownStyleIds = {
  normal: 'Normal',
  quote: 'Quote',
  code: 'MarkdownCode',
  frontMatter: 'MarkdownFrontMatter',
} as const

export const headingStyleId = (level: number): string => `Heading${level}`

/** Of a heading's style, from 1; nothing for other styles. */
export function headingLevel(styleId: string | undefined): number | undefined {
  const level = /^Heading([1-6])$/.exec(styleId ?? '')?.[1]
  return level ? Number(level) : undefined
}

/** On the screen as in files. */
export const tableLook = {
  style: {},
  borderPreset: 'all',
  borders: presetBorders('all'),
  autoFit: 'window',
} as const satisfies Partial<TableBlock>
export const linkLook = { color: '0563C1', underline: 'single' } as const satisfies TextFormat
export const cellFormat = { spaceAfterPt: 0 } as const satisfies ParagraphFormat
export const diagramFormat = {
  alignment: 'center',
  spaceBeforePt: 6,
  spaceAfterPt: 6,
} as const satisfies ParagraphFormat
export const ruleFormat = {
  borderPreset: 'bottom',
  spaceBeforePt: 8,
  spaceAfterPt: 8,
} as const satisfies ParagraphFormat
export const headerShading = 'F6F8FA'

export const levelIndent = 24
const hangingIndent = 18
/** Items without blank lines between them stand closer together. */
export const tightItem = { spaceAfterPt: 3 } as const satisfies ParagraphFormat
/** As far apart as paragraphs, but known for what it is wherever the item goes. */
export const looseItem = { spaceAfterPt: 8 } as const satisfies ParagraphFormat
export const isLooseItem = (format: ParagraphFormat) => format.spaceAfterPt === looseItem.spaceAfterPt
export const itemFormat = (level: number) =>
  ({ leftIndentPt: levelIndent * (level + 1), firstLineIndentPt: -hangingIndent }) as const satisfies ParagraphFormat
/** Of what stands below an item's words and belongs to it. */
export const itemTextFormat = (level: number) =>
  ({ leftIndentPt: levelIndent * (level + 1) }) as const satisfies ParagraphFormat
export const itemLevels = (levels: NumberingDefinition['levels']): NumberingDefinition['levels'] =>
  levels.map((level) => {
    const { leftIndentPt } = itemFormat(level.level)
    return { ...level, leftIndentPt, hangingIndentPt: hangingIndent, tabStopPt: leftIndentPt }
  })

const bodyFont = 'Calibri'
const codeShading = 'F6F8FA'

/** The paragraph styles that Markdown has a meaning for. */
export const isMarkdownStyle = (styleId: string | null | undefined): boolean =>
  headingLevel(styleId ?? '') !== undefined ||
  styleId === markdownStyleIds.normal ||
  styleId === markdownStyleIds.quote ||
  styleId === markdownStyleIds.code

export function markdownWordStyles(): WordStyle[] {
  const { normal, quote, code, frontMatter } = markdownStyleIds
  const base = { type: 'paragraph', isPlain: true, quickStyle: true, basedOn: normal, nextStyleId: normal } as const
  const mono = { fontFamily: codeFont, fontSizePt: 10 }
  return [
    {
      id: normal,
      name: 'Normal',
      isPlain: true,
      type: 'paragraph',
      builtIn: true,
      quickStyle: true,
      paragraphFormat: { ...looseItem, lineSpacing: 1.25 },
      textFormat: { fontFamily: bodyFont, fontSizePt: 12 },
    },
    ...[1, 2, 3, 4, 5, 6].map((level): WordStyle => ({
      ...base,
      id: headingStyleId(level),
      name: `Heading ${level}`,
      builtIn: true,
      paragraphFormat: { keepWithNext: true, spaceBeforePt: level === 1 ? 18 : 13, spaceAfterPt: 6 },
      textFormat: { fontFamily: bodyFont, bold: true, fontSizePt: Math.max(12, 24 - 2 * level) },
    })),
    {
      ...base,
      id: quote,
      name: 'Quote',
      paragraphFormat: { leftIndentPt: 16, rightIndentPt: 8, shading: codeShading, spaceBeforePt: 6, spaceAfterPt: 8 },
      textFormat: { italic: true, color: '595959' },
    },
    {
      ...base,
      id: code,
      name: 'Code block',
      paragraphFormat: {
        leftIndentPt: 10,
        rightIndentPt: 10,
        spaceBeforePt: 8,
        spaceAfterPt: 8,
        lineSpacing: 1.15,
        shading: codeShading,
        contextualSpacing: true,
      },
      // Code right below other code is a block of its own: paper is seen between them.
      __paragraphBorders: [{ side: 'between', val: 'single', sz: 64, space: 0, color: 'FFFFFF' }],
      textFormat: mono,
    },
    {
      id: frontMatter,
      name: 'Front matter',
      type: 'paragraph',
      builtIn: true,
      basedOn: normal,
      paragraphFormat: { leftIndentPt: 10, rightIndentPt: 10, spaceBeforePt: 4, spaceAfterPt: 14, shading: 'F0F7FF' },
      textFormat: { ...mono, color: '174EA6' },
    },
  ]
}
