/*
 * Describes Visio drawings and stencils as kinds of documents, each with ways to open, describe
 * and save them and with checks to run on a file. The checks on edited drawings open the original
 * bytes in a new kernel, apply actions to one page, save, and read the result again. What comes
 * back is then compared with what the model expects, or the saved parts are held against those of
 * the original. A check fails by throwing, and returns quietly if the drawing has no page with
 * elements.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import {
  applyVsdxChanges,
  parsePathData,
  transformPath,
  type VsdxChanges,
  vsdxDeepEqual,
  vsdxLooksEqual,
  type VsdxElement,
  type VsdxPage,
  type VsdxStencil,
} from '@/diagram/model'
import { assertOfficePackageIntegrity } from '@/ooxml'
import type { DocumentKind } from '../../../tools/documents/kind'
import { assertStrictXml, changedParts, EVERY_CHARACTER } from '../../../tools/documents/saved-package'
import { convertByLibreOffice } from '../../../tools/documents/second-opinion.mjs'
import { createKernel } from './index'

/**
 * The kernel keeps the drawing as it was opened, since the checks edit in kernels of their own.
 * The check for unchanged bytes relies on that.
 */
interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly bytes: Uint8Array
  readonly pages: readonly VsdxPage[]
}

const open = (bytes: Uint8Array): Opened => {
  const kernel = OfficeKernelInstance.from(createKernel)
  // The kernel gets a copy, so the bytes kept for later comparison are the original ones whatever
  // it does with its own.
  const { model } = kernel.open<{ model: { pages: readonly VsdxPage[] } }>(bytes.slice())
  return { kernel, bytes, pages: model.pages }
}

/** Applies the actions, saves and opens again; gives the pages that should have come and those that came. */
function roundTrip({ bytes }: Opened, actionsOf: (page: VsdxPage) => readonly object[]) {
  const { kernel, pages } = open(bytes)
  // Actions apply to the first page that has elements; a drawing without one gives undefined, and
  // the checks skip it.
  const page = pages.find(({ elements }) => elements.length > 0)
  if (!page) return undefined
  const { changes } = kernel.request<{ changes?: VsdxChanges }>({ op: 'apply', actions: actionsOf(page) })
  const saved = kernel.save()
  // The two sides come about in different ways: the expected pages by applying the changes to the
  // model, the found ones by reading the saved file. Without changes the pages are expected as
  // they were.
  return { expected: changes ? applyVsdxChanges(pages, changes) : pages, found: open(saved).pages, saved, page }
}

/** The first place where two records say something else. */
function differenceOf(a: unknown, b: unknown, place = ''): string | undefined {
  // Where two values look equal nothing below them is visited, so tiny differences that the
  // comparison allows aren't reported.
  if (vsdxLooksEqual(a, b)) return undefined
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) {
    // JSON.stringify gives undefined for a member that one side lacks, hence the optional call.
    return `${place}: ${JSON.stringify(a)?.slice(0, 200)} became ${JSON.stringify(b)?.slice(0, 200)}`
  }
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>]
  // Keys of both sides are visited, so a member that was lost and one that was added are both
  // found. Arrays are walked by index, which gives places like "Page/elements/3/width".
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    const found = differenceOf(one[key], other[key], `${place}/${key}`)
    if (found) return found
  }
  return undefined
}

/** New elements get other numbers in the file. */
const NO_NUMBERS = { id: 0, sourceShapeId: 0, relationshipId: 0 }
/**
 * The numbers are set to 0 rather than removed, so an element that lacks one equals an element
 * that has it. Groups are treated the same way down to their innermost children.
 */
const withoutNumbers = (elements: readonly VsdxElement[] | undefined): unknown =>
  elements?.map((element) => ({
    ...element,
    ...NO_NUMBERS,
    ...('children' in element && { children: withoutNumbers(element.children) }),
  }))

/**
 * Whatever isn't an image can be given a text, even if it has none yet.
 */
const hasText = (element: VsdxElement) => element.kind !== 'image'

