/*
 * Deals with both ends of a table of contents: `contentsInstruction` turns options into a TOC
 * field code, and `collectContents` takes such an instruction in parsed form and finds the
 * entries. It goes through the paragraphs in order and takes captions if a label is given,
 * otherwise headings and entry fields. Pages are not worked out here; an entry keeps its
 * paragraph, so that one can be found for it later.
 */
import {
  captionParts,
  type FieldNode,
  FieldSwitches,
  headingLevelOf,
  type ParagraphBlock,
  parseFieldInstruction,
  paragraphsOf,
  paragraphText,
  type TocInstruction,
  walkDocumentBookmarks,
  walkInlineNodes,
  withBoxedCaptions,
  type WordDocument,
} from '@/word/model'
import { isListTitle } from '../read/generated-lists'

/** A line of a table of contents before it has a page. */
export interface ContentsEntry {
  readonly paragraph: ParagraphBlock
  readonly text: string
  /**
   * Entries made from captions have level 1.
   */
  readonly level: number
}

/**
 * A quotation mark inside would end the argument early, so it becomes an apostrophe.
 */
const quoted = (text: string) => `"${text.replaceAll('"', "'")}"`

type Options = Readonly<Record<string, unknown>>
/**
 * An empty string counts as not given, so it writes no switch.
 */
const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined)
/**
 * Zero and what is no number give the usual level; the rest is rounded and kept within 1 to 9, so
 * 2.6 gives 3 and 12 gives 9.
 */
const levelOf = (value: unknown, usual: number) => Math.max(1, Math.min(9, Math.round(Number(value ?? usual)) || usual))

/** The field code that asks for what the options describe. */
export function contentsInstruction(options: Options): string {
  const { styleLevels, outlineLevels, useOutlineLevels, pageNumbers, hyperlinks } = options
  const styles = (styleLevels ?? []) as readonly { readonly styleId: string; readonly level: number }[]
  const caption = textOf(options.captionLabel)
  const identifier = textOf(options.entryFieldIdentifier)
  const hasEntries = options.entryFields === true || identifier !== undefined
  // Outline levels are the default only while nothing else is asked for. Without any options the
  // code is `TOC \o "1-3" \h \z`; with styles alone the `\o` is left out.
  const hasOther = styles.length > 0 || hasEntries || useOutlineLevels === true
  const minLevel = levelOf(options.minLevel, 1)
  // The order here is the order in the code. The upper level is never below the lower: a
  // `minLevel` of 5 alone gives “5-5”.
  const parts: (string | false | undefined)[] = [
    'TOC',
    caption !== undefined && `${options.excludeCaptionLabel ? '\\a' : '\\c'} ${quoted(caption)}`,
    caption === undefined &&
      (outlineLevels === true || (outlineLevels === undefined && !hasOther)) &&
      `\\o "${minLevel}-${Math.max(minLevel, levelOf(options.maxLevel, 3))}"`,
    styles.length > 0 && `\\t ${quoted(styles.map(({ styleId, level }) => `${styleId},${level}`).join(','))}`,
    hasEntries && `\\f${identifier === undefined ? '' : ` ${quoted(identifier)}`}`,
    (options.entryFieldMinLevel !== undefined || options.entryFieldMaxLevel !== undefined) &&
      `\\l "${levelOf(options.entryFieldMinLevel, 1)}-${levelOf(options.entryFieldMaxLevel, 9)}"`,
    textOf(options.bookmark) && `\\b ${textOf(options.bookmark)}`,
    hyperlinks !== false && '\\h',
    pageNumbers === false && '\\n',
    textOf(options.pageSeparator) && `\\p ${quoted(String(options.pageSeparator))}`,
    textOf(options.pageSequenceIdentifier) && `\\s ${textOf(options.pageSequenceIdentifier)}`,
    textOf(options.sequenceSeparator) && `\\d ${quoted(String(options.sequenceSeparator))}`,
    options.hidePageNumbersInWebLayout !== false && '\\z',
    useOutlineLevels === true && '\\u',
    options.preserveTabs === true && '\\w',
    options.preserveNewlines === true && '\\x',
  ]
  return parts.filter(Boolean).join(' ')
}

