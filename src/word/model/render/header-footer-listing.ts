/*
 * Lists the headers and footers that apply in each section of a document, prints that list as
 * plain text, Markdown or HTML, and finds the page where one of them first shows. The list is the
 * base for the rest: the printers and the page lookup both start from its entries. For each
 * section and part, the nearest record decides which variants exist, and the resolver imported
 * from '../header-footer' supplies their text and content. Nothing is cached, so each call walks
 * the document again.
 */
import { escapeHtml } from '@/ooxml'
import type { WordDocument } from '../records/document'
import { holdsPageNumber, resolveHeaderFooterVariant } from '../header-footer'
import type { HeaderFooter, HeaderFooterMarkup } from '../records/section'
import { escapeMarkdown } from './markdown'

const PARTS = ['header', 'footer'] as const
const VARIANTS = ['default', 'first', 'even'] as const

type Part = (typeof PARTS)[number]
type Variant = (typeof VARIANTS)[number]

/** A header or footer that a section shows on some of its pages. */
export interface HeaderFooterEntry {
  readonly sectionId: string
  readonly sectionIndex: number
  readonly part: Part
  readonly variant: Variant
  readonly linkedToPrevious: boolean
  readonly text: string
  /** Footers only. */
  readonly includePageNumber?: boolean
}

/**
 * Anchored at both ends: " {{PAGE}} " matches, while "Page {{PAGE}}" does not and keeps its text.
 */
const NUMBER_ALONE = /^\s*\{\{PAGE\}\}\s*$/

/**
 * Entries come in section order, header before footer, then default, first, even. The page lookup
 * takes the first match, so this order decides its answer.
 */
export function listHeadersAndFooters(document: WordDocument): HeaderFooterEntry[] {
  return document.sections.flatMap((section, sectionIndex) =>
    PARTS.flatMap((part) => {
      const record = applyingRecord(document, sectionIndex, part)
      if (!record) return []
      return variantsOf(record).flatMap((variant): HeaderFooterEntry[] => {
        const resolved = resolveHeaderFooterVariant(document.sections, sectionIndex, part, variant)
        const numbersPages = part === 'footer' && showsPageNumber(record, resolved.content)
        // A footer with nothing but the page number says so by its note.
        const isNumberAlone = numbersPages && NUMBER_ALONE.test(resolved.text ?? '')
        const text = isNumberAlone ? '' : (resolved.text ?? '')
        // Content without text still makes an entry, as does a page number alone; a variant with
        // none of the three is dropped.
        if (!text.trim() && !resolved.content?.length && !numbersPages) return []
        // A section without a record of its own shows an earlier one, so it counts as linked even
        // if the resolver does not say so.
        const linkedToPrevious = resolved.linkedToPrevious || section[part] === undefined
        const entry = { sectionId: section.id, sectionIndex, part, variant, linkedToPrevious, text }
        return [part === 'footer' ? { ...entry, includePageNumber: numbersPages } : entry]
      })
    }),
  )
}

/** The section's own record, else that of the nearest earlier section. */
function applyingRecord(document: WordDocument, index: number, part: Part): HeaderFooter | undefined {
  // The slice includes the section itself. Header and footer are sought separately, so a section
  // with only its own footer still takes an earlier header.
  return document.sections.slice(0, index + 1).findLast((section) => section[part])?.[part]
}

function variantsOf(record: HeaderFooter): Variant[] {
  return VARIANTS.filter((variant) => {
    // Stored content is enough to list a variant, even when its switch is off.
    if (variant === 'first') return record.differentFirstPage || record.firstPageContent !== undefined
    return variant === 'default' || record.differentOddEven || record.evenPageContent !== undefined
  })
}

function showsPageNumber(record: HeaderFooter, content: readonly HeaderFooterMarkup[] | undefined): boolean {
  // The record's flag counts only when there is no content; an empty array is still content.
  return content ? holdsPageNumber(content) : Boolean(record.includePageNumber)
}

const labelOf = ({ sectionIndex, part, variant }: HeaderFooterEntry) =>
  `Section ${sectionIndex + 1}, ${variant === 'default' ? part : `${variant}-page ${part}`}`

const noteOf = ({ linkedToPrevious, includePageNumber }: HeaderFooterEntry) =>
  [
    ...(linkedToPrevious ? ['Same as previous section'] : []),
    ...(includePageNumber ? ['Shows the page number'] : []),
  ].join('; ')

export function headerFootersAsText(document: WordDocument, format: 'text' | 'markdown' | 'html'): string {
  const entries = listHeadersAndFooters(document)
  if (format === 'html') return entries.map(entryAsHtml).join('\n')
  if (format === 'markdown') return entries.map(entryAsMarkdown).join('\n\n')
  return entries
    .map((entry) => [`[${labelOf(entry)}]`, entry.text, ...(noteOf(entry) ? [noteOf(entry)] : [])].join('\n'))
    .join('\n\n')
}

function entryAsMarkdown(entry: HeaderFooterEntry): string {
  const note = noteOf(entry)
  // Splitting comes before escaping, so the two blanks that force a Markdown line break are added
  // afterwards and stay intact.
  const lines = entry.text.split('\n').map(escapeMarkdown).join('  \n')
  return [`## ${escapeMarkdown(labelOf(entry))}`, lines, ...(note ? [`*${note}*`] : [])].join('\n\n')
}

function entryAsHtml(entry: HeaderFooterEntry): string {
  const note = noteOf(entry)
  const lines = entry.text.split('\n').map((line) => `<p>${escapeHtml(line)}</p>`)
  return (
    `<section data-section-id="${escapeHtml(entry.sectionId)}" data-part="${entry.part}" data-variant="${entry.variant}">` +
    `<h2>${escapeHtml(labelOf(entry))}</h2>${lines.join('')}${note ? `<p><em>${escapeHtml(note)}</em></p>` : ''}</section>`
  )
}

/** The page of its section, counted from 0, on which a header or footer first shows. */
export function headerFooterPlacement(
  document: WordDocument,
  filter: { readonly sectionId?: string; readonly kind?: Part; readonly variant?: Variant },
):
  | { readonly sectionId: string; readonly kind: Part; readonly variant: Variant; readonly sectionPage: number }
  | undefined {
  // A filter field left out is replaced by the entry's own value and so matches.
  const entry = listHeadersAndFooters(document).find(
    (one) =>
      (filter.sectionId ?? one.sectionId) === one.sectionId &&
      (filter.kind ?? one.part) === one.part &&
      (filter.variant ?? one.variant) === one.variant,
  )
  if (!entry) return undefined
  const { sectionId, part, variant } = entry
  const record = applyingRecord(document, entry.sectionIndex, part)
  // With a different first page and odd/even pages, page 0 is first, 1 is even and 2 is the
  // earliest default; with only a different first page, default starts at 1, otherwise at 0.
  const defaultPage = record?.differentFirstPage ? (record.differentOddEven ? 2 : 1) : 0
  return { sectionId, kind: part, variant, sectionPage: { first: 0, even: 1, default: defaultPage }[variant] }
}
