/*
 * Builds a book's table of contents from the first source that yields entries: the navigation
 * document, then the older contents file, then the reading order itself. Both parsers return raw
 * entries with references as written, and one shared step turns these into ids, paths and chapter
 * positions.
 */
import { findAll, findFirst, readMarkup, resolveEntry, type MarkupElement } from './markup'
import type { BookFiles, BookItem, SpineItem } from './book-files'

export interface ContentsEntry {
  readonly id: string
  readonly label: string
  /** Absent for a heading that leads nowhere. */
  readonly href?: string
  /** Place of its chapter in the reading order. */
  readonly index?: number
  /** Absent for a chapter's start. */
  readonly fragment?: string
  readonly children: readonly ContentsEntry[]
}

interface ContentsSource {
  readonly manifest: readonly BookItem[]
  readonly spine: readonly SpineItem[]
  readonly files: BookFiles
  /** The older table of contents, as the reading order names it. */
  readonly tocId?: string
}

/**
 * An entry before its reference is resolved; the reference is still relative to the document it
 * was read from.
 */
interface RawEntry {
  readonly label: string
  readonly reference?: string
  readonly children: readonly RawEntry[]
}

/** The book's own table of contents, else one entry without a label for each chapter. */
export function readContents(source: ContentsSource): readonly ContentsEntry[] {
  const { manifest, spine, files, tocId } = source
  const navigation = manifest.find(({ properties }) => properties.includes('nav'))
  // The item named by the reading order wins over one that merely has the right media type.
  const older =
    manifest.find(({ id }) => id === tocId) ??
    manifest.find(({ mediaType }) => mediaType === 'application/x-dtbncx+xml')
  // A missing item, absent text and empty text all give an empty list, which lets the next source
  // be tried.
  const read = (item: BookItem | undefined, parse: (root: MarkupElement) => readonly RawEntry[]) => {
    const text = item && files.text(item.href)
    return text ? placed(parse(readMarkup(text)), item.href, source) : []
  }
  const fromNavigation = read(navigation, readNavigation)
  if (fromNavigation.length) return fromNavigation
  const fromOlder = read(older, (root) => navigationPoints(findFirst(root, 'navmap')))
  if (fromOlder.length) return fromOlder
  // Chapters outside the linear order are left out, but ids keep the spine index, so they may have
  // gaps: `toc-0`, `toc-2`.
  return spine
    .filter(({ linear }) => linear)
    .map(({ index, href }) => ({ id: `toc-${index}`, label: '', href, index, children: [] }))
}

function placed(entries: readonly RawEntry[], basePath: string, { spine, files }: ContentsSource): ContentsEntry[] {
  // If the spine names a file twice, the later index wins.
  const chapters = new Map(spine.map(({ href, index }) => [href, index]))
  let count = 0
  const place = ({ label, reference, children }: RawEntry): ContentsEntry => {
    // The number is taken before the children are placed, so ids follow document order: A with
    // child B, then C, become `toc-0`, `toc-1` and `toc-2`.
    const id = `toc-${count++}`
    const target = reference ? resolveEntry(reference, basePath) : undefined
    // The book's real entry name is preferred, because the lookup in `chapters` compares exact
    // strings. An unresolved path is kept, and such an entry may have no `index`.
    const href = target && (files.resolve(target.path) ?? target.path)
    const index = href === undefined ? undefined : chapters.get(href)
    return {
      id,
      label,
      ...(href !== undefined && { href }),
      ...(index !== undefined && { index }),
      ...(target?.fragment && { fragment: target.fragment }),
      children: children.map(place),
    }
  }
  return entries.map(place)
}

function readNavigation(root: MarkupElement): readonly RawEntry[] {
  const all = findAll(root, 'nav')
  // The type may list several words, so `toc` is matched as a word of its own. Plain `type` counts
  // only where `epub:type` is absent.
  const isContents = ({ attributes }: MarkupElement) =>
    /\btoc\b/.test(attributes['epub:type'] ?? attributes.type ?? '') || attributes.role === 'doc-toc'
  const nav = all.find(isContents) ?? all[0]
  return listEntries(nav && findFirst(nav, 'ol'))
}

function listEntries(list: MarkupElement | undefined): readonly RawEntry[] {
  return (list?.children ?? [])
    .filter(({ name }) => name === 'li')
    .map((item) => {
      // Only direct children are searched, so an item without a heading of its own does not borrow
      // the label of a nested entry.
      const heading = item.children.find(({ name }) => name === 'a' || name === 'span')
      // A link inside a `span` is still followed, while the label remains the text of the whole
      // `span`.
      const link = heading?.name === 'a' ? heading : heading && findFirst(heading, 'a')
      return {
        label: heading?.text ?? '',
        ...(link?.attributes.href && { reference: link.attributes.href }),
        children: listEntries(item.children.find(({ name }) => name === 'ol')),
      }
    })
}

function navigationPoints(parent: MarkupElement | undefined): readonly RawEntry[] {
  return (parent?.children ?? [])
    .filter(({ name }) => name === 'navpoint')
    .map((point) => {
      // The search stays among direct children, so a point without a target does not take that of
      // a nested point.
      const reference = point.children.find(({ name }) => name === 'content')?.attributes.src
      const label = point.children.find(({ name }) => name === 'navlabel')?.text ?? ''
      return { label, ...(reference && { reference }), children: navigationPoints(point) }
    })
}
