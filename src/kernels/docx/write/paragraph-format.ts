/*
 * Holds the rules by which the properties of a paragraph become the children of its properties
 * element. The function at the end builds one rule for each element or switch: its names, the
 * values it depends on, and a writer that returns markup or an empty string. Most of the helpers
 * before it are such writers. The lists of the document are passed in because indents and
 * numbering lean on each other: an indent that equals the one of the list level isn't written.
 */
import { type ParagraphBlock, type ParagraphFormat, presetParagraphBorders } from '@/word/model'
import type { ListSheet } from '../lists/labels'
import { listFormat } from '../read/numbering'
import { ground, type Property, type PropertyRules, tag, toggle, units, valueTag } from './property-table'

/**
 * The schema wants the children in this sequence, so an element that gets a rule must be named
 * here too. Names without a rule, such as w:mirrorIndents, hold the places of elements that may
 * stand between the others.
 */
const ORDER =
  'w:pStyle w:keepNext w:keepLines w:pageBreakBefore w:framePr w:widowControl w:numPr w:suppressLineNumbers w:pBdr w:shd w:tabs w:suppressAutoHyphens w:kinsoku w:wordWrap w:overflowPunct w:topLinePunct w:autoSpaceDE w:autoSpaceDN w:bidi w:adjustRightInd w:snapToGrid w:spacing w:ind w:contextualSpacing w:mirrorIndents w:suppressOverlap w:jc w:textDirection w:textAlignment w:textboxTightWrap w:outlineLvl w:divId w:cnfStyle w:rPr w:sectPr w:pPrChange'.split(
    ' ',
  )

/** What the properties element of a paragraph, style or list level says. */
export type ParagraphProperties = Pick<
  ParagraphBlock,
  'format' | 'styleId' | 'outlineLevel' | 'listId' | 'listLevel' | 'lineHeightRule' | '__paragraphBorders' | '__frame'
>

/**
 * Each pair becomes a rule of its own below. The key is read from the format, so a switch needs no
 * more than a line here.
 */
const switches: readonly [key: keyof ParagraphFormat & string, name: string][] = [
  ['keepWithNext', 'w:keepNext'],
  ['keepLinesTogether', 'w:keepLines'],
  ['pageBreakBefore', 'w:pageBreakBefore'],
  ['widowControl', 'w:widowControl'],
  ['suppressLineNumbers', 'w:suppressLineNumbers'],
  ['__suppressAutoHyphens', 'w:suppressAutoHyphens'],
  ['kinsoku', 'w:kinsoku'],
  ['__wordWrap', 'w:wordWrap'],
  ['__overflowPunctuation', 'w:overflowPunct'],
  ['autoSpaceDE', 'w:autoSpaceDE'],
  ['autoSpaceDN', 'w:autoSpaceDN'],
  ['rightToLeft', 'w:bidi'],
  ['__snapToGrid', 'w:snapToGrid'],
  ['contextualSpacing', 'w:contextualSpacing'],
]

/**
 * Also the order in which the sides are written, whatever order the borders of a paragraph come
 * in.
 */
const BORDER_SIDES = ['top', 'left', 'bottom', 'right', 'between'] as const

/** A side that isn't named has the line of the paragraph's style. */
const NO_BORDERS = `<w:pBdr>${BORDER_SIDES.map((side) => valueTag(`w:${side}`, 'none')).join('')}</w:pBdr>`

/**
 * Borders of the paragraph itself win over its preset. When neither yields any, the preset none
 * still writes each side as none, which overrides the style, while a missing preset writes
 * nothing.
 */
function writeBorders({ format, __paragraphBorders }: ParagraphProperties): string {
  const preset = format.borderPreset
  const borders = __paragraphBorders ?? (preset && presetParagraphBorders(preset))
  if (!borders) return preset === 'none' ? NO_BORDERS : ''
  const written = BORDER_SIDES.flatMap((side) => {
    const border = borders.find((one) => one.side === side)
    if (!border) return []
    return [
      tag(`w:${side}`, {
        'w:val': border.val,
        'w:sz': border.sz,
        'w:space': border.space,
        'w:color': border.color,
        'w:themeColor': border.themeColor,
        'w:themeTint': border.themeTint,
        'w:themeShade': border.themeShade,
      }),
    ]
  })
  return `<w:pBdr>${written.join('')}</w:pBdr>`
}

