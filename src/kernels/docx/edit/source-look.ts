import {
  bordersInForce,
  mapNodes,
  mergeParagraphSpacing,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveParagraphFormats,
  resolveRunTextFormat,
  resolveStyle,
  stableStringify,
  type TextFormat,
  type WordStyle,
} from '@/word/model'

/** What stands for "nothing of it", where this document's style says something that the source's doesn't. */
const PLAIN_TEXT = {
  bold: false,
  italic: false,
  underline: 'none',
  strikethrough: false,
  doubleStrikethrough: false,
  allCaps: false,
  smallCaps: false,
  hidden: false,
  color: 'auto',
  shading: 'auto',
  characterSpacingPt: 0,
  characterScalePercent: 100,
  fontSizePt: undefined,
} as const satisfies TextFormat

const PLAIN_PARAGRAPH = {
  rightToLeft: false,
  spaceBeforePt: 0,
  spaceAfterPt: 0,
  lineSpacing: 1,
  contextualSpacing: false,
  pageBreakBefore: false,
  shading: 'auto',
} as const satisfies ParagraphFormat

const PLAIN_INDENTS = { leftIndentPt: 0, rightIndentPt: 0, firstLineIndentPt: 0 } as const satisfies ParagraphFormat

/** Indents in characters win over those in points. */
const NO_CHARACTERS = {
  __leftIndentChars: 0,
  __rightIndentChars: 0,
  __firstLineIndentChars: 0,
} as const satisfies ParagraphFormat

type Format = Readonly<Record<string, unknown>>

/** What has to be said for `there` to be in force where `here` is. */
function differences(there: Format, here: Format, plain: Format): Format {
  const changed = Object.entries(plain).flatMap(([key, none]) => {
    const [wanted, found] = [there[key] ?? none, here[key] ?? none]
    return wanted === found || wanted === undefined ? [] : [[key, wanted] as const]
  })
  return Object.fromEntries(changed)
}

function textDifferences(there: TextFormat, here: TextFormat): TextFormat {
  const { fontFamily, fontSlots } = there
  const isSameFont = stableStringify([fontFamily, fontSlots]) === stableStringify([here.fontFamily, here.fontSlots])
  return {
    ...differences(there, here, PLAIN_TEXT),
    ...(!isSameFont && fontFamily !== undefined && { fontFamily, ...(fontSlots && { fontSlots }) }),
  }
}

/** What other programs take for automatic spacing as soon as a paragraph says that it has none. */
const SPACING_IN_LINES = ['autoSpaceBefore', 'autoSpaceAfter', '__spaceBeforeLines', '__spaceAfterLines'] as const

/** Spacing in points ends such spacing where it is `inForce`, and says nothing of it elsewhere. */
function withSpacing(format: ParagraphFormat, change: ParagraphFormat, inForce: ParagraphFormat): ParagraphFormat {
  const merged: Partial<Record<keyof ParagraphFormat, unknown>> = mergeParagraphSpacing(format, change)
  for (const key of SPACING_IN_LINES) if (!inForce[key] && !(key in format)) delete merged[key]
  return merged as ParagraphFormat
}

/** Two documents' styles, and how a style of the source is called in this one. */
export interface StylesOfBoth {
  readonly there: readonly WordStyle[]
  readonly here: readonly WordStyle[]
  readonly nameOf: (styleId: string) => string
}

/**
 * A paragraph of another document that looks here as it does there, though this document's style of the same name says
 * something else. It keeps that style, so that headings stay headings; lists keep this document's indents. `inTable` is
 * the paragraph with what the style of its table says.
 */
export function withSourceLook(
  paragraph: ParagraphBlock,
  { there, here, nameOf }: StylesOfBoth,
  inTable = paragraph,
): ParagraphBlock {
  const { styleId = 'Normal' } = paragraph
  const style = resolveStyle(there, styleId)
  if (!style || style.isPlain) return paragraph
  const placed = { ...inTable, styleId: nameOf(styleId) }
  const [source, own] = [resolveParagraphFormats(there, inTable), resolveParagraphFormats(here, placed)]
  const isListed = paragraph.listId ?? paragraph.numbering ?? paragraph.format.listType ?? style.listId
  const hasIndents = isListed === undefined && resolveStyle(here, placed.styleId)?.listId === undefined
  const { lineSpacing, ...changes } = differences(source.paragraphFormat, own.paragraphFormat, {
    ...PLAIN_PARAGRAPH,
    alignment: source.paragraphFormat.rightToLeft ? 'right' : 'left',
    ...(hasIndents && PLAIN_INDENTS),
  }) as ParagraphFormat
  const { __docxStyleLineHeightRule: rule } = source.paragraphFormat
  const isOtherRule = stableStringify(rule) !== stableStringify(own.paragraphFormat.__docxStyleLineHeightRule)
  const isIndented = Object.keys(PLAIN_INDENTS).some((key) => key in changes)
  const [lines, ownLines] = [bordersInForce(paragraph, there), bordersInForce(placed, here)]
  const hasOtherLines = stableStringify(lines ?? []) !== stableStringify(ownLines ?? [])
  const withLook = (format: TextFormat): TextFormat => {
    const { characterStyleId } = format
    const renamed = characterStyleId === undefined ? format : { ...format, characterStyleId: nameOf(characterStyleId) }
    const wanted = resolveRunTextFormat(there, format, source.textFormat)
    return { ...format, ...textDifferences(wanted, resolveRunTextFormat(here, renamed, own.textFormat)) }
  }
  const mark = withLook(paragraph.__paragraphMarkFormat ?? {})
  return {
    ...paragraph,
    format: {
      ...withSpacing(paragraph.format, changes, own.paragraphFormat),
      ...(isIndented && NO_CHARACTERS),
      ...(!paragraph.lineHeightRule &&
        !rule &&
        (isOtherRule || lineSpacing !== undefined) && {
          lineSpacing: source.paragraphFormat.lineSpacing ?? 1,
        }),
      ...(hasOtherLines && !lines?.length && { borderPreset: 'none' as const }),
    },
    ...(!paragraph.lineHeightRule && rule && isOtherRule && { lineHeightRule: rule }),
    ...(hasOtherLines && lines?.length && { __paragraphBorders: lines }),
    ...(Object.keys(mark).length > 0 && { __paragraphMarkFormat: mark }),
    children: mapNodes(paragraph.children, (node) =>
      node.type === 'text' || node.type === 'footnoteReference' || node.type === 'endnoteReference'
        ? { ...node, format: withLook(node.format ?? {}) }
        : node,
    ),
  }
}
