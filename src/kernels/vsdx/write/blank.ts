/*
 * Holds the parts that any new package here starts from, and puts them together as a drawing with
 * one empty page. The document part carries settings, colours and a chain of styles in which one
 * root style states every default and the others only say what differs. Stencils use the same
 * document and windows parts, so a change to them reaches both kinds of file. Sizes are given in
 * inches throughout.
 */
import { officeNamespace, tag } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import { DEFAULT_COLORS } from '../sheet/palette'
import { cellTag } from './sheet-editor'
import { createDrawingPackage } from './new-package'

const NAMESPACE = 'http://schemas.microsoft.com/office/visio/2012/main'
const RELATIONSHIPS = officeNamespace('r')
/**
 * Beginning of the content types; each part adds its own ending, such as .masters+xml.
 */
export const TYPES = 'application/vnd.ms-visio'
/**
 * Attributes for the root of every part written here. Preserved space matters because blanks and
 * line breaks in a shape's text are content.
 */
export const PART_ROOT = { xmlns: NAMESPACE, 'xmlns:r': RELATIONSHIPS, 'xml:space': 'preserve' }

export interface BlankOptions {
  readonly pageName?: string
  readonly widthInches?: number
  readonly heightInches?: number
}

/**
 * Full set of defaults for style 0, which has no parent to fall back on. Lengths are inches: a
 * line of 1/96 is one pixel wide, margins of 4/72 are four points.
 */
const LOOK: readonly (readonly [string, string | number])[] = [
  ['LineWeight', 1 / 96],
  ['LineColor', '#000000'],
  ['LinePattern', 1],
  ['Rounding', 0],
  ['BeginArrow', 0],
  ['EndArrow', 0],
  ['BeginArrowSize', 2],
  ['EndArrowSize', 2],
  ['LineCap', 0],
  ['LineColorTrans', 0],
  ['FillForegnd', '#ffffff'],
  ['FillBkgnd', '#ffffff'],
  ['FillPattern', 1],
  ['FillForegndTrans', 0],
  ['FillBkgndTrans', 0],
  ['ShdwPattern', 0],
  ['LeftMargin', 4 / 72],
  ['RightMargin', 4 / 72],
  ['TopMargin', 4 / 72],
  ['BottomMargin', 4 / 72],
  ['VerticalAlign', 1],
  ['TextBkgnd', 0],
  ['DefaultTabStop', 0.5],
  ['TextDirection', 0],
]
/**
 * Text size is in inches as well: 12/72 is 12 points.
 */
const CHARACTERS: readonly (readonly [string, string | number])[] = [
  ['Font', 'Calibri'],
  ['Color', '#000000'],
  ['Style', 0],
  ['Size', 12 / 72],
]

const cells = (list: readonly (readonly [string, string | number])[]) =>
  list.map(([name, value]) => cellTag(name, value)).join('')
/**
 * Sections made here have a single row, number 0.
 */
const section = (name: string, list: readonly (readonly [string, string | number])[]) =>
  tag('Section', { N: name }, tag('Row', { IX: 0 }, cells(list)))

// Other programs take all that follows a style without cells for a part of it, such as the rows of formats of texts.
const ENABLED = cells([
  ['EnableLineProps', 1],
  ['EnableFillProps', 1],
  ['EnableTextProps', 1],
])

/**
 * The switches come before a style's own cells, so even a style without content, like Normal, has
 * cells of its own.
 */
function style(ID: number, name: string, base: number | undefined, content = ''): string {
  const names = { NameU: name, IsCustomNameU: 1, Name: name, IsCustomName: 1 }
  return tag('StyleSheet', { ID, ...names, LineStyle: base, FillStyle: base, TextStyle: base }, ENABLED + content)
}