const drawings: DocumentKind<Opened> = {
  extensions: ['vsdx', 'vsdm'],
  open,
  describe: ({ pages }) => pages,
  save: ({ kernel }) => kernel.save(),
  checks: {
    'unchanged drawings are saved byte for byte': ({ kernel, bytes }) => {
      const saved = kernel.save()
      // The lengths have to be compared as well, because a file cut short would match in every
      // byte that it still has.
      if (saved.length !== bytes.length || saved.some((byte, i) => byte !== bytes[i])) throw new Error('other bytes')
    },
    'one edited text changes one part': async (opened, file) => {
      // The new text holds "&", "<" and ">", which must be escaped in XML and come back as they
      // were. A page with nothing but images gets no action.
      const trip = roundTrip(opened, (page) => {
        const element = page.elements.find(hasText)
        if (!element) return []
        const changes = { text: 'Changed & <checked>' }
        return [{ type: 'element.update', pageId: page.id, elementId: element.id, changes }]
      })
      if (!trip) return
      if (!vsdxDeepEqual(trip.expected, trip.found)) throw new Error('the pages came back otherwise')
      const parts = changedParts(opened.bytes, trip.saved).filter((name) => name !== 'docProps/custom.xml')
      // Besides the page itself, the thumbnail, the content types and the package's own relations
      // may differ. So "visio/pages/page1.xml" passes, while "visio/pages/pages.xml" or a master
      // is reported.
      const others = parts.filter(
        (name) => !/pages\/page\d+\.xml$|^docProps\/thumbnail|^\[Content_Types\]|^_rels\//.test(name),
      )
      if (others.length) throw new Error(`changed too: ${others.join(', ')}`)
      assertOfficePackageIntegrity(trip.saved, file.name)
      if (!file.secondOpinion) return
      // The conversion runs only for files that ask for a second opinion; a result without
      // pictures means that no page could be shown.
      const pictures = await convertByLibreOffice(trip.saved, 'vsdx', 'pdf')
      if (!pictures.size) throw new Error('LibreOffice opens no page')
    },
    'a copied page, an edited text and a new shape leave everything else alone': (opened) => {
      // One above the highest number in use, so the copy can't collide with a page of the drawing.
      const copyId = Math.max(...opened.pages.map(({ id }) => id)) + 1
      const added = { id: 'new', sourceShapeId: -1e6, kind: 'shape', shapeType: 'rect', zIndex: 1e6 }
      const trip = roundTrip(opened, (page) => {
        const edited = page.elements.find(hasText)
        // The copy takes the page as it was before the other two actions, so it must come back
        // without the new shape and the edited text.
        return [
          { type: 'page.add', page: { ...page, id: copyId, name: 'Copy' } },
          { type: 'element.add', pageId: page.id, element: { ...added, x: 10, y: 10, width: 50, height: 30 } },
          ...(edited
            ? [{ type: 'element.update', pageId: page.id, elementId: edited.id, changes: { text: 'Edited' } }]
            : []),
        ]
      })
      if (!trip) return
      assertStrictXml(opened.bytes, trip.saved)
      for (const page of trip.expected) {
        const found = trip.found.find(({ id }) => id === page.id)
        // The new shape gets another id in the file and can't be recognized there. So only as many
        // elements are compared as were known before, which requires that the new one comes after
        // them.
        const known = page.elements.filter(({ id }) => id !== added.id).length
        const content = (one: VsdxPage | undefined) => ({
          ...one,
          elements: withoutNumbers(one?.elements.slice(0, known)),
        })
        // A page that didn't come back leaves an empty record here, and the first of its members
        // is reported as a difference.
        const difference = differenceOf(content(page), content(found), page.name)
        if (difference) throw new Error(difference)
      }
    },
    'a strict parser reads what is saved after every character was put in': (opened) => {
      // The same text goes into names, descriptions, comments, a link and shape data, to reach the
      // various places where a value is written. Only the XML is checked here, not whether the
      // values come back.
      const text = EVERY_CHARACTER
      const comments = [{ id: 'new', author: text, createdAt: '2026-01-01T00:00:00Z', text }]
      const shapeData = { Note: { name: 'Note', label: text, type: 'string', value: text, prompt: text } }
      const hyperlink = { address: `https://example.org/${text}`, description: text }
      const trip = roundTrip(opened, ({ id, elements }) => {
        const shape = elements.find(({ kind }) => kind === 'shape')
        const changes = { text, name: text, altText: text, comments, hyperlink, shapeData }
        return [
          { type: 'page.update', pageId: id, changes: { name: text, description: text } },
          ...(shape ? [{ type: 'element.update', pageId: id, elementId: shape.id, changes }] : []),
        ]
      })
      if (trip) assertStrictXml(opened.bytes, trip.saved)
    },
    'resized shapes come back as they are': (opened) => {
      const trip = roundTrip(opened, ({ id, elements }) =>
        elements.flatMap((element) => {
          // Width and height grow by different factors, so an outline or margin scaled by the
          // wrong one shows up. Connectors are left out.
          const changes = { width: element.width * 1.3, height: element.height * 1.2 }
          return element.kind === 'connector'
            ? []
            : [{ type: 'element.update', pageId: id, elementId: element.id, changes }]
        }),
      )
      if (!trip) return
      const places = (elements: readonly VsdxElement[]): unknown =>
        elements.map((element) => {
          const { x, y, width, height, rotation } = element
          if (element.kind !== 'shape') return { x, y, width, height, rotation }
          const { geometry, textMargins, children } = element
          // Members of a group are compared in the same way, since resizing the group affects them
          // too.
          const members = children && places(children)
          // Outlines may be stretched on the screen.
          const shares = geometry?.paths.map(({ d }) =>
            transformPath(parsePathData(d), [100 / (geometry.width || 1), 0, 0, 100 / (geometry.height || 1), 0, 0]),
          )
          // Outlines are compared as shares of a box of 100 by 100: x = 50 of a width of 100 and x
          // = 65 of 130 both give 50. A width or height of zero counts as 1, which avoids dividing
          // by zero.
          return { x, y, width, height, rotation, textMargins, members, shares }
        })
      const [before, after] = [trip.expected, trip.found].map((pages) => pages.map(({ elements }) => places(elements)))
      const difference = differenceOf(before, after)
      if (difference) throw new Error(difference)
    },
    'moved shapes come back where they are': (opened) => {
      // Visio files measure y from the lower edge of the page, so a new page height together with
      // the move tests that both are taken into account when places are written.
      const trip = roundTrip(opened, ({ id, elements }) => [
        { type: 'elements.move', pageId: id, elementIds: elements.map((element) => element.id), dx: 24, dy: 12 },
        { type: 'page.update', pageId: id, changes: { height: 1500 } },
      ])
      if (!trip) return
      // Only the outer elements are compared, by place, size and rotation.
      const places = (pages: readonly VsdxPage[]) =>
        pages.map(({ elements }) =>
          elements.map(({ x, y, width, height, rotation }) => ({ x, y, width, height, rotation })),
        )
      if (!vsdxLooksEqual(places(trip.expected), places(trip.found))) throw new Error('some stand elsewhere')
    },
  },
}

