/*
 * Stores undo and redo states beside a notebook and reads them back. Encoding picks states from
 * the present outwards until the budget is used up, then writes their pages once, with pictures as
 * references and states as lists of page numbers. Decoding puts the pictures back, checks the
 * pages and builds the states from those numbers. References to the notebook's own pages and
 * pictures are mere positions, so a record can only be read with the same notebook that it was
 * written with.
 */
import type { FindBrush } from './brushes/brush'
import { getBrushPlugin } from './brushes/registry'
import { HISTORY_STEPS, type StoredHistory } from './history'
import { pageParts, picturesOf, type SharedTexts, type TextParts } from './page-facts'
import type { ImageElement, NotebookDocument, NotebookElement, NotebookPage } from './records'
import { checkPage, checkTogether } from './validate'

/** Largest history that is read, and written: every draft carries it. */
export const HISTORY_READ_BYTES = 32 * 2 ** 20
export const HISTORY_WRITE_BYTES = 8 * 2 ** 20

/**
 * Both prefixes are spelled out again in the pattern in decodeNotebookHistory, and have to change
 * together with it.
 */
const CURRENT_PHOTO = '@current-photo:'
const PHOTO = '@photo:'

const invalid = () => new Error('Invalid or unsupported notebook undo/redo history.')

/**
 * The order matters: a picture's place in this list is its number in the record, and decoding
 * builds the list anew.
 */
const currentPhotos = (document: NotebookDocument): string[] => [
  ...new Set(document.pages.flatMap((page) => picturesOf(page).map(({ src }) => src))),
]

interface Frame {
  readonly title: string
  readonly pages: readonly NotebookPage[]
}

/**
 * The JSON text of a history record, or nothing when there is nothing to store. Each page is stored once, pictures and pages
 * of the notebook itself not at all. What goes beyond the budget is left out, the oldest state of the longer list first.
 */
export function encodeNotebookHistory(
  document: NotebookDocument,
  { past, future }: StoredHistory,
  shared: SharedTexts,
  budget = HISTORY_WRITE_BYTES,
): TextParts | undefined {
  // The budget can lower the limit but not raise it. Below 128 not even the allowance for the
  // outer record fits.
  const most = Math.min(budget, HISTORY_WRITE_BYTES)
  if (most < 128) return undefined
  // The notebook's pages count -1, -2 and so on, which leaves 0 and up to stored pages. Pages are
  // told apart by identity, so an equal copy is stored as a page of its own.
  const currentPages = new Map(document.pages.map((page, index) => [page, -index - 1]))
  const photoIndexes = new Map(currentPhotos(document).map((src, index) => [src, index]))
  const pageSizes = new Map<NotebookPage, { bytes: number; photos: readonly string[] }>()
  const sizeOf = (page: NotebookPage) => {
    let size = pageSizes.get(page)
    if (!size) {
      const { bytes, pictures } = checkPage(page)
      // Sources are stored elsewhere, so each is replaced in the sum by 32 for its reference: one
      // of 1000 characters takes off 968.
      const inPlace = pictures.reduce((sum, src) => sum + src.length - 32, 0)
      const photos = [...new Set(pictures)].filter((src) => !photoIndexes.has(src))
      pageSizes.set(page, (size = { bytes: bytes - inPlace, photos }))
    }
    return size
  }

  // From the present outwards, so that nothing is measured that can't be stored anyway.
  const kept: Record<'past' | 'future', Frame[]> = { past: [], future: [] }
  // The slices are copies, so taking states off their ends leaves the given lists as they were.
  const rest = { past: past.slice(-HISTORY_STEPS), future: future.slice(-HISTORY_STEPS) }
  const usedPages = new Set<NotebookPage>()
  const usedPhotos = new Set<string>()
  let size = 128
  for (let steps = 0; steps < HISTORY_STEPS; steps++) {
    // Takes from the list of which less was kept, the past on a tie, and from the other once one
    // is used up. Three past states and one future state go past, future, past, past.
    const isPast = rest.past.length > 0 && (kept.past.length <= kept.future.length || !rest.future.length)
    const name = isPast ? 'past' : 'future'
    const frame = rest[name].pop()
    if (!frame) break
    const pages = frame.pages.filter((page) => !currentPages.has(page) && !usedPages.has(page))
    const photos = new Set(pages.flatMap((page) => sizeOf(page).photos).filter((src) => !usedPhotos.has(src)))
    // A character can take three bytes in UTF-8. A title of 10 characters with 5 pages counts 30 +
    // 30 + 40 = 100.
    size += frame.title.length * 3 + frame.pages.length * 6 + 40
    for (const page of pages) size += sizeOf(page).bytes
    for (const src of photos) size += src.length + 32
    // Stops instead of trying a smaller state further out, as a gap would make undo skip a step.
    // Pages and pictures are noted as used only after this, so a refused state leaves none behind.
    if (size > most) break
    for (const page of pages) usedPages.add(page)
    for (const src of photos) usedPhotos.add(src)
    // States arrive nearest first; putting them in front restores the order of the given list.
    kept[name].unshift(frame)
  }
  if (!kept.past.length && !kept.future.length) return undefined

  const photoNumbers = new Map([...usedPhotos].map((src, index) => [src, index]))
  const reference = ({ src }: ImageElement) =>
    photoIndexes.has(src) ? `${CURRENT_PHOTO}${photoIndexes.get(src)}` : `${PHOTO}${photoNumbers.get(src)}`
  // Pictures are written out here with a reference as source; other elements go in as numbers from
  // the shared texts, which is why the parts mix strings and numbers.
  const partOf = (element: NotebookElement) =>
    element.kind === 'image' ? JSON.stringify({ ...element, src: reference(element) }) : shared.numberOf(element)
  // Numbers follow the order in which the pages are written below, for decoding finds them by
  // position.
  const stored = new Map([...usedPages].map((page, index) => [page, index]))
  const frames = (list: readonly Frame[]) =>
    JSON.stringify(
      list.map(({ title, pages }) => ({
        title,
        pages: pages.map((page) => currentPages.get(page) ?? stored.get(page)!),
      })),
    )
  const photos = JSON.stringify(Object.fromEntries([...photoNumbers].map(([src, number]) => [number, src])))
  const parts: (string | number)[] = ['{"format":"vornhall-note-history","version":1,"pages":[']
  for (const [index, page] of [...usedPages].entries()) {
    if (index) parts.push(',')
    for (const part of pageParts(page, partOf)) parts.push(part)
  }
  parts.push(`],"past":${frames(kept.past)},"future":${frames(kept.future)},"photos":${photos}}`)
  return parts
}

