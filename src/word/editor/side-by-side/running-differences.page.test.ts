/*
 * Checks where changed words of a header are marked once its page number is drawn. The number
 * comes first in the header, so the same words stand at other offsets on page 10 than on page 1.
 * Layouts are reduced to the few properties that are read here.
 */
import { expect, test } from 'vitest'
import type { LaidOutDocument } from '@/word/canvas'
import { createBlankDocument, type WordDocument } from '@/word/model'
import { firstRunningDifference, runningDifferences, runningHighlights } from './running-differences'

test('changed words of a header are marked on all pages that show it, behind what its fields say', () => {
  const documentOf = (text: string): WordDocument => {
    const document = createBlankDocument('')
    const runs = [{ type: 'field', fieldType: 'PAGE', instruction: 'PAGE' }, { text }] as const
    return { ...document, sections: [{ ...document.sections[0]!, header: { content: [{ runs }] } }] }
  }
  const [original, current] = [documentOf(' Tides of May'), documentOf(' Tides of June')]
  // In " Tides of June" the changed word covers 10 to 14. A number of one digit before it makes
  // that 11 to 15, and the "10" of the last page 12 to 16.
  const { removed, inserted } = runningDifferences(original, current)
  const [section] = current.sections
  const headerFooterVariants = { header: 'default', footer: 'default' }
  const pages = Array.from({ length: 10 }, (_, index) => ({ index, section, headerFooterVariants, blocks: [] }))
  const marksOf = (differences: typeof removed, document: WordDocument) => {
    const layout = { document, pages } as unknown as LaidOutDocument
    return runningHighlights(differences, layout, { fileName: 'Tides', locale: 'en' }, 'diff')
  }
  const marks = marksOf(inserted, current)
  expect(marks).toHaveLength(10)
  expect([marks[0], marks[9]]).toEqual([
    { blockId: 'page-0-header-0', start: 11, end: 15, kind: 'diff' },
    { blockId: 'page-9-header-0', start: 12, end: 16, kind: 'diff' },
  ])
  expect(marksOf(removed, original)[0]).toMatchObject({ start: 11, end: 14 })

  // Starts at the fourth page, the only one with a block, so the answer must name that page and
  // its block.
  const shown = pages.map((page) => ({ ...page, blocks: page.index === 3 ? [{ id: 'body' }] : [] })).slice(3)
  const layout = { document: current, pages: shown } as unknown as LaidOutDocument
  expect(firstRunningDifference(inserted, layout, { fileName: 'Tides', locale: 'en' })).toMatchObject({
    range: { anchor: { blockId: 'page-3-header-0', offset: 11 }, focus: { offset: 15 } },
    blockId: 'body',
  })
})
