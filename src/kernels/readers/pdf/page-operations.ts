/*
 * Applies one operation to the pages of a PDF and returns the bytes of the result. changePages
 * checks permission and arguments, edits a second PdfFile read from the same bytes, and writes
 * that. Rotation replaces page dictionaries, whereas the other operations pass a list of page
 * numbers to arrange, which sets up the page tree again. They end in a common step that notes the
 * change and writes the file, except deletion, which writes and returns by itself.
 */
import { KernelFailure } from '../../frame'
import {
  arrangePages,
  assertAllowed,
  dropSignatures,
  leaveStructure,
  noteChange,
  pageEntry,
  PageGeometry,
  PdfDict,
  PdfFile,
  PdfName,
  PdfRef,
  readPages,
  writeRevision,
  writeWhole,
} from '../../pdf-core'

/**
 * Page numbers start at 1, and repeated ones count once. A place names the page before which
 * something goes, in the numbering before the change.
 */
export type PageOperation =
  | { readonly type: 'delete' | 'duplicate'; readonly pages: readonly number[] }
  | { readonly type: 'move'; readonly pages: readonly number[]; readonly before: number }
  | { readonly type: 'rotate'; readonly pages: readonly number[]; readonly degrees: number }
  | { readonly type: 'insertBlank'; readonly before: number; readonly width?: number; readonly height?: number }

const range = (message: string) => new KernelFailure('InvalidRange', message)

/** The file with its pages changed; the given one stays as it is. */
export function changePages(source: PdfFile, operation: PageOperation): Uint8Array {
  if (source.isLocked) throw new KernelFailure('PasswordRequired', 'This PDF is protected by a password.')
  assertAllowed(source, 'changing pages')
  const file = new PdfFile(source.bytes, source.password)
  const pages = readPages(file)
  const all = pages.map((_, index) => index + 1)
  const isPage = (number: unknown) =>
    Number.isInteger(number) && (number as number) >= 1 && (number as number) <= pages.length
  // One past the last page means the end: with 5 pages, 6 is a valid place.
  const isPlace = (number: unknown) => isPage(number) || number === pages.length + 1
  if (
    operation.type !== 'insertBlank' &&
    !(Array.isArray(operation.pages) && operation.pages.length && operation.pages.every(isPage))
  ) {
    throw range(`Choose pages from 1 to ${pages.length}.`)
  }
  if ('before' in operation && !isPlace(operation.before))
    throw range(`The place must be from 1 to ${pages.length + 1}.`)
  // Taken once, so that the noted change and the written file have the same time.
  const now = Date.now()

  switch (operation.type) {
    case 'rotate': {
      const { degrees } = operation
      if (![90, 180, 270, -90].includes(degrees)) {
        throw new KernelFailure('InvalidArgument', 'Pages turn by 90, 180 or 270 degrees.')
      }
      for (const number of new Set(operation.pages)) {
        const page = pages[number - 1]!
        // A page without a reference has no object of its own that could be replaced.
        if (!page.ref) throw new KernelFailure('NotSupported', `Page ${number} can't be turned.`)
        const present = file.number(pageEntry(page, 'Rotate')) ?? 0
        // Adding 360 before the second remainder keeps the result from 0 to 270, since a remainder
        // in JavaScript takes the sign of its left side: 0 - 90 gives 270, and 270 + 180 gives 90.
        file.set(page.ref, page.dict.copy({ Rotate: (((present + degrees) % 360) + 360) % 360 }))
      }
      break
    }
    case 'delete': {
      const gone = new Set(operation.pages)
      const left = all.filter((number) => !gone.has(number))
      if (!left.length) throw range('A PDF must keep at least one page.')
      arrange(left)
      // Pages that are gone must not stay in the file, nor what its structure says of their pictures and links.
      const root = file.trailer.raw('Root')
      if (!leaveStructure(file) && root instanceof PdfRef)
        file.set(root, file.catalog.copy({ StructTreeRoot: null, MarkInfo: null }))
      dropSignatures(file)
      noteChange(file, now)
      // Written whole because a revision of a PDF keeps the earlier bytes, and with them the
      // deleted pages.
      return writeWhole(file, now)
    }
    case 'duplicate': {
      const chosen = new Set(operation.pages)
      // Each copy follows its original: duplicating 2 of 3 pages gives 1, 2, 2, 3.
      arrange(all.flatMap((number) => (chosen.has(number) ? [number, number] : [number])))
      break
    }
    case 'move': {
      const chosen = new Set(operation.pages)
      // Moved pages keep their order in the document, whatever order they were listed in. Moving 4
      // and 2 before 4 in a file of 5 pages gives 1, 3, then 2, 4, then 5.
      const moved = all.filter((number) => chosen.has(number))
      const before = all.filter((number) => number < operation.before && !chosen.has(number))
      const after = all.filter((number) => number >= operation.before && !chosen.has(number))
      arrange([...before, ...moved, ...after])
      break
    }
    case 'insertBlank': {
      const { before } = operation
      // The page in front of the place lends its size: for place 4 that is page 3, at index 2. At
      // place 1 there is none in front, so the first page serves.
      const neighbour = new PageGeometry(file, pages[Math.max(0, before - 2)]!)
      const { width = neighbour.width, height = neighbour.height } = operation
      // Phrased as a negation so that NaN fails as well.
      if (!(width > 0 && height > 0 && width <= 14_400 && height <= 14_400)) {
        throw new KernelFailure('InvalidArgument', 'A page measures at most 14400 points.')
      }
      // Arranging the pages in their present order yields the root to which the blank page is
      // added. The lines below count on its Kids being the pages themselves, since the position
      // and the Count come from that list.
      const root = arrange(all)
      const blank = file.add(
        PdfDict.of({
          Type: PdfName.of('Page'),
          Parent: root,
          MediaBox: [0, 0, width, height],
          ...(neighbour.unit !== 1 && { UserUnit: neighbour.unit }),
          Resources: new PdfDict(),
        }),
      )
      const tree = file.dict(root)!
      const kids = file.list(tree.raw('Kids'))
      file.set(root, tree.copy({ Kids: kids.toSpliced(before - 1, 0, blank), Count: kids.length + 1 }))
      break
    }
    default:
      throw new KernelFailure('InvalidArgument', 'Unknown page operation.')
  }
  noteChange(file, now)
  // A file that had to be repaired is written whole instead of getting a revision on top of its
  // bytes.
  return file.isRepaired ? writeWhole(file, now) : writeRevision(file, now)

  /** Gives the file these pages, and what belongs to them; answers the root of their tree. */
  function arrange(numbers: readonly number[]): PdfRef {
    // Dests is taken apart because it goes into the Names dictionary, while the other entries go
    // straight into the catalog.
    const { Dests, ...arranged } = arrangePages(file, pages, numbers)
    const root = file.trailer.raw('Root')
    const names = file.dict(file.catalog.raw('Names'))
    // Other name trees of the file survive, as only Dests is replaced in a copy. With neither
    // names nor destinations the catalog gets no Names.
    const own = names || Dests ? (names ?? new PdfDict()).copy({ Dests }) : null
    // A null value counts as an absent entry in PDF, so old destinations in the catalog can't
    // contradict the new ones.
    if (root instanceof PdfRef) file.set(root, file.catalog.copy({ ...arranged, Dests: null, Names: own }))
    return arranged.Pages
  }
}
