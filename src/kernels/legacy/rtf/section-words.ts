/*
 * Turns control words about page layout into fields of a SectionFormat, which is changed in place.
 * changeSection looks a word up among the measures of either the whole document or one section,
 * and for a section goes on to the tables of fixed choices. The result says whether the word was
 * taken; on false the format is as it was.
 */
import type { SectionFormat } from '../document/sections'

/** Words for the whole document, and those for one section. */
const NUMBERS: Readonly<Record<string, keyof SectionFormat>> = {
  paperw: 'width',
  paperh: 'height',
  margl: 'left',
  margr: 'right',
  margt: 'top',
  margb: 'bottom',
  gutter: 'gutter',
}
const SECTION_NUMBERS: Readonly<Record<string, keyof SectionFormat>> = {
  pgwsxn: 'width',
  pghsxn: 'height',
  marglsxn: 'left',
  margrsxn: 'right',
  margtsxn: 'top',
  margbsxn: 'bottom',
  guttersxn: 'gutter',
  headery: 'header',
  footery: 'footer',
  cols: 'columns',
  colsx: 'columnSpace',
  pgnstarts: 'firstPage',
}
const KINDS: Readonly<Record<string, string>> = {
  sbknone: 'continuous',
  sbkcol: 'nextColumn',
  sbkpage: 'nextPage',
  sbkeven: 'evenPage',
  sbkodd: 'oddPage',
}
const PAGE_NUMBERS: Readonly<Record<string, string>> = {
  pgndec: 'decimal',
  pgnucrm: 'upperRoman',
  pgnlcrm: 'lowerRoman',
  pgnucltr: 'upperLetter',
  pgnlcltr: 'lowerLetter',
}
const ALIGNS: Readonly<Record<string, string>> = { vertalc: 'center', vertalb: 'bottom', vertalj: 'both' }

export function changeSection(
  format: SectionFormat,
  word: string,
  value: number | undefined,
  isDocument = false,
): boolean {
  // With isDocument, margl with 1440 sets left to 1440 and marglsxn is refused; without it the
  // reverse holds. A measure written without a number becomes 0.
  const name = (isDocument ? NUMBERS : SECTION_NUMBERS)[word]
  if (name) {
    ;(format as unknown as Record<string, number>)[name] = value ?? 0
    return true
  }
  // Returning here keeps section words such as sbkpage from changing the format of the whole
  // document.
  if (isDocument) {
    if (word === 'landscape') format.isLandscape = true
    return word === 'landscape'
  }
  if (KINDS[word]) format.kind = KINDS[word]!
  else if (PAGE_NUMBERS[word]) format.pageNumbers = PAGE_NUMBERS[word]!
  else if (ALIGNS[word]) format.align = ALIGNS[word]!
  else if (word === 'lndscpsxn') format.isLandscape = true
  else if (word === 'titlepg') format.hasTitlePage = true
  else if (word === 'linebetcol') format.hasColumnLine = true
  else return false
  return true
}