/** The undo and redo states that a record holds beside the notebook that it was stored with. */
export function decodeNotebookHistory(
  bytes: Uint8Array,
  document: NotebookDocument,
  findBrush: FindBrush = getBrushPlugin,
): StoredHistory {
  if (bytes.length > HISTORY_READ_BYTES) throw new Error('Invalid or oversized notebook undo/redo history.')
  const record = JSON.parse(new TextDecoder().decode(bytes)) as Record<string, unknown> | null
  if (record?.format !== 'vornhall-note-history' || record.version !== 1) throw invalid()
  const { pages, past, future } = record
  if (!Array.isArray(pages) || !Array.isArray(past) || !Array.isArray(future)) throw invalid()
  // The limit holds for both lists together, as it does when encoding.
  if (past.length + future.length > HISTORY_STEPS) throw invalid()

  const current = currentPhotos(document)
  const photos = (record.photos ?? {}) as Readonly<Record<string, unknown>>
  const resolve = (element: unknown) => {
    const { kind, src } = (element ?? {}) as { readonly kind?: unknown; readonly src?: unknown }
    const match = kind === 'image' && typeof src === 'string' && /^@(current-photo|photo):(\d+)$/.exec(src)
    if (!match) return element
    const found =
      match[1] === 'photo' ? Object.hasOwn(photos, match[2]!) && photos[match[2]!] : current[Number(match[2])]
    // Also reached when a number lies beyond the notebook's pictures, as with a record that
    // belongs to another notebook.
    if (typeof found !== 'string') throw new Error('Missing notebook history photo.')
    return { ...(element as object), src: found }
  }
  const stored = pages.map((page: { readonly background?: unknown; readonly layers?: unknown }) => {
    if (!Array.isArray(page?.layers)) throw invalid()
    const layers = page.layers.map((layer: { readonly elements?: unknown }) => {
      if (!Array.isArray(layer?.elements)) throw invalid()
      return { ...layer, elements: layer.elements.map(resolve) }
    })
    const resolved = { ...page, layers, ...(page.background !== undefined && { background: resolve(page.background) }) }
    // Comes after the references are resolved, so that the check sees the real picture sources.
    checkPage(resolved, findBrush)
    return resolved as unknown as NotebookPage
  })

  const used = new Set<number>()
  const states = (frames: readonly unknown[]) =>
    frames.map((frame) => {
      const { title, pages: references } = (frame ?? {}) as { readonly title?: unknown; readonly pages?: unknown }
      if (typeof title !== 'string' || title.length > 4096 || !Array.isArray(references)) throw invalid()
      // -1 is the notebook's first page and -3 its third, while 0 is the first stored one.
      // Fractions, other types and numbers without a page are refused.
      const framePages = references.map((reference: unknown) => {
        const page =
          Number.isInteger(reference) &&
          ((reference as number) < 0 ? document.pages[-(reference as number) - 1] : stored[reference as number])
        if (!page) throw invalid()
        used.add(reference as number)
        return page
      })
      try {
        // Pages that pass one by one must also pass together as one state.
        checkTogether(
          framePages.map((page) => checkPage(page, findBrush)),
          false,
        )
      } catch {
        throw invalid()
      }
      return { format: 'vornhall-notebook', version: 1, title, pages: framePages } as const
    })
  const history = { past: states(past), future: states(future) }
  // Has to follow both calls of states, which fill the set. A stored page that no state mentions
  // makes the record invalid.
  if (stored.some((_, index) => !used.has(index))) throw invalid()
  return history
}
