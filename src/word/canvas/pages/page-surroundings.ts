import { inject, type InjectionKey, provide } from 'vue'
import {
  fieldNumberText,
  fieldTypeOf,
  type HeaderFooterRun,
  inlineText,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { storedFieldText } from '@/word/layout'
import type { HeaderFooterRegion } from '../canvas-props'
import type { FocusFolds } from './focus-folds'
import type { PageView } from './page-frame'

export type RegionKey = `${'header' | 'footer'}:${string}`

/** What all pages of a canvas share. Each member is tracked where it is read. */
export interface PageSurroundings {
  readonly sections: WordDocument['sections']
  readonly fileName: string | undefined
  readonly view: PageView
  readonly zoom: number
  /** The width of the sheet that takes the place of pages in the web view. Pixels. */
  readonly flowWidth: number
  /** Of the balloons beside printed pages; 0 without any. Pixels of the page. */
  readonly balloonWidth: number
  /** There is no room for balloons: each is a button at the edge of its page. */
  readonly foldsBalloons: boolean
  readonly showsHeaders: boolean
  readonly showsFooters: boolean
  readonly pageCount: number
  readonly editingNote: { readonly kind: 'footnote' | 'endnote'; readonly id: string } | null
  /** What a focused review leaves out. */
  readonly folds: FocusFolds | undefined
  /** What a page is called, by its index. */
  label(pageIndex: number): string
  sectionPageCount(sectionId: string): number
  activateNote(kind: 'footnote' | 'endnote', id: string, event: MouseEvent): void
  activateHeaderFooter(region: HeaderFooterRegion): void
  /** The header or footer that a click has chosen: its kind and section. It looks so on all of its pages. */
  readonly selectedRegion: RegionKey | ''
  selectRegion(region: RegionKey): void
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
  locale(): string
}

/** What a field of a header or footer says on one page. */
export function runningFieldText(run: FieldRun, page: PageFacts): string {
  if (run.locked) return storedFieldText(run, page.locale())
  const number = (value: string | number) => fieldNumberText(String(value), run.instruction)
  switch (run.fieldType) {
    case 'PAGE':
      return number(page.label())
    case 'NUMPAGES':
      return number(page.pageCount())
    case 'SECTIONPAGES':
      return number(page.sectionPageCount())
    case 'SECTION':
      return number(page.sectionNumber())
    case 'FILENAME':
      return page.fileName() || storedFieldText(run, page.locale())
    default:
      return storedFieldText(run, page.locale())
  }
}

const RUNNING = new Set(['PAGE', 'NUMPAGES', 'SECTIONPAGES', 'SECTION', 'DATE', 'TIME', 'FILENAME'])

/** The same for fields in the tables and text boxes of a header or footer, by their ids. */
export function nestedFieldTexts(
  blocks: readonly WordBlock[],
  textOf: (run: FieldRun) => string,
  texts = new Map<string, string>(),
): ReadonlyMap<string, string> {
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'field') {
      const { instruction, locked } = node
      const fieldType = fieldTypeOf(node)
      const cachedText = node.cachedText || inlineText(node.children)
      if (RUNNING.has(fieldType))
        texts.set(node.id, textOf({ type: 'field', fieldType, instruction, cachedText, ...(locked && { locked }) }))
    } else if (node.type === 'inlineDrawing') {
      for (const { textBlocks } of node.elements) if (textBlocks) nestedFieldTexts(textBlocks, textOf, texts)
    }
  })
  return texts
}