/** Entry fields of a paragraph that belong to the list. */
function entryFields(paragraph: ParagraphBlock, toc: TocInstruction): ContentsEntry[] {
  const entries: ContentsEntry[] = []
  const wanted = toc.entryIdentifier
  if (wanted === undefined) return entries
  const visit = (node: FieldNode) => {
    const { fieldType, tokens, target } = parseFieldInstruction(node.instruction)
    if (fieldType !== 'TC') return
    const switches = new FieldSwitches(tokens)
    const level = levelOf(switches.argument('l'), 1)
    // A field without `\f` counts as one of list C, and case doesn't matter.
    if ((switches.argument('f') ?? 'C').toLowerCase() !== wanted.toLowerCase()) return
    if (level < toc.entryStartLevel || level > toc.entryEndLevel) return
    if (target) entries.push({ paragraph, text: target, level })
  }
  walkInlineNodes([paragraph], (node) => void (node.type === 'field' && visit(node)))
  return entries
}

/** The paragraphs inside a bookmark. */
export function paragraphsInBookmark(document: WordDocument, name: string): ReadonlySet<string> {
  const isMeant = (one: string) => one.toLowerCase() === name.toLowerCase()
  // Collects each paragraph the bookmark touches, possibly more than once; only the first and the
  // last matter.
  const ends: string[] = []
  // One that ends before the first letter of a paragraph holds only what stands before that.
  walkDocumentBookmarks(document, ({ id }) => ({
    enter: (one) => void (isMeant(one) && ends.push(id)),
    leaf: (_, active) => void ([...active].some(isMeant) && ends.push(id)),
  }))
  const all = paragraphsOf(document).map(({ id }) => id)
  // Both ends belong to it: from the second to the fourth paragraph gives three. An unknown name
  // gives an empty set, and so an empty table.
  return new Set(ends.length > 0 ? all.slice(all.indexOf(ends[0]!), all.indexOf(ends.at(-1)!) + 1) : [])
}

/** What a table of contents lists, in order. */
export function collectContents(given: WordDocument, toc: TocInstruction): ContentsEntry[] {
  // The bookmark is looked up in this version as well, so both walks go over the same paragraphs.
  const document = withBoxedCaptions(given)
  const within = toc.bookmarkName === undefined ? undefined : paragraphsInBookmark(document, toc.bookmarkName)
  const styleLevels = new Map(toc.styleMap.map(({ style, level }) => [style.toLowerCase(), level]))
  const names = new Map(document.styles.map(({ id, name }) => [id, name]))
  const levelIn = (paragraph: ParagraphBlock): number | undefined => {
    const { styleId = 'Normal' } = paragraph
    // The instruction may name a style by its id or by its name. A match here wins over the
    // outline and isn't held to its range of levels.
    const byStyle =
      styleLevels.get(styleId.toLowerCase()) ?? styleLevels.get((names.get(styleId) ?? styleId).toLowerCase())
    if (byStyle !== undefined) return byStyle
    const level = headingLevelOf(document, paragraph)
    // `useOutlineLevels` alone admits just paragraphs with an outline level of their own, not
    // those whose level comes from elsewhere.
    const isListed = toc.includeOutlineRange || (toc.useOutlineLevels && paragraph.outlineLevel !== undefined)
    return isListed && level !== undefined && level >= toc.startLevel && level <= toc.endLevel ? level : undefined
  }
  return paragraphsOf(document).flatMap((paragraph): ContentsEntry[] => {
    // Without this, a table would list its own lines and title when it is made again.
    if (paragraph.generatedList || isListTitle(paragraph) || (within && !within.has(paragraph.id))) return []
    if (toc.captionLabel !== undefined) {
      const caption = captionParts(paragraph)
      // A paragraph without a caption has no label to compare and leaves here too.
      if (caption?.label.toLowerCase() !== toc.captionLabel.toLowerCase()) return []
      const { start, end } = toc.excludeCaptionLabel ? caption.captionText : caption.entireCaption
      // The offsets count in the raw text, so it is cut before it is cleaned.
      return [{ paragraph, text: cleaned(paragraphText(paragraph).slice(start, end), toc), level: 1 }]
    }
    const level = levelIn(paragraph)
    const text = cleaned(paragraphText(paragraph), toc)
    // An empty heading gives no entry, but its entry fields are still looked at.
    const own = level !== undefined && text !== '' ? [{ paragraph, text, level }] : []
    return [...own, ...entryFields(paragraph, toc)]
  })
}

/** The text of an entry: objects are left out, and breaks become spaces unless they are wanted. */
function cleaned(text: string, { preserveTabs, preserveNewlines }: TocInstruction): string {
  const plain = text.replaceAll('\uFFFC', '')
  const withTabs = preserveTabs ? plain : plain.replaceAll('\t', ' ')
  // A run of breaks gives one space, so “One\n\nTwo” becomes “One Two”, while each tab gives a
  // space of its own.
  return (preserveNewlines ? withTabs : withTabs.replace(/[\n\v]+/g, ' ')).trim()
}
