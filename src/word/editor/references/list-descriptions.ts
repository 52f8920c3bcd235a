/*
 * Works out the name and detail line under which a generated list is shown, and tells whether it
 * came out empty or no longer matches the headings. Both jobs read the list's paragraphs through
 * one helper that evens out white space, so that texts can be compared. Names come from the list's
 * title paragraph, else from its kind. Details join the number of entries with a summary read from
 * the field instruction. Nothing here changes the document or keeps state.
 */
import type { TextKey } from '@/ui/base'
import {
  type GeneratedList,
  FieldSwitches,
  findParagraph,
  headingLevelOf,
  parseFieldInstruction,
  parseIndexInstruction,
  parseTocInstruction,
  paragraphsOf,
  paragraphText,
  type WordDocument,
} from '@/word/model'

export interface ListDescription {
  readonly id: string
  /** Its title or kind; lists that share it are counted. */
  readonly label: string
  readonly detail: string
}

type Translate = (key: TextKey, values?: Readonly<Record<string, unknown>>) => string

/**
 * The Record type makes the compiler ask for a text as soon as the model gets another kind.
 */
const KIND_TEXTS: Readonly<Record<GeneratedList['kind'], TextKey>> = {
  tableOfContents: 'docx.references.tableOfContents',
  listOfFigures: 'docx.toc.listOfFigures',
  listOfTables: 'docx.toc.listOfTables',
  index: 'docx.index.group',
  tableOfAuthorities: 'docx.authorities.table',
  bibliography: 'docx.references.bibliography',
}
export const listKindText = (kind: GeneratedList['kind'], tr: Translate) => tr(KIND_TEXTS[kind])

/** Seven kinds of legal sources have names; 0 stands for all. */
export const authorityCategoryText = (category: number, tr: Translate): string => {
  // Has to come first: 0 would pass the test below and build a key that ends in 0, which the cast
  // hides from the type checker. Numbers above 7 are shown bare, so 9 gives "9".
  if (category === 0) return tr('docx.authorities.allCategories')
  return category <= 7 ? tr(`docx.authorities.category${category as 1 | 2 | 3 | 4 | 5 | 6 | 7}`) : String(category)
}

/** The one line of a list that found nothing. */
const EMPTY = /^no (table of contents|table of figures|index) entries found\.?$/i
const collapsed = (text: string) => text.replace(/\s+/g, ' ').trim()

/**
 * Gives an empty string for a missing id or paragraph, which callers turn into a fallback or
 * filter out.
 */
const lineOf = (document: WordDocument, id: string | undefined) => {
  const paragraph = id === undefined ? undefined : findParagraph(document, id)
  return paragraph ? collapsed(paragraphText(paragraph)) : ''
}

/** Whether there was nothing to list when it was made. */
export const isEmptyList = ({ blockIds }: GeneratedList, document: WordDocument): boolean =>
  blockIds.length === 1 && EMPTY.test(lineOf(document, blockIds[0]))

/**
 * Whether chapters came in, went away or stand elsewhere since a table of contents was made: new page numbers alone would
 * leave it wrong. Titles that were changed in it by hand don't count.
 */
export function isOutdated(list: GeneratedList, document: WordDocument): boolean {
  const { kind, instruction, blockIds, titleBlockId } = list
  const toc = kind === 'tableOfContents' ? parseTocInstruction(instruction) : undefined
  // Only a table built purely from outline levels can be checked against headings. Style maps,
  // bookmarks and entry identifiers draw on other sources, so such tables are never reported as
  // outdated.
  const isPlain = toc?.includeOutlineRange && !toc.styleMap.length && !toc.bookmarkName && !toc.entryIdentifier
  if (!isPlain) return false
  const entries = blockIds.map((id) => lineOf(document, id)).filter(Boolean)
  const titles = paragraphsOf(document).flatMap((paragraph) => {
    // Lines of generated lists and this table's own title are no chapters, even if they are styled
    // as headings.
    const isOwn = paragraph.generatedList || paragraph.id === titleBlockId
    const level = isOwn ? undefined : headingLevelOf(document, paragraph)
    const isListed = level !== undefined && level >= toc.startLevel && level <= toc.endLevel
    return (isListed && collapsed(paragraphText(paragraph))) || []
  })
  // Matching goes forward only. With entries "Intro 1", "Scope 2", "Results 3" and headings Intro,
  // Results, Scope, the first two matches move next to 1 and then 3. Scope isn't found from there
  // on but stands earlier, so it has moved. A title found nowhere counts as edited by hand and
  // leaves next alone.
  let next = 0
  const isMoved = (title: string) => {
    const place = entries.findIndex((entry, at) => at >= next && entry.includes(title))
    if (place < 0) return entries.some((entry) => entry.includes(title))
    next = place + 1
    return false
  }
  // The single line of an empty list counts as an entry here, so one new heading gives equal
  // lengths and false. Callers that care must ask isEmptyList too.
  return titles.length !== entries.length || titles.some(isMoved)
}

function summary({ kind, instruction }: GeneratedList, tr: Translate): string {
  if (kind === 'bibliography') return ''
  if (kind === 'tableOfAuthorities') {
    // Without a c switch the category is 0, which reads as all categories.
    const category = Number(new FieldSwitches(parseFieldInstruction(instruction).tokens).argument('c') ?? 0)
    return authorityCategoryText(category, tr)
  }
  if (kind === 'index') {
    const identifier = parseIndexInstruction(instruction)?.identifier ?? 'C'
    return tr('docx.index.entrySummary', { identifier })
  }
  const toc = parseTocInstruction(instruction)
  if (kind === 'tableOfContents') {
    return tr('docx.toc.headingLevels', { start: toc?.startLevel ?? 1, end: toc?.endLevel ?? 3 })
  }
  const label =
    toc?.captionLabel ?? tr(kind === 'listOfTables' ? 'docx.references.captionTable' : 'docx.references.captionFigure')
  return tr('docx.toc.captionLabelSummary', { label })
}

/** How menus and dialogs name the lists that a document makes of itself. */
export function describeLists(
  lists: readonly GeneratedList[],
  document: WordDocument,
  tr: Translate,
): ListDescription[] {
  // Built for all lists beforehand, because numbering one needs the labels of the others.
  const labels = lists.map(({ kind, titleBlockId }) => lineOf(document, titleBlockId) || listKindText(kind, tr))
  return lists.map((list, index) => {
    const label = labels[index]!
    // Positions of lists with this label, ignoring case. For "Contents", "Figures", "contents" the
    // third gets [0, 2] and is numbered 2 of 2.
    const same = labels.flatMap((one, at) => (one.toLowerCase() === label.toLowerCase() ? [at] : []))
    // An empty list also has one block, so it is tested before the count is used.
    const { length: count } = list.blockIds
    const entries = isEmptyList(list, document)
      ? tr('docx.toc.noEntries')
      : tr(count === 1 ? 'docx.toc.entry' : 'docx.toc.entries', { count })
    return {
      id: list.id,
      label:
        same.length > 1
          ? tr('docx.toc.numbered', { label, number: same.indexOf(index) + 1, count: same.length })
          : label,
      detail: [entries, summary(list, tr)].filter(Boolean).join(' · '),
    }
  })
}
