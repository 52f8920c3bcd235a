/*
 * Lays out small documents with the real `WordPaginator` and compares the labels of their pages,
 * so that what a page says of its section comes from layout.
 */
import { expect, test } from 'vitest'
import { WordPaginator } from '@/word/layout'
import { createBlankDocument, type HeaderFooter, type WordBlock, type WordSection } from '@/word/model'
import { pageNumberLabels } from './page-numbers'

const roman = { pageNumberFormat: 'lowerRoman' }
/**
 * The break before each paragraph gives it a page of its own, so each expected label belongs to
 * one paragraph.
 */
const onNewPage = (text: string): WordBlock => ({
  id: text,
  type: 'paragraph',
  children: [{ id: `${text}-text`, type: 'text', text, format: {} }],
  format: { pageBreakBefore: true },
})
const begins = (id: string, sectionType: WordSection['sectionType'], footer: HeaderFooter): WordBlock => ({
  id,
  type: 'sectionBreak',
  section: { id, sectionType, footer },
})

// In the last case the section begins on the page of `b`, which keeps `ii` and counts as its 0;
// `c` therefore gets 0 + 1 = 1, in decimal as the new footer names no format.
test.each<[string, WordBlock[], string[]]>([
  ['go on over sections', [onNewPage('a'), begins('s', 'nextPage', roman), onNewPage('b')], ['i', 'ii']],
  [
    'begin anew with a section',
    [onNewPage('a'), begins('s', 'nextPage', { pageNumberStart: 5 }), onNewPage('b')],
    ['i', '5'],
  ],
  [
    'are written as the section says',
    [onNewPage('a'), begins('s', 'nextPage', { pageNumberFormat: 'numberInDash' }), onNewPage('b')],
    ['i', '- 2 -'],
  ],
  [
    'begin with a cover at 0',
    [onNewPage('a'), begins('s', 'nextPage', { pageNumberStart: 0 }), onNewPage('b'), onNewPage('c')],
    ['i', '0', '1'],
  ],
  [
    'begin anew after the page on which a continuous section begins',
    [onNewPage('a'), onNewPage('b'), begins('s', 'continuous', { pageNumberStart: 0 }), onNewPage('c'), onNewPage('d')],
    ['i', 'ii', '1', '2'],
  ],
])('page numbers %s', (_, blocks, expected) => {
  // The first section has no break block, so it is put before those taken from the breaks.
  const sections = [
    { id: 'first', footer: roman },
    ...blocks.flatMap((block) => (block.type === 'sectionBreak' ? [block.section] : [])),
  ]
  const document = { ...createBlankDocument('test'), blocks, sections }
  const pages = new WordPaginator().paginate(document)
  // A map keeps the order of insertion, here that of the pages.
  expect([...pageNumberLabels(pages, sections).values()]).toEqual(expected)
})
