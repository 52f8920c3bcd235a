/*
 * Puts a tracked change of format into a short, translated phrase. Both describe functions compare
 * a state before with one after, collect a part for each difference in a fixed order and join the
 * parts with commas; if they find none, a general text stands in. For text, the first piece of
 * each node list speaks for the whole. For paragraphs, values that aren't set directly are looked
 * up in the style of that state, so that what counts is mostly the effect on the reader and not
 * where a value is stored.
 */
import type { MessageParameters, TextKey, TextIn } from '@/ui/base'
import {
  childrenOf,
  collectTextSpans,
  type InlineNode,
  isDeletion,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphStyleId,
  resolveStyle,
  type TextFormat,
  type WordStyle,
} from '@/word/model'

/** Gives a text of `formatChangeTexts` in the reader's language. */
export type Translate = (key: TextKey, values?: MessageParameters) => string

const KEY = 'docx.trackChanges.format.'

/**
 * The property, then the text for switched on and the one for switched off. The order here is the
 * order in the phrase.
 */
const SWITCHES = [
  ['bold', 'bold', 'notBold'],
  ['italic', 'italic', 'notItalic'],
  ['underline', 'underline', 'noUnderline'],
  ['strikethrough', 'strikethrough', 'notStrikethrough'],
  ['doubleStrikethrough', 'doubleStrikethrough', 'notDoubleStrikethrough'],
  ['superscript', 'superscript', 'notSuperscript'],
  ['subscript', 'subscript', 'notSubscript'],
  ['allCaps', 'allCaps', 'notAllCaps'],
  ['smallCaps', 'smallCaps', 'notSmallCaps'],
  ['hidden', 'hidden', 'notHidden'],
] as const

/**
 * Properties may hold a kind instead of a boolean: an underline 'single' is on, 'none' is off.
 * From 'single' to 'double' both are on, so no switch is reported.
 */
const isOn = (value: unknown): boolean => value !== undefined && value !== false && value !== 'none' && value !== null
/** What was formatted may have been deleted since. */
const keptIn = (nodes: readonly InlineNode[]) =>
  nodes.flatMap((node) => (isDeletion(node) ? (childrenOf(node) ?? []) : [node]))
/**
 * Takes the format of the first text, or of a tab if there is no text. Later pieces with another
 * format aren't looked at, and without either the format is empty.
 */
function formatOf(nodes: readonly InlineNode[]): TextFormat {
  const kept = keptIn(nodes)
  const [text] = collectTextSpans(kept, 0, [], true)
  return (text ?? kept.find((node) => node.type === 'tab'))?.format ?? {}
}
/** What people call a style. Ids are the file's own: they may say nothing. */
const styleName = (id: string, styles: readonly WordStyle[]) => styles.find((style) => style.id === id)?.name ?? id
/**
 * 'ff0000' becomes '#FF0000'. Names such as 'yellow' and values that already have a '#' stay as
 * they are.
 */
const colorText = (color: string): string => (/^[\da-f]{6}$/i.test(color) ? `#${color.toUpperCase()}` : color)

/** What a tracked change of format did to a text, in a few words. */
export function describeFormatChange(
  previousNodes: readonly InlineNode[],
  nodes: readonly InlineNode[],
  translate: Translate,
  styles: readonly WordStyle[] = [],
): string {
  // Tests for undefined and not for falsiness, so that an indent or space of 0 still reaches the
  // text.
  const t = (key: TextIn<'docx.trackChanges.format'>, value?: string | number) =>
    translate(`${KEY}${key}`, value === undefined ? {} : { value })
  const [before, after] = [formatOf(previousNodes), formatOf(nodes)]
  const parts: string[] = []
  if (before.fontFamily !== after.fontFamily) {
    parts.push(after.fontFamily ? t('fontFamily', after.fontFamily) : t('defaultFont'))
  }
  // A size that is merely taken away has no number to show and adds no part.
  if (after.fontSizePt && before.fontSizePt !== after.fontSizePt) parts.push(t('fontSize', after.fontSizePt))
  for (const [key, on, off] of SWITCHES) {
    if (isOn(before[key]) !== isOn(after[key])) parts.push(t(isOn(after[key]) ? on : off))
  }
  let isColorAlone = false
  if (before.color !== after.color) {
    const isSet = after.color && after.color.toLowerCase() !== 'auto'
    // Noted before the colour is added: true if nothing has changed so far. The length check at
    // the end rules out later parts.
    isColorAlone = parts.length === 0
    parts.push(isSet ? t('fontColor', colorText(after.color!)) : t('fontColorAuto'))
  }
  if (before.highlight !== after.highlight) {
    const isSet = after.highlight && after.highlight !== 'none' && after.highlight !== 'transparent'
    parts.push(isSet ? t('highlight', colorText(after.highlight!)) : t('noHighlight'))
  }
  if (before.characterStyleId !== after.characterStyleId) {
    const { characterStyleId: id } = after
    parts.push(t('characterStyle', id === undefined ? t('defaultStyle') : styleName(id, styles)))
  }
  if (parts.length === 0) return t('font')
  // A colour alone is returned as its own phrase. Bold together with a colour goes as a joined
  // list into the `fontDetail` text.
  return isColorAlone && parts.length === 1 ? parts[0]! : t('fontDetail', parts.join(', '))
}

