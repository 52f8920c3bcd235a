/*
 * Carries out the actions that change text on slides: rewriting, styling, inserting, deleting and
 * replacing it, and fitting the text to its box or the box to its text. Style actions become a
 * record of fields in which null stands for cleared; styledRun applies it to runs and
 * withParagraphStyle to paragraphs, and both end in withFields with the deck's theme. What a text
 * inherits is looked up by level, in the layout of its placeholder first and then in the master.
 * Edits by offset run from the end of the text to its start, so that offsets still to be used stay
 * right. Replacing and fitting read edit.facts.measurement, which has to be filled before they
 * run; without it they change nothing.
 */
import { isEqual } from '@/schema'
import { isEastAsianFamily, widthEstimate } from '@/text/fonts'
import { KernelFailure } from '@/kernels/frame'
import {
  type EditorActions,
  type PptxDocument,
  type PptxLayout,
  type PptxElement,
  type PptxParagraph,
  type PptxParagraphStyle,
  type PptxRun,
  type PptxRunStyle,
  type PptxTextAlign,
  type PptxTextElement,
  isLinked,
  lineReductionAt,
  paragraphText,
} from '@/presentation/model'
import type { DeckEdit } from '../edit/deck-edit'
import { plainRunStyle } from '../edit/deck-styles'
import { changeRuns, deleteRange, insertText, joinedRuns, rewriteText, styleAt } from '../edit/text'
import { withFields } from '../edit/themed'
import { type ActionTable, styleFields } from './action'

type Fields = Readonly<Record<string, unknown>>

/**
 * Finds an element for actions that need offsets into one text. It throws for any other type,
 * tables included, and checks the lock against text edits before the caller changes anything.
 */
export function textElement(edit: DeckEdit, slideId: string, elementId: string): PptxTextElement {
  const element = edit.element(slideId, elementId)
  if (element.type !== 'text') {
    throw new KernelFailure('InvalidAction', `The element "${elementId}" holds no text that can be edited.`)
  }
  edit.checkLocks([element], 'noTextEdit')
  return element
}

/** Links to slides say that they jump there. */
export function withJump(fields: Fields): Record<string, unknown> {
  const { hyperlink, hyperlinkAction } = fields
  // A target counts as a slide when it is a non-empty string without a scheme in front. "slide-2"
  // gets the jump action, while "https:" or "mailto:" targets, null and the empty string do not.
  // An action that was given stays.
  const isSlide = typeof hyperlink === 'string' && hyperlink !== '' && !/^[a-z][a-z\d+.-]*:/i.test(hyperlink)
  return { ...fields, ...(isSlide && !hyperlinkAction && { hyperlinkAction: 'ppaction://hlinksldjump' }) }
}

/** Chinese, Japanese and Korean letters go by a font of their own. It follows a chosen font that has such letters. */
function withEastAsianFont(fields: Fields, usual: PptxRunStyle): Fields {
  const { fontFamily: family } = fields
  // An East Asian font named by the caller wins, even if it is null, because the test is for the
  // key and not for its value.
  if (family === undefined || 'eastAsianFontFamily' in fields) return fields
  if (typeof family === 'string' && !family.startsWith('+')) {
    // A Latin font leaves the East Asian one alone, so a run with both scripts keeps its other
    // font.
    return isEastAsianFamily(family) ? { ...fields, eastAsianFontFamily: family } : fields
  }
  // A cleared family, or one that starts with "+", puts the East Asian font back to the usual one.
  // The theme reference comes before the resolved name, so that the run still follows the theme.
  return { ...fields, eastAsianFontFamily: usual.themeRefs?.eastAsianFontFamily ?? usual.eastAsianFontFamily ?? null }
}

/** Links bring the theme's colour and an underline, and take them away again. */
function withLinkLook(fields: Fields, before: PptxRunStyle, usual: PptxRunStyle): Fields {
  // Fields that don't speak of links must not touch the colour or underline of a run that is a
  // link already.
  if (!('hyperlink' in fields) && !('hyperlinkAction' in fields)) return fields
  const isLink = Boolean(fields.hyperlink ?? fields.hyperlinkAction)
  const wasLink = isLinked(before)
  const nameOf = (style: PptxRunStyle) => style.themeRefs?.color ?? style.color
  if (isLink && !wasLink) {
    // Only a colour that differs from the usual one is worth keeping for the day the link goes.
    // The names compared are theme references where there are any, so two references that differ
    // count as different even if they resolve to one colour.
    const isOwn = before.color !== undefined && nameOf(before) !== nameOf(usual)
    const look = { color: 'theme:hlink', underline: true, underlineStyle: 'solid' }
    // The given fields come last, so a colour or underline set in the same action beats the look
    // of a link.
    return { ...look, ...(isOwn && { unlinkedColor: nameOf(before) }), ...fields }
  }
  // A link that gets another target keeps its look, and a run that was no link has nothing to take
  // away.
  if (isLink || !wasLink) return fields
  // The look goes only if the run still has the theme's link colour. It then gets the colour kept
  // in unlinkedColor, or else the usual one. A link that was coloured by hand keeps its colour,
  // and loses just the explicit "no underline" that had a meaning only for links.
  const look =
    before.themeRefs?.color === 'theme:hlink'
      ? {
          color: before.themeRefs?.unlinkedColor ?? before.unlinkedColor ?? nameOf(usual) ?? null,
          underline: null,
          underlineStyle: null,
        }
      : before.underline === false && { underline: null }
  return { ...look, hyperlinkAction: null, hyperlinkTooltip: null, ...fields }
}

