import type { WordSection } from '@/word/model'
import { wordProperties } from '@/word/render'
import { bodySize, type LayoutPage, type LayoutPiece, type SectionBand } from '@/word/layout'

export type PageView = 'print' | 'web'
type Style = Readonly<Record<string, string | undefined>>

const px = (length: number) => `${length}px`

const hash = (color: string) => `#${color.replace(/^#/, '')}`

/** What stands beside the paper. */
export interface BesidePage {
  readonly side: 'left' | 'right'
  readonly width: number
}

/** Holds the room of a page as it is shown: scaling alone wouldn't take any. */
export function pageSlotStyle({ geometry }: LayoutPage, zoom: number, { side, width }: BesidePage): Style {
  const size = { width: px(geometry.pageWidth * zoom), height: px(geometry.pageHeight * zoom) }
  const padding = side === 'left' ? 'paddingLeft' : 'paddingRight'
  return width > 0 ? { ...size, boxSizing: 'content-box', [padding]: px(width * zoom) } : size
}

/** A printed page's paper, at its size in the window. */
export const paperStyle = (page: LayoutPage, zoom: number): Style => ({
  ...pageFrameStyle(page, 'print'),
  ...(zoom !== 1 && { transform: `scale(${zoom})` }),
})

/** Size and paper of a page. */
export function pageFrameStyle({ section, geometry }: LayoutPage, view: PageView): Style {
  const { pageColor } = section
  const isPrint = view === 'print'
  return {
    width: px(geometry.pageWidth),
    minHeight: isPrint ? px(geometry.pageHeight) : undefined,
    [wordProperties.pageHeight]: isPrint ? px(geometry.pageHeight) : undefined,
    backgroundColor: pageColor ? hash(pageColor) : '#fff',
  }
}

/** A line round the page, as far inside of the paper as files say; nothing for a page without one. */
export function pageBorderStyle({ pageBorder }: LayoutPage['section']): Style | undefined {
  if (pageBorder?.preset !== 'box') return undefined
  return { inset: '24pt', border: `${pageBorder.sizePt ?? 1}pt solid ${hash(pageBorder.color ?? '808080')}` }
}

const leftMargin = ({ pageMargins }: LayoutPage['section']) => (pageMargins?.left ?? 96) + (pageMargins?.gutter ?? 0)

/** The margins, as far as header and footer leave them. They are those that the text was laid out with. */
function pageInsets({ section, geometry }: Pick<LayoutPage, 'section' | 'geometry'>) {
  const { pageWidth, pageHeight, bodyTop } = geometry
  const body = bodySize(geometry)
  const left = leftMargin(section)
  return {
    top: px(bodyTop),
    right: px(Math.max(0, pageWidth - left - body.width)),
    bottom: px(Math.max(0, pageHeight - bodyTop - body.height)),
    left: px(left),
  }
}

/** By these, objects find their places on the page. */
export function pagePlaceProperties(page: Pick<LayoutPage, 'section' | 'geometry'>): Style {
  const { top, right, bottom, left } = pageInsets(page)
  return {
    '--qrn-kit-docx-word-page-width': px(page.geometry.pageWidth),
    '--qrn-kit-docx-word-content-top': top,
    [wordProperties.contentRight]: right,
    [wordProperties.contentBottom]: bottom,
    [wordProperties.contentLeft]: left,
  }
}

export function pageContentStyle(page: LayoutPage, view: PageView): Style | undefined {
  const { top, right, bottom, left } = pageInsets(page)
  if (view === 'web') {
    // There is no paper around the text; objects that a page places stand to it as on paper.
    return {
      ...pagePlaceProperties(page),
      [wordProperties.pageHeight]: px(page.geometry.pageHeight),
      [wordProperties.pageAnchorX]: left,
      [wordProperties.pageAnchorY]: top,
    }
  }
  return {
    height: px(page.geometry.pageHeight),
    padding: `${top} ${right} ${bottom} ${left}`,
    // Pictures may be larger than the paper.
    overflow: 'clip',
    // Its lines begin at the right margin, however few they are.
    ...(page.geometry.isVertical && { writingMode: 'vertical-rl', width: px(page.geometry.pageWidth) }),
    ...pagePlaceProperties(page),
  }
}