const openStencil = (bytes: Uint8Array): VsdxStencil => {
  const kernel = OfficeKernelInstance.from(createKernel)
  // This request goes before open and makes the kernel read the bytes as a stencil instead of a
  // drawing.
  kernel.request({ op: 'openStencil', fileName: 'stencil.vssx' })
  return kernel.open<{ stencil: VsdxStencil }>(bytes.slice()).stencil
}

/**
 * The file is built from the model alone, without the bytes that the stencil was read from.
 */
function saveStencil(stencil: VsdxStencil): Uint8Array {
  const kernel = OfficeKernelInstance.from(createKernel)
  kernel.request({ op: 'createStencil', stencil })
  return kernel.save()
}

const stencils: DocumentKind<VsdxStencil> = {
  extensions: ['vssx'],
  open: openStencil,
  describe: ({ shapes }) => shapes.map(({ id, label, width, height }) => ({ id, label, width, height })),
  save: saveStencil,
  checks: {
    'a strict parser reads what is saved after every character was put in'(stencil) {
      const text = EVERY_CHARACTER
      const shapes = stencil.shapes.slice(0, 3).map((shape) => ({ ...shape, label: text, defaultText: text }))
      const saved = saveStencil({ ...stencil, label: text, shapes })
      // An empty stencil saved the same way serves as the one to compare with, as the original
      // file isn't kept here.
      assertStrictXml(saveStencil({ ...stencil, shapes: [] }), saved)
      // The name is also read back, with characters that need escaping, to show that they are
      // neither lost nor escaped twice.
      const { label } = openStencil(saveStencil({ ...stencil, label: 'A & <b>' }))
      if (label !== 'A & <b>') throw new Error(`the name came back as ${label}`)
    },
  },
}

export const documents: DocumentKind[] = [drawings, stencils]