/**
 * Applies fields to one run. The given fields are first widened by what they bring with them
 * (jump, East Asian font, look of a link), then made consistent with each other, and then handed
 * to withFields. The usual style is what the text has without formatting of its own.
 */
export function styledRun<T extends PptxRunStyle>(
  run: T,
  fields: Fields,
  deck: PptxDocument,
  usual: PptxRunStyle = {},
): T {
  // The inner steps run first: withLinkLook compares the run as it was with the usual style, and
  // its result is a fresh object that the lines below may write to.
  const wanted: Record<string, unknown> = { ...withLinkLook(withEastAsianFont(withJump(fields), usual), run, usual) }
  // An underline needs a style. One that the run has already is kept, so underlining a wavy run
  // again doesn't make it solid.
  if (wanted.underline === true && wanted.underlineStyle === undefined && !run.underlineStyle) {
    wanted.underlineStyle = 'solid'
  }
  // Underline and its style move together: switching the line off clears the style, and choosing a
  // style switches the line on.
  if (wanted.underline === false) wanted.underlineStyle = null
  else if (wanted.underlineStyle) wanted.underline = true
  const outline = wanted.outline as PptxRunStyle['outline'] | null
  // A line needs a colour to be one.
  if (outline && !outline.color) wanted.outline = { ...outline, color: run.outline?.color ?? run.color ?? '#000000' }
  // One colour takes the place of a gradient.
  if (wanted.color && !('fillGradient' in wanted)) wanted.fillGradient = null
  // This has to be read before the loop below, which turns false into null and so loses the
  // difference between "no underline" and "not set".
  const hasNoLine = wanted.underline === false
  for (const [name, value] of Object.entries(wanted)) if (value === false || value === 'none') wanted[name] = null
  const styled = withFields(run, wanted, deck.theme)
  // Links have an underline unless they say otherwise.
  return hasNoLine && isLinked(styled) ? { ...styled, underline: false } : styled
}

/**
 * Styles all runs of a paragraph and joins the result. A paragraph without runs has no letters to
 * carry the style, so it gets an endRunStyle even if it had none; otherwise the choice would be
 * lost on an empty line.
 */
const styledParagraph = (
  paragraph: PptxParagraph,
  fields: Fields,
  deck: PptxDocument,
  usual?: PptxRunStyle,
): PptxParagraph => ({
  ...paragraph,
  runs: joinedRuns(paragraph.runs.map((run) => styledRun(run, fields, deck, usual))),
  ...((paragraph.endRunStyle ?? paragraph.runs.length === 0) && {
    endRunStyle: styledRun(paragraph.endRunStyle ?? usual ?? {}, fields, deck, usual),
  }),
})

const ALIGNMENTS: Readonly<Record<string, PptxTextAlign>> = { left: 'l', center: 'ctr', right: 'r', justify: 'just' }

/** The styles of the levels of a text by its placeholder's layout, or by the master. */
function levelStyle(deck: PptxDocument, slideId: string, element: PptxElement, level: number) {
  // An unknown slide is no error: the layout and master path are then undefined, and levelStyleIn
  // falls back to the first master.
  const slide = deck.slides.find(({ id }) => id === slideId)
  return levelStyleIn(
    deck,
    deck.layouts?.find(({ id }) => id === slide?.layoutId),
    element,
    level,
    slide?.masterPath,
  )
}

/** The same for a placeholder on slides with a layout. */
export function levelStyleIn(
  deck: PptxDocument,
  layout: PptxLayout | undefined,
  { placeholder }: PptxElement,
  level: number,
  masterPath = layout?.masterId,
): { readonly paragraph?: Partial<PptxParagraphStyle>; readonly run?: PptxRunStyle } | undefined {
  // The first text placeholder of the layout that shares the index or the type is taken, so the
  // order of the layout's elements decides when several fit.
  const source = layout?.elements.find(
    (one) =>
      one.type === 'text' &&
      one.placeholder &&
      placeholder &&
      (one.placeholder.idx === placeholder.idx || one.placeholder.type === placeholder.type),
  )
  const paragraph = source?.type === 'text' ? source.paragraphs.find((one) => (one.level ?? 0) === level) : undefined
  const own = layout?.levelStyles?.find(
    ({ phType, idx }) => phType === source?.placeholder?.type && idx === source.placeholder.idx,
  )
  // A sample paragraph on the wanted level comes first. Its run gives the letters' style, while
  // the listed level style, if there is one, is preferred for the paragraph itself.
  if (paragraph)
    return { paragraph: own?.paragraphs[level] ?? paragraph, run: paragraph.runs[0] ?? paragraph.endRunStyle }
  if (own) return { paragraph: own.paragraphs[level], run: own.runs[level] }
  // The last resort is the master's text styles: title styles for the two title types, body styles
  // for other placeholders, and "other" for elements that are no placeholder.
  const master = deck.masters?.find(({ id }) => id === masterPath) ?? deck.masters?.[0]
  const isTitle = placeholder?.type === 'title' || placeholder?.type === 'ctrTitle'
  return master?.textStyles?.[isTitle ? 'title' : placeholder ? 'body' : 'other'][level]
}