const auto = (value: boolean | undefined) => (value === undefined ? undefined : value)

function writeSpacing({ format, lineHeightRule }: ParagraphProperties): string {
  // An explicit rule brings its own points and its name. Without one, the spacing is a multiple of
  // a line counted in 240ths: 1.5 becomes 360 with the rule auto. If neither is set, both
  // attributes stay undefined.
  const rule = lineHeightRule ?? format.__docxStyleLineHeightRule
  return tag('w:spacing', {
    'w:before': units(format.spaceBeforePt),
    'w:beforeLines': format.__spaceBeforeLines,
    'w:beforeAutospacing': auto(format.autoSpaceBefore),
    'w:after': units(format.spaceAfterPt),
    'w:afterLines': format.__spaceAfterLines,
    'w:afterAutospacing': auto(format.autoSpaceAfter),
    'w:line': rule ? units(rule.pt) : units(format.lineSpacing, 240),
    'w:lineRule': rule?.rule ?? (format.lineSpacing === undefined ? undefined : 'auto'),
  })
}

/**
 * Alignments that aren't listed are written under their own name.
 */
const ALIGNMENTS: Readonly<Record<string, string>> = { justify: 'both' }

/**
 * In a right-to-left paragraph the file's left means the side where lines start, which is the
 * right one. So the two are swapped: left in the model is written as right, while center and both
 * stay.
 */
function writeAlignment({ alignment, rightToLeft }: ParagraphFormat): string {
  if (alignment === undefined) return ''
  const written = ALIGNMENTS[alignment] ?? alignment
  if (!rightToLeft) return valueTag('w:jc', written)
  return valueTag('w:jc', written === 'left' ? 'right' : written === 'right' ? 'left' : written)
}

/** The indents that a paragraph states itself: those of its list follow from the list. */
function ownIndents({ format, listId, listLevel }: ParagraphProperties, lists: ListSheet) {
  // Without a list nothing is given, so every indent counts as the paragraph's own.
  const given = listId === undefined ? {} : listFormat(lists.definition(listId), listLevel ?? 0)
  // If the list level gives 36 points, a paragraph at 36 yields undefined and one at 54 yields 54.
  const own = (key: 'leftIndentPt' | 'firstLineIndentPt') => (format[key] === given[key] ? undefined : format[key])
  const { rightIndentPt, __leftIndentChars, __rightIndentChars, __firstLineIndentChars } = format
  return {
    left: own('leftIndentPt'),
    right: rightIndentPt,
    first: own('firstLineIndentPt'),
    leftChars: __leftIndentChars,
    rightChars: __rightIndentChars,
    firstChars: __firstLineIndentChars,
  }
}

function writeIndents(properties: ParagraphProperties, lists: ListSheet): string {
  const { left, right, first, leftChars, rightChars, firstChars } = ownIndents(properties, lists)
  // The model has one signed number where the file has two attributes: -18 is written as w:hanging
  // for 18, and 18 as w:firstLine. Points and characters are decided separately, since either may
  // be missing.
  const hangs = first !== undefined && first < 0
  const hangsInChars = firstChars !== undefined && firstChars < 0
  // Indents in characters are written in hundredths, so 1.5 becomes 150.
  const hundredths = (value: number | undefined) => (value === undefined ? undefined : Math.round(value * 100))
  return tag('w:ind', {
    'w:leftChars': hundredths(leftChars),
    'w:left': units(left),
    'w:rightChars': hundredths(rightChars),
    'w:right': units(right),
    'w:hangingChars': hangsInChars ? hundredths(-firstChars) : undefined,
    'w:hanging': hangs ? units(-first) : undefined,
    'w:firstLineChars': hangsInChars ? undefined : hundredths(firstChars),
    'w:firstLine': hangs ? undefined : units(first),
  })
}

