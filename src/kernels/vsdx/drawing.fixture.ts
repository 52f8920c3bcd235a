/*
 * Builds small VSDX drawings as bytes and opens them in a kernel. The helpers cells, outline and
 * shape turn a short text notation into markup, drawingFile wraps that markup in the parts of a
 * package, and TestDrawing opens the bytes. The kernel holds the drawing itself; pages is a view
 * that request brings up to date from the changes in a reply, so edits should go through apply or
 * request. A drawing that is reopened has a kernel of its own and shares nothing with the first
 * but the saved bytes.
 */
import { tag } from '@/ooxml'
import { OfficeKernelInstance } from '@/core/kernels'
import { applyVsdxChanges, type VsdxChanges, type VsdxPage, type VsdxTransactionResult } from '@/diagram/model'
import { createKernel } from './index'
import { documentPart, PART_ROOT, TYPES, windowsPart } from './write/blank'
import { createDrawingPackage } from './write/new-package'

/** Cells as "Name=value" pairs, a formula behind "|": "Width=2", "LocPinX=1|Width*0.5". */
export const cells = (list: string): string =>
  list
    .trim()
    .split(/\s+/)
    .filter(Boolean)
    .map((cell) => {
      // The capturing group splits at the first "=" and keeps the rest in one piece, so
      // "A=1|IF(B=2,3)" gives "A" and "1|IF(B=2,3)". Pairs are parted at white space before this,
      // so a formula must be written without blanks.
      const [name, rest = ''] = cell.split(/=(.*)/s)
      // An empty value becomes undefined: "Width=|Height*2" sets the formula alone, and "Width=2"
      // the value alone.
      const [value, formula] = rest.split('|')
      return tag('Cell', { N: name, V: value || undefined, F: formula })
    })
    .join('')

/** An outline section of rows such as "MoveTo X=0 Y=0". */
export const outline = (...rows: readonly string[]): string =>
  tag(
    'Section',
    { N: 'Geometry', IX: 0 },
    rows
      .map((row, index) => {
        // The first word is the type of the row, the others are its cells. Rows are numbered from
        // 1, although the section has the number 0.
        const [type, ...rest] = row.split(' ')
        return tag('Row', { T: type, IX: index + 1 }, cells(rest.join(' ')))
      })
      .join(''),
  )

export interface FixtureShape {
  readonly id: number
  /**
   * Spread over the defaults in shape, so they can replace Type or a style number as well as add
   * something new.
   */
  readonly attributes?: Readonly<Record<string, string | number>>
  readonly cells: string
  /**
   * Ready markup that goes behind the cells, such as the result of outline.
   */
  readonly content?: string
}

export const shape = ({ id, attributes, cells: list, content = '' }: FixtureShape): string =>
  tag(
    'Shape',
    { ID: id, Type: 'Shape', LineStyle: 3, FillStyle: 3, TextStyle: 3, ...attributes },
    cells(list) + content,
  )

interface FixtureDrawing {
  /** Markup of the page's shapes. */
  readonly shapes: readonly string[]
  /**
   * Markup for the inside of Connects; when it is empty, that element is left out of the page.
   */
  readonly connects?: string
  /** Markup of the shape of master 2. */
  readonly master?: string
  /** The colour of each variant of its theme; the page wears the first one. */
  readonly theme?: readonly string[]
}

/**
 * Needs at least one colour, since the first serves twice: as accent1 of the main scheme and as
 * the first of the variation schemes. With two colours, the first stands in two places and the
 * second in one.
 */
function themePart(variants: readonly string[]): string {
  const color = (digits: string) => tag('a:srgbClr', { val: digits })
  const schemes = variants.map((digits) => tag('vt:variationClrScheme', {}, tag('vt:varColor1', {}, color(digits))))
  const scheme = tag(
    'a:clrScheme',
    { name: 'Office' },
    tag('a:accent1', {}, color(variants[0]!)) +
      tag(
        'a:extLst',
        {},
        tag('a:ext', {}, tag('vt:schemeID', { schemeEnum: 33 })) +
          tag('a:ext', {}, tag('vt:variationClrSchemeLst', {}, schemes.join(''))),
      ),
  )
  const names = {
    'xmlns:a': 'http://schemas.openxmlformats.org/drawingml/2006/main',
    'xmlns:vt': 'http://schemas.microsoft.com/office/visio/2012/theme',
    name: 'Office',
  }
  return tag('a:theme', names, tag('a:themeElements', {}, scheme))
}