/** What is cleared shows what it inherits. */
function withInherited(fields: Fields, inherited: PptxRunStyle | undefined): Fields {
  // A null is replaced only where something is inherited. With an inherited size of 24, clearing
  // fontSize sets 24; with none, the null goes on and clears the field. Theme references are
  // preferred over resolved values.
  const cleared = Object.entries(fields).flatMap(([name, value]) => {
    const below = inherited?.themeRefs?.[name] ?? inherited?.[name as keyof PptxRunStyle]
    return value === null && below !== undefined ? [[name, below] as const] : []
  })
  return cleared.length === 0 ? fields : { ...fields, ...Object.fromEntries(cleared) }
}

/** The look of a paragraph's text before anybody formatted it. */
function inheritedRun(deck: PptxDocument, slideId: string, element: PptxElement, level = 0): PptxRunStyle | undefined {
  if (element.type !== 'text') return undefined
  const { placeholder, fill, defaultRunStyle: own } = element
  // A placeholder asks its layout or master for the level, and falls back on its own default
  // style. Other texts don't depend on the level and start from the deck's plain style.
  if (placeholder) return levelStyle(deck, slideId, element, level)?.run ?? own
  const plain = plainRunStyle(deck)
  // Filled shapes bring a colour of their own for text.
  return fill && own ? { ...plain, color: own.color, themeRefs: { ...plain.themeRefs, ...own.themeRefs } } : plain
}

const LEVELLED = ['fontSize', 'color', 'bold', 'italic', 'fontFamily'] as const

/** A paragraph on another level takes over what its text inherits there, but for what was set on the text itself. */
function relevelled(
  paragraph: PptxParagraph,
  old: PptxRunStyle | undefined,
  next: PptxRunStyle | undefined,
  deck: PptxDocument,
): PptxParagraph {
  // Without both looks it can't be told what was inherited, so the paragraph stays as it is.
  if (!old || !next) return paragraph
  const restyled = <T extends PptxRunStyle>(run: T): T => {
    // A value equal to the old level's counts as inherited. If the levels have sizes 28 and 24, a
    // run of 28 becomes 24, while a run of 40 was set by hand and stays. Fields that are the same
    // on both levels are skipped.
    const names = LEVELLED.filter((name) => run[name] === old[name] && old[name] !== next[name])
    if (names.length === 0) return run
    const fields = names.map((name) => [name, next.themeRefs?.[name] ?? next[name] ?? null])
    return withFields(run, Object.fromEntries(fields), deck.theme)
  }
  return {
    ...paragraph,
    runs: paragraph.runs.map(restyled),
    ...(paragraph.endRunStyle && { endRunStyle: restyled(paragraph.endRunStyle) }),
  }
}

const MARK_LOOKS = ['bulletSize', 'bulletColor', 'bulletFontFamily'] as const
const SPACES = ['spaceBefore', 'spaceAfter', 'lineSpacing'] as const

/** The marks and spaces that a paragraph inherits are those of its level; others were set on it and stay. */
function remarked(
  paragraph: PptxParagraph,
  old: Partial<PptxParagraphStyle> = {},
  next: Partial<PptxParagraphStyle> = {},
  deck: PptxDocument,
): PptxParagraph {
  // The marks go together or not at all: if one of these fields differs from the old level, the
  // whole bullet was set on the paragraph and stays. Spaces are judged one by one, so an own
  // lineSpacing doesn't hold back spaceBefore.
  const marks = [...BULLET_FIELDS, ...MARK_LOOKS]
  const isSame = (name: keyof PptxParagraphStyle) => isEqual(paragraph[name], old[name])
  const names = [...(marks.every(isSame) ? marks : []), ...SPACES.filter(isSame)].filter(
    (name) => !isEqual(old[name], next[name]),
  )
  const fields = names.map((name) => [name, next.themeRefs?.[name] ?? next[name] ?? null])
  return withFields(paragraph, Object.fromEntries(fields), deck.theme)
}

const LEVEL_FIELDS = ['marginLeft', 'indent'] as const
const BULLET_FIELDS = ['bullet', 'bulletChar', 'autoNumber', 'autoNumberStart', 'bulletImage'] as const

/**
 * Centred and justified text has no entry here, so turning the direction leaves it as it is.
 */
const OTHER_SIDE: Readonly<Record<string, string>> = { l: 'r', r: 'l' }

/** What is set on a paragraph. One that is turned round keeps to the side where its lines begin, or end. */
export function withMirroredSide({ rtl = false, align = 'l' }: PptxParagraph, fields: Fields): Fields {
  // Null for rtl counts as left to right. Turning a paragraph without an alignment to right to
  // left gives "r", and turning it back gives "l". An alignment in the same action wins.
  const isTurned = fields.rtl !== undefined && (fields.rtl ?? false) !== rtl
  return isTurned && fields.align === undefined && OTHER_SIDE[align] ? { ...fields, align: OTHER_SIDE[align] } : fields
}

/**
 * Applies fields to one paragraph and fills in what they imply: margins for a level, room and look
 * for a bullet, the clearing of rival bullet kinds. The order counts, as the bullet steps read the
 * margins that the level step has written. The inherited function gives the paragraph style of a
 * level; by default there is none.
 */