/** A level without a list takes the paragraph out of its style's list. */
const listOf = ({ listId, listLevel, format }: ParagraphProperties) =>
  listId === undefined && format.listLevel !== undefined && format.listType === undefined ? ['0'] : [listId, listLevel]

/** The rules for one document: its lists say which indents paragraphs need not repeat. */
export function paragraphRules(lists: ListSheet): PropertyRules<ParagraphProperties> {
  const properties: Property<ParagraphProperties>[] = [
    { names: ['w:pStyle'], of: ({ styleId }) => styleId, write: ({ styleId }) => valueTag('w:pStyle', styleId) },
    ...switches.map(([key, name]): Property<ParagraphProperties> => ({
      names: [name],
      of: ({ format }) => format[key],
      write: ({ format }) => toggle(name, format[key]),
    })),
    {
      names: ['w:numPr'],
      of: listOf,
      write(value) {
        // For a paragraph taken out of its style's list this is the id 0 without a level, written
        // as level 0 of list 0, which stands for no list. With neither a list nor such a level,
        // the id is undefined and nothing is written.
        const [id, level] = listOf(value)
        return id === undefined ? '' : `<w:numPr>${valueTag('w:ilvl', level ?? 0)}${valueTag('w:numId', id)}</w:numPr>`
      },
    },
    {
      names: ['w:framePr'],
      of: ({ __frame }) => __frame,
      write: ({ __frame }) => (__frame ? tag('w:framePr', __frame) : ''),
    },
    {
      names: ['w:pBdr'],
      // Both are needed, as the writer falls back from the borders to the preset.
      of: ({ format, __paragraphBorders }) => [format.borderPreset, __paragraphBorders],
      write: writeBorders,
    },
    {
      names: ['w:shd'],
      of: ({ format }) => format.shading,
      write: ({ format }) => ground(format.shading),
    },
    {
      names: ['w:tabs'],
      of: ({ format }) => format.tabStops,
      write({ format }) {
        // An empty list of stops is written like a missing one, without an element.
        if (!format.tabStops?.length) return ''
        const stops = format.tabStops.map((stop) =>
          tag('w:tab', { 'w:val': stop.alignment, 'w:leader': stop.leader, 'w:pos': units(stop.positionPt) }),
        )
        return `<w:tabs>${stops.join('')}</w:tabs>`
      },
    },
    {
      names: ['w:spacing'],
      // These are all the fields that writeSpacing reads; one that is added there belongs here
      // too.
      of: ({ format, lineHeightRule }) => [
        format.spaceBeforePt,
        format.__spaceBeforeLines,
        format.autoSpaceBefore,
        format.spaceAfterPt,
        format.__spaceAfterLines,
        format.autoSpaceAfter,
        format.lineSpacing,
        format.__docxStyleLineHeightRule,
        lineHeightRule,
      ],
      write: writeSpacing,
    },
    {
      names: ['w:ind'],
      // Files may repeat the indents of the list: those go when the paragraph changes its level or leaves the list.
      of: (value) => [ownIndents(value, lists), value.format.leftIndentPt, value.format.firstLineIndentPt],
      // Say a paragraph moves from a level with 36 points to one with 72 and its indent goes
      // along. Its own left indent is undefined before and after, so the plain value above is what
      // shows the change, and the 36 repeated in the file can go.
      write: (value) => writeIndents(value, lists),
    },
    {
      names: ['w:jc'],
      // The direction belongs here because it decides which side is written: turning it around
      // changes w:jc although the alignment stays.
      of: ({ format }) => [format.alignment, format.rightToLeft],
      write: ({ format }) => writeAlignment(format),
    },
    {
      names: ['w:outlineLvl'],
      of: ({ outlineLevel }) => outlineLevel,
      write: ({ outlineLevel }) => valueTag('w:outlineLvl', outlineLevel),
    },
  ]
  // The three names in left have no rule above, and they close the order as well.
  return { properties, order: ORDER, left: ['w:rPr', 'w:sectPr', 'w:pPrChange'] }
}