/**
 * The last value holds when neither the paragraph nor its style gives one: no indent or space, and
 * single line spacing.
 */
const NUMBERS = [
  ['leftIndentPt', 'indentLeft', 0],
  ['rightIndentPt', 'indentRight', 0],
  ['firstLineIndentPt', 'indentFirstLine', 0],
  ['spaceBeforePt', 'spaceBefore', 0],
  ['spaceAfterPt', 'spaceAfter', 0],
  ['lineSpacing', 'lineSpacing', 1],
] as const

type Described = Pick<ParagraphBlock, 'styleId' | 'format'>

export function describeParagraphFormatChange(
  previous: Described,
  paragraph: Described,
  translate: Translate,
  styles: readonly WordStyle[] = [],
): string {
  const t = (key: TextIn<'docx.trackChanges.format'>, value?: string | number) =>
    translate(`${KEY}${key}`, value === undefined ? {} : { value })
  const [before, after] = [previous.format, paragraph.format]
  // Each state is resolved with its own style, or has an empty format if none is found.
  const [styledBefore, styledAfter] = [previous, paragraph].map(
    (one): ParagraphFormat => resolveStyle(styles, paragraphStyleId(one, styles))?.paragraphFormat ?? {},
  )
  const parts: string[] = []
  const { styleId } = paragraph
  const isRestyled = previous.styleId !== styleId
  /** What the paragraph no longer says itself is as its new style has it. */
  const isSaid = (key: keyof ParagraphFormat) => !isRestyled || after[key] !== undefined
  if (isRestyled) {
    parts.push(t('paragraphStyle', styleId === undefined ? t('defaultStyle') : styleName(styleId, styles)))
  }
  // Compares what applies, not what is stored: 'left' set directly over a style without alignment
  // is no change.
  const alignment = after.alignment ?? styledAfter!.alignment ?? 'left'
  if (isSaid('alignment') && (before.alignment ?? styledBefore!.alignment ?? 'left') !== alignment)
    parts.push(t(`align.${alignment as TextIn<'docx.trackChanges.format.align'>}`))
  const isInOtherList = before.listType !== after.listType
  // A missing level counts as 0. With another list type the level isn't mentioned.
  const isOnOtherLevel = !isInOtherList && !!after.listType && (before.listLevel ?? 0) !== (after.listLevel ?? 0)
  for (const [key, name, absent] of NUMBERS) {
    // A list brings its indents along.
    if ((isInOtherList || isOnOtherLevel) && (key === 'leftIndentPt' || key === 'firstLineIndentPt')) continue
    // If a direct space of 12 is removed and the unchanged style has 8, the text says 8. If the
    // style has 12 too, nothing is said.
    const value = after[key] ?? styledAfter![key] ?? absent
    if (isSaid(key) && (before[key] ?? styledBefore![key] ?? absent) !== value) parts.push(t(name, value))
  }
  for (const key of ['keepWithNext', 'keepLinesTogether', 'pageBreakBefore'] as const) {
    const isSet = !!(after[key] ?? styledAfter![key])
    // The negative is built from the positive: the translated name is put into the `not` text.
    if (isSaid(key) && !!(before[key] ?? styledBefore![key]) !== isSet) parts.push(isSet ? t(key) : t('not', t(key)))
  }
  if (isInOtherList) {
    const { listType } = after
    // Any list type other than 'bullet' reads as numbered; none means that the paragraph has left
    // its list. Levels are stored from 0 and shown from 1, so a stored 1 reads as 2.
    parts.push(t(listType === 'bullet' ? 'bulleted' : listType ? 'numbered' : 'notInList'))
  } else if (isOnOtherLevel) parts.push(t('listLevel', (after.listLevel ?? 0) + 1))
  return parts.length > 0 ? parts.join(', ') : t('paragraph')
}
