/*
 * Gives the text that a field shows in a header or footer being edited, by the field's type. The
 * caller passes in the facts about section and document, so the same facts and the same `now` give
 * the same text. Each type in `headerFooterFields` has its own case.
 */
import { formatPageNumber } from '@/word/canvas'
import type { PageOptions } from './header-footer-draft'

export const headerFooterFields = ['PAGE', 'NUMPAGES', 'SECTIONPAGES', 'SECTION', 'DATE', 'TIME', 'FILENAME'] as const

export interface PreviewFacts {
  readonly options: PageOptions
  /** Where pages are laid out. */
  readonly pageCount?: number
  /** From 1. */
  readonly sectionNumber: number
  readonly sectionPageCount?: number
  readonly fileName: string
  readonly locale: string
}

/** What a field says while a header or footer is edited, where it stands on no page. */
export function fieldPreviewValue(fieldType: string, facts: PreviewFacts, now = new Date()): string {
  switch (fieldType) {
    case 'PAGE': {
      // A section without a start of its own previews as page 1.
      const { pageNumberStart = 1, pageNumberFormat } = facts.options
      return formatPageNumber(pageNumberStart, pageNumberFormat)
    }
    case 'NUMPAGES':
      return String(facts.pageCount ?? 12)
    case 'SECTIONPAGES':
      return String(facts.sectionPageCount ?? 4)
    case 'SECTION':
      return String(facts.sectionNumber)
    case 'DATE':
      return new Intl.DateTimeFormat(facts.locale, { dateStyle: 'medium' }).format(now)
    case 'TIME':
      return new Intl.DateTimeFormat(facts.locale, { timeStyle: 'short' }).format(now)
    case 'FILENAME':
      // `||` and not `??`, so that an empty name gets the substitute as well.
      return facts.fileName || 'Document.docx'
    default:
      return ''
  }
}
