/*
 * Gives out a figure of the document, as a picture for the caller or as content for another
 * document. `renderFigure` stores a PNG among the output resources and delivers it, while
 * `captureFigureTransfer` hands a PNG or a DOCX to `storeCaptured`. Both note the revision, do the
 * slow work and compare the revision again before they store anything, so the result belongs to
 * the revision it names. The drawing is left to `renderFigurePng`; without it a PNG is refused,
 * but a DOCX can still be made.
 */
import { type AiOutputResourceManager, deliverAiOutputResource } from '@/core/ai'
import { findTopLevelBlock } from '@/word/model'
import { DOCX_MIME_TYPE } from '../../session'
import { invalid, refusal } from '../errors'
import { requireFigure, type VisualFigure } from '../figures'
import { sectionLayoutSummary, sectionsOfBlocks } from '../reading/section-layout'
import { type CapturePorts, storeCaptured } from './content-capture'

export interface FigurePicture {
  readonly blob: Blob
  /** Pixels. */
  readonly width: number
  readonly height: number
}

/** Draws a figure as the page shows it. */
export type RenderFigurePng = (
  figure: VisualFigure,
  /** `widthPx` is that of the column. */
  options: { readonly scale: number; readonly widthPx: number },
) => Promise<FigurePicture>

export interface FigurePorts extends CapturePorts {
  readonly renderFigurePng?: RenderFigurePng
}

/**
 * Without an expected revision, the current one is accepted and returned. Callers pass it in again
 * after their slow work: if 7 came back at first and the document is at 8 by then, the second call
 * throws `RevisionConflict`.
 */
function assertFigureRevision({ controller }: FigurePorts, expected: number | undefined): number {
  const revision = controller.getRevision()
  if (expected === undefined || expected === revision) return revision
  const message = `Document revision changed from ${expected} to ${revision}. Refresh the figure before capture.`
  throw refusal('RevisionConflict', message, { revision })
}

async function renderPng(
  { controller, renderFigurePng }: FigurePorts,
  figure: VisualFigure,
  scale: number,
): Promise<FigurePicture> {
  if (!renderFigurePng) throw refusal('NotSupported', 'There is no editor on screen to draw the figure.')
  const document = controller.getDocument()
  // Sections are looked up by top-level blocks, so the block around the figure's first one is
  // found first. Its section decides the column width.
  const top = findTopLevelBlock(document, figure.blockIds[0]!)
  const { columnWidthPx: widthPx } = sectionLayoutSummary(sectionsOfBlocks(document).get(top!.id)!)
  const picture = await renderFigurePng(figure, { scale, widthPx })
  // Callers label the result as PNG without looking at it again, so any other type has to stop
  // here.
  if (picture.blob.type === 'image/png') return picture
  throw invalid('Figure renderer must return a PNG blob.')
}

/**
 * `scale` and `delivery` count only for `renderFigure`, and `representation` only for
 * `captureFigureTransfer`.
 */
export interface FigureRequest {
  readonly figureId: string
  readonly expectedRevision?: number
  readonly scale?: number
  readonly delivery?: 'handle' | 'hostPath' | 'clipboard'
  readonly representation?: 'png' | 'docx'
}

/** A figure as a picture, which the caller fetches by a handle. */
export async function renderFigure(
  ports: FigurePorts,
  { figureId, expectedRevision, scale = 1, delivery = 'handle' }: FigureRequest,
  resources: AiOutputResourceManager,
) {
  const revision = assertFigureRevision(ports, expectedRevision)
  const figure = requireFigure(ports.controller.getDocument(), figureId)
  const { blob, width, height } = await renderPng(ports, figure, scale)
  // People can go on editing while the picture is drawn. A picture of an outdated figure is
  // dropped before it becomes a resource.
  assertFigureRevision(ports, revision)
  const stored = await resources.create(blob, { extension: 'png', width, height })
  const resource = await deliverAiOutputResource(resources, stored, delivery, ports.getContext())
  const { caption } = figure
  return { figureId, revision, ...(caption && { caption }), format: 'png', width, height, resource }
}

/**
 * Counts UTF-16 units, and limits the plain text only of a PNG without a caption.
 */
const LONGEST_SUMMARY = 512

/** A figure for another document: as one picture, or with its drawings as they are. */
export async function captureFigureTransfer(ports: FigurePorts, request: FigureRequest) {
  const { controller } = ports
  const revision = assertFigureRevision(ports, request.expectedRevision)
  const figure = requireFigure(controller.getDocument(), request.figureId)
  const { caption, text, range } = figure
  // A DOCX is made unless `png` is asked for. The picture is drawn at scale 1, whatever the
  // request says.
  const payload =
    request.representation === 'png'
      ? {
          plainText: caption ?? text.slice(0, LONGEST_SUMMARY),
          binary: [{ mime: 'image/png', blob: (await renderPng(ports, figure, 1)).blob }],
        }
      : {
          plainText: controller.getRangeText(range),
          binary: [
            {
              mime: DOCX_MIME_TYPE,
              blob: await controller.exportSelectionAsDocx(range, { expectedRevision: revision }),
            },
          ],
        }
  assertFigureRevision(ports, revision)
  return storeCaptured(ports, payload, revision, caption ?? 'Document figure', 'Captured figure')
}
