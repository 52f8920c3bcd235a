import { inject, type InjectionKey, provide } from 'vue'
import type { HeaderFooterRun, WordDocument } from '@/word/model'
import { storedFieldText } from '@/word/layout'
import type { HeaderFooterRegion } from '../canvas-props'
import type { PageView } from './page-frame'

/** What all pages of a canvas share. Each member is tracked where it is read. */
export interface PageSurroundings {
  readonly sections: WordDocument['sections']
  readonly fileName: string | undefined
  readonly view: PageView
  readonly zoom: number
  /** The width of the sheet that takes the place of pages in the web view. Pixels. */
  readonly flowWidth: number
  readonly showsHeaders: boolean
  readonly showsFooters: boolean
  readonly pageCount: number
  readonly editingNote: { readonly kind: 'footnote' | 'endnote'; readonly id: string } | null
  /** What a page is called, by its index. */
  label(pageIndex: number): string
  sectionPageCount(sectionId: string): number
  activateNote(kind: 'footnote' | 'endnote', id: string, event: MouseEvent): void
  activateHeaderFooter(region: HeaderFooterRegion): void
  activateRevision(revisionId: string): void
}

const KEY: InjectionKey<PageSurroundings> = Symbol('word pages')

export const providePageSurroundings = (surroundings: PageSurroundings): void => provide(KEY, surroundings)

export function usePageSurroundings(): PageSurroundings {
  const surroundings = inject(KEY, undefined)
  if (!surroundings) throw new Error('WordPage must be rendered inside WordCanvas')
  return surroundings
}

type FieldRun = Extract<HeaderFooterRun, { type: 'field' }>

/** What the fields of a header or footer tell about its page. */
export interface PageFacts {
  label(): string
  pageCount(): number
  sectionNumber(): number
  sectionPageCount(): number
  fileName(): string | undefined
}

/** What a field of a header or footer says on one page. */
export function runningFieldText(run: FieldRun, page: PageFacts): string {
  if (run.locked) return storedFieldText(run)
  switch (run.fieldType) {
    case 'PAGE':
      return page.label()
    case 'NUMPAGES':
      return String(page.pageCount())
    case 'SECTIONPAGES':
      return String(page.sectionPageCount())
    case 'SECTION':
      return String(page.sectionNumber())
    case 'FILENAME':
      return page.fileName() || storedFieldText(run)
    default:
      return storedFieldText(run)
  }
}