export function withParagraphStyle(
  paragraph: PptxParagraph,
  given: Fields,
  deck: PptxDocument,
  inherited: Inherited = () => undefined,
): PptxParagraph {
  const fields: Record<string, unknown> = { ...given }
  if (typeof fields.align === 'string') fields.align = ALIGNMENTS[fields.align] ?? fields.align
  // Left is the default, so it is cleared instead of stored, as level 0 is below.
  if (fields.align === 'l') fields.align = null
  // A new level brings its own place unless a margin was given. If the paragraph's indents match
  // its present level, the new level's are taken, and null where that level has none. If they
  // differ, or no style is known, it moves by 48 for each level: a margin of 40 on level 0 becomes
  // 136 on level 2.
  if (fields.level !== undefined && fields.marginLeft === undefined) {
    const level = Number(fields.level ?? 0)
    const style = hasOwnIndent(paragraph, inherited) ? undefined : inherited(level)
    for (const name of LEVEL_FIELDS)
      fields[name] = style?.[name] ?? (style ? null : levelIndent(name, level, paragraph))
  }
  if (fields.level === 0) fields.level = null
  // A bare "true" needs a mark to show. A paragraph that has a bullet already keeps its own kind.
  if (fields.bullet === true && !fields.bulletChar && !fields.autoNumber && !paragraph.bullet) fields.bulletChar = '•'
  if (fields.bulletChar || fields.autoNumber) {
    // A paragraph has one kind of mark, so choosing a character clears number and image, and the
    // other way round, save for fields named in the action.
    for (const name of BULLET_FIELDS) if (!(name in fields)) fields[name] = null
    fields.bullet = true
    const usual = inherited(Number(fields.level ?? paragraph.level ?? 0))
    // A mark needs room.
    if (given.marginLeft === undefined) {
      const isMoved = fields.marginLeft !== undefined
      // The level step may have moved the paragraph already, and then its new margins count
      // instead of the old ones.
      const place = isMoved ? { marginLeft: Number(fields.marginLeft), indent: Number(fields.indent) } : paragraph
      // The layout's margins are used if that level has a bullet and a margin, else 30 with the
      // first line hanging back by 30. They apply only to a paragraph without a left margin;
      // hangingFor then sees the result and may widen it for numbers.
      const { marginLeft = 30, indent = -30 } = usual?.bullet && usual.marginLeft ? usual : {}
      const room = place.marginLeft ? {} : { marginLeft, indent }
      Object.assign(fields, room, hangingFor({ ...paragraph, ...place, ...room }, fields, usual))
    }
    // Lists of a layout have marks of one look.
    if (!paragraph.bullet && usual?.bullet) {
      const { bulletSize, bulletColor, bulletFontFamily, themeRefs } = usual
      // The fields are spread last, so a size, colour or font chosen in the action beats the
      // layout's.
      Object.assign(fields, {
        bulletSize,
        bulletColor: themeRefs?.bulletColor ?? bulletColor,
        bulletFontFamily: themeRefs?.bulletFontFamily ?? bulletFontFamily,
        ...fields,
      })
    }
    // In symbol fonts letters are other marks.
    if (fields.bulletChar !== usual?.bulletChar && !('bulletFontFamily' in given)) fields.bulletFontFamily = null
  }
  if (fields.bullet === false || fields.bullet === null) {
    for (const name of BULLET_FIELDS) fields[name] = null
    const { marginLeft, indent } = { ...paragraph, ...fields } as PptxParagraph
    // Without its mark a hanging first line would stick out, so the text moves to where the mark
    // stood: margin 78 with indent -30 becomes margin 48, and 30 with -30 becomes no margin at
    // all. A margin given in the action is left alone.
    if (given.marginLeft === undefined && (indent ?? 0) < 0) {
      const left = (marginLeft ?? 0) + (indent ?? 0)
      Object.assign(fields, { marginLeft: left > 0 ? left : null, indent: null })
    }
  }
  // Off, zero and empty all mean "not set" here, so they are cleared and the paragraph carries no
  // needless fields.
  for (const [name, value] of Object.entries(fields)) {
    if (value === false || value === 0 || (Array.isArray(value) && value.length === 0)) fields[name] = null
  }
  return withFields(paragraph, fields, deck.theme)
}

type Inherited = (level: number) => Partial<PptxParagraphStyle> | undefined

/** The room that a mark gets in place of one of another kind: numbers need more than dots. */
function hangingFor(
  { marginLeft = 0, indent = 0, autoNumber, runs: [first], endRunStyle }: PptxParagraph,
  fields: Fields,
  usual: Partial<PptxParagraphStyle> | undefined,
): Fields {
  // Only a change between numbers and other marks needs new room. Here autoNumber is the
  // paragraph's kind so far, and the one in fields is the new kind.
  if (Boolean(autoNumber) === Boolean(fields.autoNumber)) return {}
  const start = marginLeft + indent
  if (autoNumber) {
    // Going back from numbers, the layout's margins return only if the mark stands where the
    // layout puts it, within one pixel. A list moved by hand keeps its place.
    const isUsual = usual?.bullet && Math.abs((usual.marginLeft ?? 0) + (usual.indent ?? 0) - start) < 1
    return isUsual ? { marginLeft: usual.marginLeft, indent: usual.indent } : {}
  }
  const { fontSize = 18, fontFamily } = first ?? endRunStyle ?? {}
  // Room for a two-digit number in the first run's font. At size 18 and an estimated width of 1.3
  // this gives 18 × 1.3 × 1.467, so 34 pixels. An indent of -30 is then widened to -34 and the
  // margin grows with it, so that the mark itself doesn't move.
  const needed = Math.round(fontSize * widthEstimate('10.', fontFamily) * NUMBER_ROOM)
  return indent < 0 && -indent < needed ? { marginLeft: start + needed, indent: -needed } : {}
}

