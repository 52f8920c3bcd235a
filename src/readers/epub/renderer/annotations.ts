/*
 * Turns stored annotations into live ranges and registers them by name as CSS custom highlights,
 * so the chapter's elements stay as they are. Each call rebuilds everything, and `ranges` is
 * filled even where the browser lacks such highlights.
 */
import type { EpubChapterView } from './chapter-view'
import { decodeRange, type EpubRange } from './points'
import { annotationColors, type AnnotationColor } from './settings'

export interface EpubAnnotation extends EpubRange {
  readonly id: string
  readonly index: number
  readonly color: AnnotationColor
  readonly note?: string
}

/** Marks highlights, notes and the search hit in a chapter without touching its text. */
export function drawAnnotations(
  { document, window, index, ranges }: EpubChapterView,
  annotations: readonly EpubAnnotation[],
  searchHit: Range | undefined,
): void {
  ranges.clear()
  const groups = new Map<string, Range[]>()
  const add = (name: string, range: Range) => groups.set(name, [...(groups.get(name) ?? []), range])
  for (const annotation of annotations) {
    // Annotations of other chapters, and those whose place can't be decoded, are left out.
    const range = annotation.index === index ? decodeRange(document.body, annotation) : undefined
    if (!range) continue
    ranges.set(annotation.id, range)
    // An unknown colour becomes yellow; `hasOwn` also turns away inherited names such as
    // `toString`.
    add(`vornix-hl-${Object.hasOwn(annotationColors, annotation.color) ? annotation.color : 'yellow'}`, range)
    if (annotation.note) add('vornix-note', range)
  }
  if (searchHit?.startContainer.ownerDocument === document) add('vornix-search', searchHit)

  const page = window as Window & typeof globalThis
  if (!page.CSS?.highlights || typeof page.Highlight !== 'function') return
  const names = [...Object.keys(annotationColors).map((color) => `vornix-hl-${color}`), 'vornix-note', 'vornix-search']
  // Deletes all names first, since a colour without ranges now isn't in `groups` and would stay
  // painted.
  for (const name of names) page.CSS.highlights.delete(name)
  for (const [name, members] of groups) page.CSS.highlights.set(name, new page.Highlight(...members))
}