export interface ColumnGroup {
  readonly key: string
  readonly blocks: readonly LayoutPiece[]
  readonly widthPx: number
  /** How many columns stand to its left. */
  readonly place: number
}

export interface ColumnBand {
  readonly key: string
  /** Nothing for a single column, whose blocks stand in the page itself. */
  readonly style?: Style
  readonly groups: readonly ColumnGroup[]
  readonly gridPitchPx?: number
  /** Between which columns a line stands: the tracks of their gaps. */
  readonly lines?: readonly number[]
}

type Frames = Pick<SectionBand, 'frames' | 'columns'>

const fromLeft = (columns: Frames['columns']) => columns.toSorted((a, b) => a.left - b.left)

function columnGroups(page: LayoutPage, { frames, columns }: Frames): ColumnGroup[] {
  const places = fromLeft(columns)
  return columns.map((place, column) => {
    const blocks = frames
      .filter((frame) => frame.column === column)
      .flatMap(({ start, end }) => page.blocks.slice(start, end))
    return { key: String(column), blocks, widthPx: place.width, place: places.indexOf(place) }
  })
}

/** Columns side by side, with their gaps as empty tracks. */
function gridStyle(columns: Frames['columns'], height?: number): Style {
  const tracks = fromLeft(columns).map(({ left, width }, index, all) => {
    const before = all[index - 1]
    return before ? `${px(left - before.left - before.width)} ${px(width)}` : px(width)
  })
  return {
    display: 'grid',
    gridTemplateColumns: tracks.join(' '),
    alignContent: 'start',
    height: height === undefined ? undefined : px(height),
  }
}

/** A line between columns stands in the middle of each gap. */
const linesBetween = ({ columnSeparator }: WordSection, { length }: Frames['columns']): Pick<ColumnBand, 'lines'> =>
  columnSeparator && length > 1 ? { lines: Array.from({ length: length - 1 }, (_, index) => 2 * index + 2) } : {}

/** A section that begins within a page has the page's height, but side margins of its own. */
function sideMargins(page: LayoutPage, { section }: SectionBand): Style {
  const left = leftMargin(section)
  const shift = left - leftMargin(page.section)
  const right = section.pageMargins?.right ?? 96
  if (page.geometry.isVertical || (shift === 0 && right === (page.section.pageMargins?.right ?? 96))) return {}
  return { marginLeft: px(shift), [wordProperties.contentLeft]: px(left), [wordProperties.contentRight]: px(right) }
}

/**
 * How the blocks of a page stand in columns, section by section where several share it. Without pages there are none, and
 * the text is as wide as the window has it.
 */
export function pageColumnBands(page: LayoutPage, windowPx?: number): readonly ColumnBand[] {
  const { geometry, sectionBands, columnFrames, blocks } = page
  const pitch = geometry.gridPitchPx === undefined ? {} : { gridPitchPx: geometry.gridPitchPx }
  const whole = (key: string, widthPx: number, some = blocks): ColumnBand => ({
    key,
    groups: [{ key: 'all', blocks: some, widthPx, place: 0 }],
    ...pitch,
  })
  if (windowPx !== undefined) return [whole('body', windowPx)]
  if (sectionBands?.length) {
    return sectionBands.map((band) => ({
      key: band.section.id,
      style: { ...gridStyle(band.columns, band.height), ...sideMargins(page, band) },
      groups: columnGroups(page, band),
      ...linesBetween(band.section, band.columns),
      ...pitch,
    }))
  }
  if (geometry.columnCount <= 1 || !columnFrames) return [whole('body', geometry.columnWidth)]
  const columns = { frames: columnFrames, columns: geometry.columns }
  const lines = linesBetween(page.section, geometry.columns)
  return [{ key: 'body', style: gridStyle(geometry.columns), groups: columnGroups(page, columns), ...lines, ...pitch }]
}