/** Pixels for each point of the letters, and a little air behind the full stop. */
const NUMBER_ROOM = (4 / 3) * 1.1

/** Many decks indent their paragraphs themselves, whatever the layout says. */
const hasOwnIndent = (paragraph: PptxParagraph, inherited: Inherited): boolean =>
  LEVEL_FIELDS.some((name) => (paragraph[name] ?? 0) !== (inherited(paragraph.level ?? 0)?.[name] ?? 0))

/** The paragraph as the nearest one of the same text looks that is on its level: its bullet, place and size. */
function likeNeighbour(
  paragraph: PptxParagraph,
  all: readonly PptxParagraph[],
  index: number,
): PptxParagraph | undefined {
  // A heading is no example for the items below it.
  const isItem = ({ bullet, bulletChar, autoNumber }: PptxParagraph) => Boolean(bullet ?? bulletChar ?? autoNumber)
  // The paragraph's own index is left out, as the list still holds its old form there.
  const isOnLevel = (one: PptxParagraph, at: number) =>
    at !== index && one.level === paragraph.level && isItem(one) === isItem(paragraph)
  // The closest fitting paragraph above wins; if there is none above, the first one below is
  // taken.
  const found = all.findLast((one, at) => at < index && isOnLevel(one, at)) ?? all.find(isOnLevel)
  if (!found) return undefined
  // The neighbour gives its format and the font size of its first run. Its texts, end style and
  // anchors belong to it alone and must not be copied.
  const { runs: _, endRunStyle: end, anchors: __, ...format } = found
  const { fontSize } = found.runs[0] ?? end ?? {}
  const sized = <T extends PptxRunStyle>(run: T): T => (fontSize === undefined ? run : { ...run, fontSize })
  return {
    ...format,
    ...(paragraph.anchors && { anchors: paragraph.anchors }),
    runs: paragraph.runs.map(sized),
    ...(paragraph.endRunStyle && { endRunStyle: sized(paragraph.endRunStyle) }),
  }
}

/** Without a layout to ask, each level stands 48 pixels further in. */
const levelIndent = (name: 'marginLeft' | 'indent', level: number, paragraph: PptxParagraph) =>
  name === 'marginLeft'
    ? Math.max(0, (paragraph.marginLeft ?? 0) + (level - (paragraph.level ?? 0)) * 48)
    : (paragraph.indent ?? null)

/**
 * Runs a change over each paragraph of a text or table and returns a new element; other elements
 * come back untouched. Cells are visited row by row, an order on which the counter in
 * updateParagraphStyle relies.
 */
function changeTexts(element: PptxElement, change: (paragraph: PptxParagraph) => PptxParagraph): PptxElement {
  if (element.type === 'text') return { ...element, paragraphs: element.paragraphs.map(change) }
  if (element.type !== 'table') return element
  const rows = element.rows.map((row) => ({
    ...row,
    cells: row.cells.map((cell) => ({ ...cell, text: cell.text.map(change) })),
  }))
  return { ...element, rows }
}

/**
 * One element's share of a replacement, as found by measurement. Start and end are offsets in the
 * paragraph before any hit is replaced. If cells are present, the hits are not looked at.
 */
interface MeasuredReplacement {
  readonly slideId: string
  readonly elementId: string
  readonly paragraphs: readonly {
    readonly paragraphIndex: number
    readonly hits: readonly { readonly start: number; readonly end: number; readonly replacement: string }[]
  }[]
  /** New texts of a table's cells. */
  readonly cells?: readonly { readonly rowIndex: number; readonly columnIndex: number; readonly text: string }[]
}

function checkedPosition(element: PptxTextElement, paragraphIndex: number, offset: number) {
  const paragraph = element.paragraphs[paragraphIndex]
  // The offset just behind the last letter is valid: in "abc" 3 passes and 4 throws.
  if (!paragraph || offset > paragraphText(paragraph).length) {
    throw new KernelFailure('RangeError', `The text of "${element.id}" has no position ${paragraphIndex}:${offset}.`)
  }
  return { paragraph: paragraphIndex, offset }
}

interface Stretch {
  readonly paragraphIndex: number
  readonly startOffset: number
  readonly endOffset: number
}

