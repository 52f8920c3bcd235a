/*
 * Writes a notebook as gzipped Xournal XML. Boards are first turned into sheets, then anything the
 * format would lose stops the export, and only after that are pages, layers and elements written
 * as nested tags. The writers rely on this order and don't check for losses again.
 */
import { gzipSync } from 'fflate'
import { attributeText, escapeXml10Text } from '@/ooxml'
import type { FindBrush } from './brushes/brush'
import { getBrushPlugin, pointWidth } from './brushes/registry'
import { NotebookFailure } from './failure'
import { pageContentBounds, translateElement } from './geometry'
import {
  isInfiniteBoard,
  type NotebookDocument,
  type NotebookElement,
  type NotebookPage,
  type StrokeElement,
  type StrokePoint,
} from './records'

export const XOURNAL_MIME_TYPE = 'application/x-xopp'

const LARGEST_SHEET = 5000

/**
 * Only builds the failure; callers have to throw it.
 */
const cannotKeep = (code: string, what: string) =>
  new NotebookFailure(code, `Xournal cannot preserve ${what}. Save as .vornpad, PNG or PDF to retain its appearance.`)

function onSheet(page: NotebookPage): NotebookPage {
  if (!isInfiniteBoard(page)) return page
  // The sheet becomes as large as the content, whose top left corner moves to the origin: content
  // from -200 to 400 across gives a width of 600 and a shift of 200.
  const { x, y, width, height } = pageContentBounds(page)
  if (width > LARGEST_SHEET || height > LARGEST_SHEET) {
    throw new NotebookFailure(
      'XournalBoard',
      'This board is too large for Xournal paper. Export PNG or PDF, or save .vornpad.',
    )
  }
  const layers = page.layers.map((layer) => ({
    ...layer,
    elements: layer.elements.map((element) => translateElement(element, -x, -y)),
  }))
  // Tapes, scenes and a background keep their old positions here, which does no harm as
  // refuseLosses turns such pages down.
  return { ...page, infinite: false, width, height, layers }
}

function refuseLosses(pages: readonly NotebookPage[], findBrush: FindBrush): void {
  const elements = pages.flatMap((page) => page.layers.flatMap((layer) => layer.elements))
  const strokes = elements.filter((element) => element.kind === 'stroke')
  // Cutouts count as well, because they shape the ink even after the tape itself is gone.
  if (pages.some(({ tapes }) => tapes?.length) || strokes.some(({ cutouts }) => cutouts?.length)) {
    throw cannotKeep('XournalTape', 'masking tape')
  }
  if (strokes.some(({ erasures }) => erasures?.length)) throw cannotKeep('XournalErasing', 'path erasing')
  // Strokes without a brush pass. A brush that can't be found is refused like one that isn't
  // marked for Xournal.
  if (strokes.some(({ penStyle }) => penStyle !== undefined && !findBrush(penStyle)?.xournal)) {
    throw cannotKeep('XournalBrush', 'this brush plugin')
  }
  const losesMore = ({ background, paper, bookmarked, scenes, layers }: NotebookPage) =>
    background || paper === 'dotted' || bookmarked || scenes?.length || layers.some(({ visible }) => !visible)
  if (elements.some(({ kind }) => kind === 'image') || pages.some(losesMore)) {
    throw new NotebookFailure(
      'XournalSettings',
      'Xournal export cannot preserve embedded photos, image backgrounds, dotted paper, bookmarks, scenes or hidden ' +
        'layers. Save as .vornpad to retain these settings.',
    )
  }
}

/** At most four decimals, never an exponent. */
const written = (value: number) => String(Number(value.toFixed(4)))

/**
 * Attribute values are escaped here but the content is not, since it may hold nested tags; plain
 * text must be escaped by the caller.
 */
const tag = (name: string, attributes: Readonly<Record<string, string>>, content = '') => {
  const list = Object.entries(attributes).map(([key, value]) => ` ${key}="${attributeText(value)}"`)
  return `<${name}${list.join('')}>${content}</${name}>`
}

function writeStroke(stroke: StrokeElement, findBrush: FindBrush): string {
  const [first] = stroke.points
  // A dot is written as a tiny line of two points. The shift of 0.001 is large enough to survive
  // rounding to four decimals.
  const points: readonly StrokePoint[] =
    stroke.points.length > 1 ? stroke.points : [first!, { ...first!, x: first!.x + 0.001 }]
  // Together with the stroke's own width in front, this gives a pen stroke as many widths as
  // points. A highlighter keeps the single one.
  const widths =
    stroke.tool === 'highlighter' ? [] : points.slice(1).map((point) => pointWidth(stroke, point, findBrush))
  // Two hex digits: an opacity of 0.5 gives 127.5, rounded to 128, so 80; the padding turns 5 into
  // 05.
  const alpha = Math.round(stroke.opacity * 255)
    .toString(16)
    .padStart(2, '0')
  return tag(
    'stroke',
    { tool: stroke.tool, color: stroke.color + alpha, width: [stroke.width, ...widths].map(written).join(' ') },
    points.map(({ x, y }) => `${written(x)} ${written(y)}`).join(' '),
  )
}

function writeElement(element: NotebookElement, findBrush: FindBrush): string {
  if (element.kind === 'stroke') return writeStroke(element, findBrush)
  // Not reached in an export, where images were refused before; it leaves text as the remaining
  // kind.
  if (element.kind === 'image') return ''
  const { font = 'sans-serif', size, x, y, color, text } = element
  const attributes = { font, size: written(size), x: written(x), y: written(y), color: `${color}ff` }
  return tag('text', attributes, escapeXml10Text(text))
}

const paperStyles = { plain: 'plain', ruled: 'ruled', grid: 'graph', dotted: 'dotted' }

/** The bytes of a compressed Xournal file. Refuses notebooks that would look otherwise there, and says what would. */
export function exportXournal(
  notebook: NotebookDocument,
  findBrush: FindBrush = getBrushPlugin,
): Uint8Array<ArrayBuffer> {
  // Comes before the check for losses, so a board that is too large is reported as such even if it
  // also has tape.
  const sheets = notebook.pages.map(onSheet)
  refuseLosses(sheets, findBrush)
  const pages = sheets.map(({ width, height, color, paper, layers }) => {
    const background = tag('background', { type: 'solid', color: `${color}ff`, style: paperStyles[paper] })
    const content = layers.map(({ name, elements }) =>
      tag('layer', { name }, elements.map((element) => writeElement(element, findBrush)).join('')),
    )
    return tag('page', { width: written(width), height: written(height) }, background + content.join(''))
  })
  const root = tag(
    'xournal',
    { version: '0.4.8', fileversion: '4', creator: 'Vornhall' },
    `<title>${escapeXml10Text(notebook.title)}</title>${pages.join('')}`,
  )
  const xml = `<?xml version="1.0" encoding="UTF-8"?>${root}`
  // The fixed time keeps the clock out of the gzip header, so equal notebooks give equal bytes.
  return gzipSync(new TextEncoder().encode(xml), { mtime: 0 })
}
