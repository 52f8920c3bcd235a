/*
 * Checks which page and section an opened header or footer belongs to, with a stub editor of two
 * laid out pages.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { useDocxRegions } from './regions'

// The caret's section is "columns" throughout, yet page 1 belongs to "title" and shows its
// first-page header, so the page has to win over the active section.
test('below a title, in a section that begins within the page, the header of the page opens', () => {
  const pages = [
    { section: { id: 'title' }, headerFooterVariants: { header: 'first', footer: 'default' } },
    { section: { id: 'columns' }, headerFooterVariants: { header: 'default', footer: 'default' } },
  ]
  const pageStatus = shallowRef({ current: 1, total: 2 })
  const editor = {
    activeSection: shallowRef({ id: 'columns' }),
    canvasDocumentKey: shallowRef(''),
    readonlySurface: shallowRef(false),
    laidOutDocument: shallowRef({ pages }),
    pageStatus,
  }
  const regions = useDocxRegions(editor as unknown as Parameters<typeof useDocxRegions>[0])
  regions.openHeaderFooter('header')
  expect(regions.openRegion.value).toEqual({ kind: 'header', sectionId: 'title', variant: 'first' })
  // The page status counts from 1, so 2 means the second entry of pages.
  pageStatus.value = { current: 2, total: 2 }
  regions.openHeaderFooter('footer')
  expect(regions.openRegion.value).toEqual({ kind: 'footer', sectionId: 'columns', variant: 'default' })
})