/** Stretches of a text from its end on, none of which covers a letter of another. */
function checkedStretches(element: PptxTextElement, ranges: readonly Stretch[]): readonly Stretch[] {
  const stretches: Stretch[] = []
  for (const range of ranges.toSorted((a, b) => a.paragraphIndex - b.paragraphIndex || a.startOffset - b.startOffset)) {
    const { paragraphIndex, startOffset, endOffset } = range
    checkedPosition(element, paragraphIndex, startOffset)
    if (endOffset < startOffset) {
      throw new KernelFailure('RangeError', `A range can’t end before it begins: from ${startOffset} to ${endOffset}.`)
    }
    const last = stretches.at(-1)
    // Stretches that overlap or touch become one: 0 to 4 and 3 to 7 give 0 to 7. Otherwise a
    // deletion would take the shared letters twice. Sorting first means that comparing with the
    // last stretch is enough.
    if (last?.paragraphIndex === paragraphIndex && last.endOffset >= startOffset) {
      stretches[stretches.length - 1] = { ...last, endOffset: Math.max(last.endOffset, endOffset) }
    } else stretches.push(range)
  }
  // Callers edit in this order, so a deletion never shifts the offsets of a stretch that is still
  // to come.
  return stretches.toReversed()
}

/** A paragraph with another style. On another level of its text it looks as paragraphs do there. */
function restyledParagraph(
  deck: PptxDocument,
  slideId: string,
  element: PptxElement,
  paragraph: PptxParagraph,
  fields: Fields,
  index: number,
): PptxParagraph {
  const inherited = (level: number) => levelStyle(deck, slideId, element, level)?.paragraph
  const next = withParagraphStyle(paragraph, withMirroredSide(paragraph, fields), deck, inherited)
  if (next.level === paragraph.level) return next
  // If the text ignores the layout's indents, the layout is no guide to the new level either, so
  // the paragraph copies a neighbour that is on it. Tables pass no neighbours and go on below.
  if (hasOwnIndent(paragraph, inherited)) {
    const all = element.type === 'text' ? element.paragraphs : []
    const like = likeNeighbour(next, all, index)
    if (like) return like
  }
  if (!element.placeholder) return next
  // The looks of the old and the new level are both needed, because only values that match the old
  // one may be replaced.
  const [old, now] = [paragraph, next].map(({ level }) => inheritedRun(deck, slideId, element, level))
  const marked = remarked(next, inherited(paragraph.level ?? 0), inherited(next.level ?? 0), deck)
  return relevelled(marked, old, now, deck)
}

/** Paragraphs as an action brings them: with whole styles, and their colours resolved. */
export function givenParagraphs(
  paragraphs: readonly PptxParagraph[],
  deck: PptxDocument,
  base: Partial<PptxTextElement> = {},
  onLevel = (paragraph: PptxParagraph, _level: number) => paragraph,
): readonly PptxParagraph[] {
  const usual = base.defaultRunStyle ?? {}
  const [first] = base.paragraphs ?? []
  // The element's first paragraph is the model for the new ones. Its runs, end style and anchors
  // are taken off, as they belong to its old text.
  const { runs: _, endRunStyle: __, anchors: ___, ...format } = first ?? { runs: [] }
  return paragraphs.map(({ runs, endRunStyle, ...fields }) => {
    // The look of the first run lies over the default style. Formula and field data are dropped,
    // or each new run would become the same formula or field.
    const { math: _math, fieldType: _type, fieldId: _id, ...style }: PptxRun = { ...usual, ...first?.runs[0], text: '' }
    const sample = { ...format, runs: [style] }
    // The model moves to the paragraph's level before the given fields are applied. When these
    // name the level again below, the distance is zero and no second step of 48 is added.
    const { runs: looks, ...place } = fields.level === undefined ? sample : onLevel(sample, fields.level)
    const { text: _text, ...plain } = looks[0]!
    const paragraph = withParagraphStyle({ ...place, runs: [] }, fields, deck)
    return {
      ...paragraph,
      runs: runs.flatMap(({ text, ...own }) => {
        const styled: PptxRun = styledRun<PptxRun>({ ...plain, text }, own, deck, usual)
        // Formulas and fields stay whole; cutting their text up would repeat them in each piece.
        if (styled.math ?? styled.fieldType) return [styled]
        // The group in the pattern keeps the separators, so tabs and line breaks become runs of
        // their own: "a\tb" gives "a", "\t" and "b". A vertical tab is turned into a newline.
        return text
          .split(/([\t\n\v])/)
          .filter(Boolean)
          .map((piece) => ({ ...styled, text: piece === '\v' ? '\n' : piece }))
      }),
      ...(runs.length === 0 && { endRunStyle: styledRun(endRunStyle ?? plain, {}, deck) }),
    }
  })
}

/**
 * Builds the element with its new text from one of three sources, in this order: paragraphs that
 * bring their looks are taken as they are, paragraphs without looks borrow those of the element,
 * and plain text goes through rewriteText.
 */
export function rewrittenText(
  element: PptxTextElement,
  {
    slideId,
    text,
    paragraphs,
    caret,
    hasLooks,
  }: Pick<EditorActions['rewriteSlideText'], 'slideId' | 'text' | 'paragraphs' | 'caret' | 'hasLooks'>,
  deck: PptxDocument,
): PptxTextElement {
  if (paragraphs && hasLooks) return { ...element, paragraphs }
  if (paragraphs) {
    // The index is 0 because the model that comes in here is made from the element's first
    // paragraph.
    const onLevel = (paragraph: PptxParagraph, level: number) =>
      restyledParagraph(deck, slideId, element, paragraph, { level }, 0)
    return { ...element, paragraphs: givenParagraphs(paragraphs, deck, element, onLevel) }
  }
  // The empty string is a valid text and empties the element; only a missing one is an error.
  if (text === undefined) {
    throw new KernelFailure('InvalidAction', 'Rewriting a text needs its new text or paragraphs.')
  }
  return { ...element, paragraphs: rewriteText(element.paragraphs, text, element.defaultRunStyle, caret) }
}