/** A drawing of one page of 10 by 10 inches, with a part that nobody knows. */
export function drawingFile({ shapes, connects = '', master, theme }: FixtureDrawing): Uint8Array {
  // The number 33 has to agree with schemeEnum in themePart, which is how the page and the theme
  // refer to the same scheme.
  const page = tag(
    'PageSheet',
    {},
    cells(`PageWidth=10 PageHeight=10 PageScale=1 DrawingScale=1 ${theme ? 'ThemeIndex=33' : ''}`),
  )
  // Used further down only if there is master markup. A shape refers to this entry by the number
  // 2, through its attributes.
  const masterEntry = tag(
    'Master',
    { ID: 2, NameU: 'Process', Name: 'Process' },
    tag('PageSheet', {}) + tag('Rel', { 'r:id': 'rId1' }),
  )
  // Each optional part appears under the same condition as the relation that names it, so that no
  // relation points at a part that isn't there.
  return createDrawingPackage(
    [
      {
        path: 'visio/document.xml',
        type: `${TYPES}.drawing.main+xml`,
        text: documentPart(),
        relations: [
          ['windows', 'visio/windows.xml'],
          ['pages', 'visio/pages/pages.xml'],
          ['unknown', 'visio/unknown.xml'],
          ...(master ? [['masters', 'visio/masters/masters.xml'] as const] : []),
          ...(theme ? [['theme', 'visio/theme/theme1.xml'] as const] : []),
        ],
      },
      { path: 'visio/windows.xml', type: `${TYPES}.windows+xml`, text: windowsPart() },
      { path: 'visio/unknown.xml', type: 'application/xml', text: '<Unknown/>' },
      ...(theme ? [{ path: 'visio/theme/theme1.xml', type: 'application/xml', text: themePart(theme) }] : []),
      {
        path: 'visio/pages/pages.xml',
        type: `${TYPES}.pages+xml`,
        text: tag(
          'Pages',
          PART_ROOT,
          tag('Page', { ID: 0, NameU: 'One', Name: 'One' }, page + tag('Rel', { 'r:id': 'rId1' })),
        ),
        relations: [['page', 'visio/pages/page1.xml']],
      },
      {
        path: 'visio/pages/page1.xml',
        type: `${TYPES}.page+xml`,
        text: tag(
          'PageContents',
          PART_ROOT,
          tag('Shapes', {}, shapes.join('')) + (connects && tag('Connects', {}, connects)),
        ),
      },
      ...(master
        ? [
            {
              path: 'visio/masters/masters.xml',
              type: `${TYPES}.masters+xml`,
              text: tag('Masters', PART_ROOT, masterEntry),
              relations: [['master', 'visio/masters/master1.xml'] as const],
            },
            {
              path: 'visio/masters/master1.xml',
              type: `${TYPES}.master+xml`,
              text: tag('MasterContents', PART_ROOT, tag('Shapes', {}, master)),
            },
          ]
        : []),
    ],
    '',
  )
}

/** An open drawing with its pages as they stand. */
export class TestDrawing {
  readonly kernel = OfficeKernelInstance.from(createKernel)
  pages: readonly VsdxPage[]

  constructor(readonly bytes: Uint8Array) {
    // The kernel gets a copy, so that bytes keeps what the caller passed in, whatever the kernel
    // does with its own buffer.
    this.pages = this.kernel.open<{ model: { pages: readonly VsdxPage[] } }>(bytes.slice()).model.pages
  }

  get page(): VsdxPage {
    return this.pages[0]!
  }

  /**
   * For actions that are expected to succeed: the result is taken for granted, and pages has been
   * renewed by the time it is returned.
   */
  apply(...actions: readonly object[]): VsdxTransactionResult {
    return this.request({ op: 'apply', actions }).result!
  }

  request(request: { readonly op: string; readonly [member: string]: unknown }) {
    const reply = this.kernel.request<{ changes?: VsdxChanges; result?: VsdxTransactionResult }>(request)
    // A reply without changes leaves the same pages array in place, so a test can compare by
    // identity.
    if (reply.changes) this.pages = applyVsdxChanges(this.pages, reply.changes)
    return reply
  }

  /** The drawing as it comes back from its saved file. */
  reopened(): TestDrawing {
    return new TestDrawing(this.kernel.save())
  }
}
