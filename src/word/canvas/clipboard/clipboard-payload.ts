import { chartRowsHtml, rowsOfChartMarkup } from '@/graphics/charts'
import {
  OFFICE_DRAWING_MIME_TYPE,
  OFFICE_IMAGES_MIME_TYPE,
  OFFICE_TABLE_MIME_TYPE,
  type OfficeDrawingPayload,
  type OfficeImagesPayload,
  type OfficeTablePayload,
  serializeOfficeDrawingPayload,
  serializeOfficeImagesPayload,
  serializeOfficeTablePayload,
  tabSeparatedField,
  TEXT_OBJECT,
  TEXT_OBJECTS_MIME_TYPE,
  wrapClipboardHtmlWithToken,
} from '@/graphics/payloads'
import type { Point } from '@/graphics/shapes'
import { decodeXmlEntities } from '@/ooxml'
import type { ClipboardContent, DrawnObjects } from '@/ui/canvas'
import {
  blocksToHtml,
  type ClipboardFragment,
  drawingsAmongText,
  fragmentAsOfficeDrawing,
  fragmentAsOfficeImages,
  fragmentAsOfficeTable,
  fragmentPlainText,
  serializeClipboardFragment,
  textsOfBoxes,
  withLettersOfStyles,
  withWrittenNotes,
} from '@/word/model'

export const WORD_FRAGMENT_MIME = 'application/x-quarnel-word-fragment+json'

export interface ClipboardPayload {
  /** The fragment as text, which `parseClipboardFragment` reads. */
  readonly payload: string
  /** Stands in the HTML too: by it the canvas knows its own copy where a system keeps only texts. */
  readonly token: string
  readonly formats: ClipboardContent
  /** What stands among copied text, by the names of its places in the HTML. */
  readonly objects: DrawnObjects
}

export interface CopiedFrom {
  /** Names the document that the pictures belong to. */
  readonly origin?: string
  /** Of drawings that stand on one page. */
  readonly places?: ReadonlyMap<string, Point> | undefined
  readonly themeColors?: Readonly<Record<string, string>>
}

/** Charts that may become pictures elsewhere keep their colours. */
const withTheme = <Drawing extends { readonly charts?: readonly object[] }>(
  drawing: Drawing,
  themeColors: CopiedFrom['themeColors'],
): Drawing =>
  drawing.charts && themeColors
    ? { ...drawing, charts: drawing.charts.map((chart) => ({ ...chart, themeColors })) }
    : drawing

/** What a fragment becomes on the clipboard. `portable` is the fragment with what other editors need of its package. */
export function buildClipboardPayload(
  fragment: ClipboardFragment,
  { origin, places, themeColors }: CopiedFrom = {},
  portable: ClipboardFragment = fragment,
): ClipboardPayload {
  const payload = serializeClipboardFragment(portable, origin)
  const token = `quarnel-${Date.now().toString(36)}-${Math.random().toString().slice(2)}`
  const alone = fragmentAsOfficeDrawing(portable, places) as OfficeDrawingPayload | undefined
  const drawing = alone && withTheme(alone, themeColors)
  const among = drawing ? undefined : drawingsAmongText(portable, places)
  const written = withWrittenNotes(withLettersOfStyles(portable))
  const table = fragmentAsOfficeTable(withWrittenNotes(withLettersOfStyles(fragment))) as OfficeTablePayload | undefined
  const images = fragmentAsOfficeImages(portable) as OfficeImagesPayload | undefined
  // Other programs get the numbers of a chart.
  const [chart, ...others] = drawing?.elements.length || drawing?.diagrams?.length ? [] : (drawing?.charts ?? [])
  const rows = chart && others.length === 0 ? rowsOfChartMarkup(chart.markup) : undefined
  const customFormats = [
    ...(drawing ? [{ mime: OFFICE_DRAWING_MIME_TYPE, payload: serializeOfficeDrawingPayload(drawing) }] : []),
    ...(among
      ? [
          {
            mime: TEXT_OBJECTS_MIME_TYPE,
            payload: serializeOfficeDrawingPayload(withTheme(among.drawing, themeColors) as OfficeDrawingPayload),
          },
        ]
      : []),
    ...(table ? [{ mime: OFFICE_TABLE_MIME_TYPE, payload: serializeOfficeTablePayload(table) }] : []),
    ...(images ? [{ mime: OFFICE_IMAGES_MIME_TYPE, payload: serializeOfficeImagesPayload(images) }] : []),
  ]
  // What doesn't come along as an object stays text.
  const withObjects = (html: string) =>
    html.replaceAll(new RegExp(` ${TEXT_OBJECT}="([^"]*)"`, 'g'), (mark, id: string) =>
      among?.ids.includes(decodeXmlEntities(id)) ? mark : '',
    )
  return {
    payload,
    token,
    objects: new Map(among?.parts.map(([id, part]) => [id, withTheme(part, themeColors)])) as DrawnObjects,
    formats: {
      plainText: rows
        ? rows.map((row) => row.map(tabSeparatedField).join('\t')).join('\n')
        : fragmentPlainText(withWrittenNotes(fragment)),
      html: wrapClipboardHtmlWithToken(
        rows
          ? chartRowsHtml(rows)
          : withObjects(blocksToHtml(textsOfBoxes(written) ?? written.blocks, fragment.tableStyles)),
        token,
      ),
      customMime: WORD_FRAGMENT_MIME,
      customPayload: payload,
      customFormats,
    },
  }
}

export const fragmentOrigin = (payload: string): string | undefined =>
  /^\{"version":1,"origin":"([\w-]+)"/.exec(payload)?.[1]