export const textActions: ActionTable = {
  rewriteSlideText(edit, action) {
    const element = textElement(edit, action.slideId, action.elementId)
    edit.updateElement(action.slideId, element, rewrittenText(element, action, edit.deck))
  },

  updateTextStyle(edit, action) {
    const fields = styleFields(action)
    edit.updateElements(action.slideId, action.elementIds, (element) => {
      const usual = element.type === 'text' ? element.defaultRunStyle : undefined
      // The fields are worked out for each level anew, since a cleared field falls back to a
      // different value on each.
      const fieldsAt = (level?: number) =>
        withInherited(fields, inheritedRun(edit.deck, action.slideId, element, level))
      const next = changeTexts(element, (paragraph) =>
        styledParagraph(paragraph, fieldsAt(paragraph.level), edit.deck, usual),
      )
      // The default style changes too, as insertText and rewriteText are handed it for later
      // edits.
      return next.type === 'text' && next.defaultRunStyle
        ? { ...next, defaultRunStyle: styledRun(next.defaultRunStyle, fieldsAt(), edit.deck, usual) }
        : next
    })
  },

  updateTextRangeStyle(edit, action) {
    const element = textElement(edit, action.slideId, action.elementId)
    const given = styleFields(action, 'ranges')
    let { paragraphs } = element
    for (const { paragraphIndex, startOffset, endOffset } of checkedStretches(element, action.ranges)) {
      const paragraph = paragraphs[paragraphIndex]!
      const { level = 0 } = paragraph
      // On the first level the element's own default style is what cleared fields fall back to;
      // deeper levels ask the layout or master.
      const inherited = level === 0 ? element.defaultRunStyle : inheritedRun(edit.deck, action.slideId, element, level)
      const fields = withInherited(given, inherited)
      const change = (run: PptxRun) => styledRun(run, fields, edit.deck, element.defaultRunStyle)
      // An empty paragraph has no runs to cut at the offsets, so its end style is changed instead.
      const next =
        paragraph.runs.length === 0
          ? styledParagraph(paragraph, fields, edit.deck, element.defaultRunStyle)
          : changeRuns(paragraph, startOffset, endOffset, change)
      paragraphs = paragraphs.with(paragraphIndex, next)
    }
    edit.updateElement(action.slideId, element, { ...element, paragraphs })
  },

  updateParagraphStyle(edit, action) {
    const fields = styleFields(action, 'ranges')
    // Without ranges all paragraphs are meant. With them only the paragraph numbers count, not the
    // offsets.
    const chosen = action.ranges && new Set(action.ranges.map(({ paragraphIndex }) => paragraphIndex))
    edit.updateElements(action.slideId, action.elementIds, (element) => {
      // The counter starts again for each element and must grow before the test below, so that
      // skipped paragraphs are counted too.
      let index = -1
      return changeTexts(element, (paragraph) => {
        index++
        if (chosen && !chosen.has(index)) return paragraph
        return restyledParagraph(edit.deck, action.slideId, element, paragraph, fields, index)
      })
    })
  },

  updateTextBoxFormat(edit, action) {
    const fields: Record<string, unknown> = { ...styleFields(action) }
    for (const [name, value] of Object.entries(fields)) {
      // Horizontal text, one column and anything switched off are the defaults, so they are
      // cleared and not stored.
      if (value === false || (name === 'textDirection' && value === 'horz') || (name === 'columns' && value === 1)) {
        fields[name] = null
      }
    }
    edit.updateElements(action.slideId, action.elementIds, (element) => {
      if (element.type !== 'text') return element
      // Sides that the action doesn't name keep their padding. Null is passed on as it is and
      // clears the padding as a whole.
      const padding = fields.padding ? { ...element.padding, ...(fields.padding as object) } : fields.padding
      return withFields(element, { ...fields, ...('padding' in fields && { padding }) }, edit.deck.theme)
    })
  },

  insertText(edit, { slideId, elementId, paragraphIndex, offset, text }) {
    const element = textElement(edit, slideId, elementId)
    const at = checkedPosition(element, paragraphIndex, offset)
    // The call goes to the imported insertText, not to this method: a method's name is no variable
    // inside it.
    const paragraphs = insertText(element.paragraphs, at, text, element.defaultRunStyle)
    edit.updateElement(slideId, element, { ...element, paragraphs })
  },

  deleteText(edit, { slideId, elementId, ranges }) {
    const element = textElement(edit, slideId, elementId)
    let { paragraphs } = element
    // The stretches come merged and from the end on, so each deletion leaves the offsets of the
    // next ones valid.
    for (const { paragraphIndex: paragraph, startOffset, endOffset } of checkedStretches(element, ranges)) {
      paragraphs = deleteRange(paragraphs, { paragraph, offset: startOffset }, { paragraph, offset: endOffset })
    }
    edit.updateElement(slideId, element, { ...element, paragraphs })
  },

  replaceText(edit) {
    const { replacements = [] } = (edit.facts.measurement ?? {}) as { replacements?: readonly MeasuredReplacement[] }
    for (const { slideId, elementId, paragraphs: hits, cells } of replacements) {
      if (cells) {
        edit.updateElements(slideId, [elementId], (table) => {
          if (table.type !== 'table') return table
          // Rows and their cell lists are copied first, because the loop below writes new cells
          // into them and the table in the deck must stay as it was.
          const rows = table.rows.map((row) => ({ ...row, cells: [...row.cells] }))
          for (const { rowIndex, columnIndex, text } of cells) {
            const cell = rows[rowIndex]!.cells[columnIndex]!
            rows[rowIndex]!.cells[columnIndex] = { ...cell, text: rewriteText(cell.text, text) }
          }
          return { ...table, rows }
        })
        continue
      }
      const element = textElement(edit, slideId, elementId)
      let { paragraphs } = element
      // Hits are replaced from the last to the first, so a longer or shorter replacement can't
      // shift those still to come.
      const places = hits
        .flatMap(({ paragraphIndex, hits: found }) => found.map((hit) => ({ paragraphIndex, ...hit })))
        .sort((a, b) => b.paragraphIndex - a.paragraphIndex || b.start - a.start)
      for (const { paragraphIndex: paragraph, start, end, replacement } of places) {
        // The check uses the element as it was, since the hits were measured on that text.
        checkedPosition(element, paragraph, end)
        // The style of the hit's first letter.
        const style = styleAt(paragraphs[paragraph]!, start + 1, element.defaultRunStyle)
        // The new text goes in behind the hit's first letter, then the rest of the hit is deleted,
        // then that letter. For "a cat" with the hit 2 to 5 and "dog", the text becomes "a
        // cdogat", "a cdog" and "a dog".
        const marked = insertText(paragraphs, { paragraph, offset: start + 1 }, replacement, undefined, style)
        const added = marked.length - paragraphs.length
        const lines = replacement.split('\n')
        // The end of the inserted text. If the replacement has line breaks, the rest of the hit
        // has moved into the last new paragraph, right behind the last line; otherwise it follows
        // in the same paragraph.
        const last = { paragraph: paragraph + added, offset: (added ? 0 : start + 1) + lines.at(-1)!.length }
        const after = deleteRange(marked, last, { paragraph: last.paragraph, offset: last.offset + end - start - 1 })
        paragraphs = deleteRange(after, { paragraph, offset: start }, { paragraph, offset: start + 1 })
      }
      edit.updateElement(slideId, element, { ...element, paragraphs })
    }
  },

  autoFitTextToBox(edit, { slideId, elementIds }) {
    const { elements = {} } = (edit.facts.measurement ?? {}) as {
      elements?: Record<string, { full?: { overflowsY?: boolean; suggestedFontScale?: number } }>
    }
    // Elements that weren't measured stay as they are. Text that fits gets a scale of 100, which
    // also undoes an earlier shrinking; text that overflows gets the suggested scale, with tighter
    // lines if lineReductionAt gives a value for it.
    edit.updateElements(slideId, elementIds, (element) => {
      const full = elements[element.id]?.full
      if (element.type !== 'text' || !full) return element
      if (!full.overflowsY) return { ...element, autoFit: { type: 'normal', fontScale: 100 } }
      const fontScale = full.suggestedFontScale ?? 100
      const closer = lineReductionAt(element, fontScale)
      return {
        ...element,
        autoFit: { type: 'normal', fontScale, ...(closer !== undefined && { lineSpacingReduction: closer }) },
      }
    })
  },

  autoFitBoxToText(edit, { slideId, elementIds }) {
    const { elements = {} } = (edit.facts.measurement ?? {}) as {
      elements?: Record<string, { suggestedHeight?: number; suggestedWidth?: number }>
    }
    for (const element of edit.elements(slideId, elementIds)) {
      if (element.type !== 'text') continue
      // A size that wasn't measured falls back to the present one, so it causes no change below.
      const { suggestedHeight: height = element.height, suggestedWidth: width = element.width } =
        elements[element.id] ?? {}
      if (height !== element.height) edit.run({ type: 'resizeElement', slideId, elementId: element.id, height })
      // The words stay where they are.
      const [{ align = 'l' } = {}] = element.paragraphs
      // The share of the lost or gained width that lies left of the text, judged by the first
      // paragraph. If a box shrinks from 200 to 120, x grows by 40 for centred text, by 80 for
      // right-aligned text and not at all otherwise.
      const left = element.anchorCenter ? 0.5 : ({ ctr: 0.5, r: 1 }[align as string] ?? 0)
      // The same for the height: a box that shrinks from 100 to 60 moves down by 40 if its text
      // stands at the bottom, and by 20 if it stands in the middle.
      const above = { b: 1, ctr: 0.5, mid: 0.5, t: 0 }[element.verticalAlign ?? 't']
      const [x, y] = [element.x + (element.width - width) * left, element.y + (element.height - height) * above]
      // Only values that differ go into the patch, and an empty patch runs no action at all.
      const patch = {
        ...(width !== element.width && { width }),
        ...(x !== element.x && { x }),
        ...(y !== element.y && { y }),
      }
      if (Object.keys(patch).length > 0) edit.run({ type: 'updateElement', slideId, elementId: element.id, patch })
    }
  },
}
