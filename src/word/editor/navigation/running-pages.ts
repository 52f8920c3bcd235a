/*
 * Finds the pages on which one header or footer is drawn and gives each a function that words its
 * fields with that page's own facts.
 */
import { type LaidOutDocument, pageNumberLabels, runningFieldText } from '@/word/canvas'
import { type DrawnPage, isShownOn, type TextBeside } from '@/word/regions'

/** The pages that show a header or footer, which is drawn anew on each, and what its fields say there. */
export function pagesWith(
  { region }: TextBeside,
  { pages, document: { sections } }: LaidOutDocument,
  texts: { readonly fileName: string; readonly locale: string },
): readonly (DrawnPage & { readonly blockId: string | undefined })[] {
  // Filled when a label is first asked for, then shared by the pages of this call, so labels are
  // worked out once or not at all.
  let labels: ReadonlyMap<number, string> | undefined
  const shown = region ? pages.filter((page) => isShownOn(sections, region, page)) : []
  return shown.map(({ index, section, blocks }) => {
    const facts = {
      label: () => (labels ??= pageNumberLabels(pages, sections)).get(index) ?? '',
      pageCount: () => pages.length,
      sectionPageCount: () => pages.filter((one) => one.section.id === section.id).length,
      // A section found first gives 0 + 1 = 1.
      sectionNumber: () => sections.findIndex(({ id }) => id === section.id) + 1,
      fileName: () => texts.fileName,
      locale: () => texts.locale,
    }
    return { index, blockId: blocks[0]?.id, fieldText: (run) => runningFieldText(run, facts) }
  })
}