/** The main part of a drawing or stencil: colours, fonts and the styles that shapes rest on. */
export function documentPart(): string {
  // The style numbers here refer to the IDs in the list of styles below: 3 is Normal and 4 is
  // Guide. Changing an ID there means changing it here too.
  const settings = tag(
    'DocumentSettings',
    { TopPage: 0, DefaultTextStyle: 3, DefaultLineStyle: 3, DefaultFillStyle: 3, DefaultGuideStyle: 4 },
    '<GlueSettings>9</GlueSettings><SnapSettings>65847</SnapSettings><SnapExtensions>34</SnapExtensions>' +
      '<SnapAngles/><DynamicGridEnabled>1</DynamicGridEnabled><ProtectStyles>0</ProtectStyles>' +
      '<ProtectShapes>0</ProtectShapes><ProtectMasters>0</ProtectMasters><ProtectBkgnds>0</ProtectBkgnds>',
  )
  // A colour's place in the palette becomes its index, so the order of DEFAULT_COLORS matters.
  const colors = DEFAULT_COLORS.map((RGB, IX) => tag('ColorEntry', { IX, RGB }))
  const alignment = section('Paragraph', [
    ['HorzAlign', 1],
    ['Bullet', 0],
  ])
  // Styles inherit by ID: Text Only, None and Guide rest on Normal (3), Normal on Theme (6), and
  // Theme on No Style (0), where the chain ends. A fill pattern for Normal is thus found in style
  // 0, while None overrides it with 0. Keep the chain free of loops and every base present.
  const styles = [
    style(0, 'No Style', undefined, cells(LOOK) + section('Character', CHARACTERS) + alignment),
    style(
      1,
      'Text Only',
      3,
      cells([
        ['LinePattern', 0],
        ['FillPattern', 0],
      ]),
    ),
    style(
      2,
      'None',
      3,
      cells([
        ['LinePattern', 0],
        ['FillPattern', 0],
      ]),
    ),
    style(3, 'Normal', 6),
    style(
      4,
      'Guide',
      3,
      cells([
        ['LineColor', '#7f7f7f'],
        ['LinePattern', 23],
        ['FillPattern', 0],
      ]),
    ),
    style(6, 'Theme', 0),
  ]
  const sheet = tag('DocumentSheet', { NameU: 'TheDoc', Name: 'TheDoc', LineStyle: 0, FillStyle: 0, TextStyle: 0 })
  return tag(
    'VisioDocument',
    PART_ROOT,
    settings +
      tag('Colors', {}, colors.join('')) +
      tag('FaceNames', {}, tag('FaceName', { NameU: 'Calibri' })) +
      tag('StyleSheets', {}, styles.join('')) +
      sheet,
  )
}

/**
 * Page 0 is the ID that createBlank gives its page.
 */
export const windowsPart = (): string =>
  tag(
    'Windows',
    PART_ROOT,
    tag('Window', { ID: 0, WindowType: 'Drawing', ContainerType: 'Page', Page: 0, ViewScale: -1 }),
  )

/**
 * Turns down NaN and infinity as well as zero and negative sizes, naming the option at fault.
 */
const checkedSize = (name: string, value: number) => {
  if (Number.isFinite(value) && value > 0) return value
  throw new KernelFailure('InvalidArgument', `${name} must be a number above 0.`)
}

/** A drawing with one empty page. */
export function createBlank({
  pageName = 'Page-1',
  widthInches = 8.5,
  heightInches = 11,
}: BlankOptions = {}): Uint8Array {
  // Defaults apply only to options left out; both sizes are checked before anything is built, so a
  // bad one yields an error and no half-made package.
  const [width, height] = [checkedSize('widthInches', widthInches), checkedSize('heightInches', heightInches)]
  const page = tag(
    'Page',
    { ID: 0, NameU: pageName, IsCustomNameU: 1, Name: pageName, IsCustomName: 1 },
    tag(
      'PageSheet',
      { LineStyle: 0, FillStyle: 0, TextStyle: 0 },
      cells([
        ['PageWidth', width],
        ['PageHeight', height],
        ['ShdwOffsetX', 0.125],
        ['ShdwOffsetY', -0.125],
        ['PageScale', 1],
        ['DrawingScale', 1],
        ['DrawingSizeType', 3],
        ['DrawingScaleType', 0],
      ]),
    ) + tag('Rel', { 'r:id': 'rId1' }),
  )
  // The relation names tie the parts together: document.xml leads to pages.xml, whose only
  // relation, rId1 in the page entry, leads to page1.xml. That page starts without any shapes.
  return createDrawingPackage([
    {
      path: 'visio/document.xml',
      type: `${TYPES}.drawing.main+xml`,
      text: documentPart(),
      relations: [
        ['windows', 'visio/windows.xml'],
        ['pages', 'visio/pages/pages.xml'],
      ],
    },
    { path: 'visio/windows.xml', type: `${TYPES}.windows+xml`, text: windowsPart() },
    {
      path: 'visio/pages/pages.xml',
      type: `${TYPES}.pages+xml`,
      text: tag('Pages', PART_ROOT, page),
      relations: [['page', 'visio/pages/page1.xml']],
    },
    { path: 'visio/pages/page1.xml', type: `${TYPES}.page+xml`, text: tag('PageContents', PART_ROOT) },
  ])
}
