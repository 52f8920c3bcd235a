import { toDataUrl } from '@/ooxml'
import { type DrawingNode, findBlock, findInlineNode, type WordBlock } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { figurePicture } from './figure-picture'

type FigureEditor = Pick<DocxEditorController, 'controller' | 'pictureUrl' | 'fontLineMetrics'>

interface FigureSize {
  /** Of the column, in pixels. */
  readonly widthPx: number
  readonly scale: number
}

const drawn = (
  { controller, pictureUrl, fontLineMetrics }: FigureEditor,
  blocks: readonly WordBlock[],
  objectIds: readonly string[],
  size: FigureSize,
) =>
  figurePicture(controller.getDocument(), {
    blocks,
    objectIds,
    ...size,
    // Asked again when a picture that was never shown has been read.
    pictureUrl: (picture) => pictureUrl.value(picture, picture.partPath),
    fontLineMetrics: fontLineMetrics.value,
    extendedCharts: controller.extendedCharts,
  })

/** Objects of the open document as one picture. */
export function drawFigure(
  editor: FigureEditor,
  { blockIds, drawingIds }: { readonly blockIds: readonly string[]; readonly drawingIds: readonly string[] },
  size: FigureSize,
) {
  const document = editor.controller.getDocument()
  return drawn(
    editor,
    blockIds.flatMap((id) => findBlock(document, id) ?? []),
    drawingIds,
    size,
  )
}

/** Sharp on screens with two dots for each pixel. */
const SCALE = 2
const LEAST_COLUMN = 600

/** A web page in which charts and diagrams are pictures. The page that comes in has only their words. */
export async function withDrawnFigures(page: Blob, editor: FigureEditor): Promise<Blob> {
  const html = new DOMParser().parseFromString(await page.text(), 'text/html')
  const places = html.querySelectorAll('[data-figure]')
  if (places.length === 0) return page
  for (const place of places) {
    const found = findInlineNode(editor.controller.getDocument(), place.getAttribute('data-figure')!)
    place.removeAttribute('data-figure')
    if (found?.node.type !== 'inlineDrawing' && found?.node.type !== 'inlinePicture') continue
    const { horizontalPosition: _, verticalPosition: __, alignment: ___, ...node } = found.node as DrawingNode
    const inLine: DrawingNode = { ...node, wrap: 'inline' }
    const widthPx = Math.max(LEAST_COLUMN, node.widthPx ?? 0)
    const blocks = [{ ...found.paragraph, format: {}, children: [inLine] }]
    try {
      const { blob, width, height } = await drawn(editor, blocks, [node.id], { widthPx, scale: SCALE })
      const picture = html.createElement('img')
      picture.src = toDataUrl(new Uint8Array(await blob.arrayBuffer()), blob.type)
      picture.width = Math.round(width / SCALE)
      picture.height = Math.round(height / SCALE)
      picture.alt = node.altText ?? place.textContent.trim()
      place.replaceChildren(picture)
    } catch {
      // Its words stay.
    }
  }
  return new Blob([`<!DOCTYPE html>\n${html.documentElement.outerHTML}`], { type: page.type })
}
