import {
  type AdvancedObject,
  childrenOf,
  type ClipboardFragment,
  type DrawingNode,
  type ExtendedChart,
  holdsOnlyObjects,
  type InlineNode,
  looksOfBlocks,
  mapInlineNodes,
  mapNoteObjects,
  parseClipboardFragment,
  type RichTextObject,
  type WordBlock,
  type WordDocument,
  type WordDrawingElement,
} from '@/word/model'
import { isExtendedChart, portableChartMarkup } from '@/graphics/charts'
import { toDataUrl } from '@/ooxml'
import { shownSize } from '@/ui/canvas'
import { drawingAsShown } from '@/word/layout'
import { type ExtendedChartLayout, extendedChartPicture, type WordRendering } from '@/word/render'
import type { CopiedParts } from '../canvas-props'
import { buildClipboardPayload, type ClipboardPayload, type CopiedFrom, fragmentOrigin } from './clipboard-payload'
import { gridOfCopied } from './line-grid'

/** A picture that only its own document can show: by a relationship of its package, or by registered media. */
type Borrowed = Extract<InlineNode, { type: 'inlinePicture' }>
type BorrowedElement = WordDrawingElement & { readonly kind: 'image' }

export interface InsertedPicture {
  readonly id: string
  readonly mimeType: string
  readonly data: Uint8Array<ArrayBuffer>
}

type PictureChange = <Picture extends Borrowed | BorrowedElement>(picture: Picture) => Picture | undefined

/** Blocks with other pictures, those of drawings and text boxes included. Without one the place is empty. */
function mapPictures(blocks: readonly WordBlock[], change: PictureChange): WordBlock[] {
  const element = (one: WordDrawingElement): WordDrawingElement | [] => {
    if (one.kind === 'image') return change(one as BorrowedElement) ?? []
    return one.textBlocks ? { ...one, textBlocks: mapPictures(one.textBlocks, change) } : one
  }
  const inlines = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.flatMap((node) => {
      if (node.type === 'inlinePicture') return change(node) ?? []
      if (node.type === 'inlineDrawing') return [{ ...node, elements: node.elements.flatMap(element) }]
      const children = childrenOf(node)
      return [children ? ({ ...node, children: inlines(children) } as InlineNode) : node]
    })
  return blocks.map((block): WordBlock => {
    if (block.type === 'paragraph') return { ...block, children: inlines(block.children) }
    if (block.type !== 'table') return block
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: mapPictures(cell.blocks, change) })),
    }))
    return { ...block, rows }
  })
}

/** A fragment with other pictures, those of its notes included. */
function mapFragmentPictures(fragment: ClipboardFragment, change: PictureChange): ClipboardFragment {
  const { footnotes, endnotes } = fragment
  const inNote = (node: RichTextObject['node']) => (node.type === 'inlinePicture' ? change(node) : node)
  return {
    ...fragment,
    blocks: mapPictures(fragment.blocks, change),
    ...(footnotes && { footnotes: mapNoteObjects(footnotes, inNote) }),
    ...(endnotes && { endnotes: mapNoteObjects(endnotes, inNote) }),
  }
}

/**
 * What was copied last on this page. Its documents get it as it is: texts on the clipboard carry neither pictures nor
 * foreign markup.
 */
let copied:
  | {
      readonly built: ClipboardPayload
      readonly fragment: ClipboardFragment
      readonly pictures: ReadonlyMap<string, Promise<Blob | undefined>>
      /** The parts of charts, by the ids of their drawings. */
      readonly charts: ReadonlyMap<string, string>
    }
  | undefined

const bytesOf = async (url: string): Promise<Blob | undefined> => {
  try {
    return await (await fetch(url)).blob()
  } catch {
    return undefined // Its document was closed meanwhile.
  }
}

interface CopiedObject {
  readonly kind: string
  readonly partPath?: string
  readonly markup?: string
  /** What a document of texts draws a chart of the newer kinds by. */
  readonly record?: ExtendedChart
  readonly data?: { readonly nodes?: readonly { readonly pictureRelationshipId?: string }[] }
}

const changeDrawings = (
  fragment: ClipboardFragment,
  change: (drawing: DrawingNode) => DrawingNode,
): ClipboardFragment => ({
  ...fragment,
  blocks: mapInlineNodes(fragment.blocks, (node) => (node.type === 'inlineDrawing' ? change(node) : node)),
})

/** Those of the newer kinds stand as pictures in the text. */
function chartOf(node: InlineNode): Partial<CopiedObject> | undefined {
  if (node.type === 'inlinePicture') return node.extendedChart && { partPath: node.extendedChart.partPath }
  return node.type === 'inlineDrawing' && node.advancedObject?.kind === 'chart' ? node.advancedObject : undefined
}

/** The parts of the charts in a fragment. */
function chartParts({ blocks }: ClipboardFragment, parts: CopiedParts | undefined): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  mapInlineNodes(blocks, (node) => {
    const { partPath, markup } = chartOf(node) ?? {}
    const source = markup ?? (partPath === undefined ? undefined : parts?.text(partPath))
    const portable = portableChartMarkup(source, undefined)
    if (portable !== undefined) found.set(node.id, portable)
    return node
  })
  return found
}

/** All charts as other editors know them. */
const withChartParts = (fragment: ClipboardFragment, charts: ReadonlyMap<string, string>): ClipboardFragment => ({
  ...fragment,
  blocks: mapInlineNodes(fragment.blocks, (node) => {
    const markup = charts.get(node.id)
    if (markup === undefined) return node
    if (node.type === 'inlineDrawing') return { ...node, advancedObject: { ...node.advancedObject!, markup } }
    const { src: _, relationshipId: __, extendedChart: record, ...frame } = node as Borrowed
    return { ...frame, type: 'inlineDrawing', elements: [], advancedObject: { kind: 'chart', markup, record } }
  }),
})

/** Documents of others get a picture of each chart of the newer kinds, as it looked where it was copied. */
async function withPicturesOfCharts(
  fragment: ClipboardFragment,
  layout: ExtendedChartLayout | undefined,
): Promise<ClipboardFragment> {
  const waiting: Promise<readonly [id: string, src: string | undefined]>[] = []
  changeDrawings(fragment, (drawing) => {
    const { id, widthPx: width = 480, heightPx: height = 288, advancedObject } = drawing
    const { markup = '', record } = (advancedObject ?? {}) as Partial<CopiedObject>
    const size = { width, height }
    const draw = async () =>
      (record && layout && (await extendedChartPicture(layout, record, size))) ??
      (await import('@/graphics/charts/view')).chartPicture(markup, size)
    if (isExtendedChart(markup)) waiting.push(draw().then((src) => [id, src]))
    return drawing
  })
  const pictures = new Map(await Promise.all(waiting))
  if (pictures.size === 0) return fragment
  const blocks = mapInlineNodes(fragment.blocks, (node) => {
    const src = pictures.get(node.id)
    if (node.type !== 'inlineDrawing' || src === undefined) return node
    const { elements: _, advancedObject: __, ...frame } = node
    return { ...frame, type: 'inlinePicture', src }
  })
  return { ...fragment, blocks }
}

/** So much of a text's pictures goes along with it to other programs, in letters. */
const MOST_PICTURE_DATA = 16_000_000

/** A fragment as other editors need it, with the bytes of its pictures. */
function withPictureData(fragment: ClipboardFragment, parts: CopiedParts): ClipboardFragment {
  let room = holdsOnlyObjects(fragment) ? Infinity : MOST_PICTURE_DATA
  const whole = mapFragmentPictures(fragment, (picture) => {
    const src = picture.src || (room > 0 ? parts.picture(picture, picture.partPath) : undefined)
    room -= src?.length ?? 0
    return src ? { ...picture, src } : picture
  })
  return changeDrawings(whole, (drawing) => {
    const { kind, partPath, data } = (drawing.advancedObject ?? {}) as Partial<CopiedObject>
    if (kind !== 'smartArt' || !data?.nodes?.some((node) => node.pictureRelationshipId)) return drawing
    const nodes = data.nodes.map((node) => {
      const { pictureRelationshipId: relationshipId } = node
      const pictureSource = relationshipId && parts.picture({ relationshipId }, partPath)
      return pictureSource ? { ...node, pictureSource } : node
    })
    return { ...drawing, advancedObject: { ...drawing.advancedObject!, data: { ...data, nodes } } }
  })
}

/** Makes of a fragment what goes to the clipboard, and keeps it. */
export function keepCopied(
  document: WordDocument,
  fragment: ClipboardFragment,
  source: CopiedFrom,
  urlOf: WordRendering['pictureUrl'],
  parts?: CopiedParts,
): ClipboardPayload {
  const grid = gridOfCopied(document, fragment)
  const whole = { ...fragment, ...looksOfBlocks(document, fragment.blocks), ...(grid && { grid }) }
  const pictures = new Map<string, Promise<Blob | undefined>>()
  mapFragmentPictures(fragment, (picture) => {
    const url = picture.src ? undefined : urlOf(picture) || parts?.picture(picture, picture.partPath)
    if (url) pictures.set(picture.id, bytesOf(url))
    return picture
  })
  const charts = chartParts(whole, parts)
  const portable = withChartParts(whole, charts)
  const illustrated = parts ? withPictureData(portable, parts) : portable
  // Other editors don't let boxes grow with their texts.
  const shown = changeDrawings(illustrated, (drawing) => drawingAsShown(document, drawing))
  const { themeColors } = document
  const built = buildClipboardPayload(portable, { ...source, ...(themeColors && { themeColors }) }, shown)
  copied = { built, fragment: whole, pictures, charts }
  return built
}

/** The fragment that a clipboard's texts stand for, and the document that it comes from. */
export function readCopied(
  payload: string,
  token: string | undefined,
): { readonly fragment: ClipboardFragment; readonly origin: string | undefined } | undefined {
  const isLast = copied && (payload ? payload === copied.built.payload : token === copied.built.token)
  const fragment = isLast ? copied!.fragment : parseClipboardFragment(payload)
  return fragment && { fragment, origin: fragmentOrigin(isLast ? copied!.built.payload : payload) }
}

/** A fragment back in its own document, which has all styles and lists. */
export function ownFragment(fragment: ClipboardFragment): ClipboardFragment {
  const { styles: _, tableStyles: __, numberingDefinitions: ___, ...own } = fragment
  return own
}

/** Sources that only a document can hold, which draws them. */
const unshown = /^data:(?:image\/tiff?|[^;,]*[ew]mf)[;,]/i

/** A fragment of another document, with the bytes of its pictures. One that can't be had anymore is left out. */
export async function adoptFragment(
  fragment: ClipboardFragment,
  layout?: ExtendedChartLayout,
): Promise<{ readonly fragment: ClipboardFragment; readonly mediaAssets: readonly InsertedPicture[] }> {
  const mediaAssets = new Map<string, InsertedPicture>()
  const pictures = new Map(copied?.pictures)
  mapFragmentPictures(fragment, (picture) => {
    if (unshown.test(picture.src ?? '')) pictures.set(picture.id, bytesOf(picture.src!))
    return picture
  })
  for (const [id, bytes] of pictures) {
    const blob = await bytes
    if (!blob) continue
    const data = new Uint8Array(await blob.arrayBuffer())
    mediaAssets.set(id, { id: `word-pasted-${crypto.randomUUID()}`, mimeType: blob.type || 'image/png', data })
  }
  const used = new Set<InsertedPicture>()
  const whole = await withPicturesOfCharts(withChartParts(fragment, copied?.charts ?? new Map()), layout)
  const own = mapFragmentPictures(whole, (picture) => {
    const { relationshipId: _, partPath: __, assetId: ___, ...rest } = picture
    const { svgRelationshipId: ____, embeddedObject: _____, ...own } = rest as Partial<Borrowed>
    if (own.src && !unshown.test(own.src)) return own as typeof picture
    const asset = mediaAssets.get(picture.id)
    if (!asset) return undefined
    used.add(asset)
    return { ...own, src: '', assetId: asset.id } as typeof picture
  })
  // The record of a chart is read again, in the colours of its new document.
  const adopted = changeDrawings(own, (drawing) => {
    const { kind, markup } = (drawing.advancedObject ?? {}) as Partial<CopiedObject>
    const isWhole = kind === 'chart' && markup !== undefined
    return isWhole ? { ...drawing, advancedObject: { kind, editable: true, markup } as AdvancedObject } : drawing
  })
  return { fragment: { styles: [], ...adopted }, mediaAssets: [...used] }
}

/** A fragment that holds the bytes of its pictures itself, for a text that has no place for them beside it. */
export function withPicturesWithin(
  fragment: ClipboardFragment,
  mediaAssets: readonly { readonly id: string }[] = [],
): ClipboardFragment {
  const pictures = mediaAssets as readonly InsertedPicture[]
  const sources = new Map(pictures.map(({ id, mimeType, data }) => [id, toDataUrl(data, mimeType)]))
  const blocks = mapPictures(fragment.blocks, (picture) => {
    const { assetId, ...own } = picture as Borrowed
    const src = assetId === undefined ? undefined : sources.get(assetId)
    return src === undefined ? picture : ({ ...own, src } as typeof picture)
  })
  return { ...fragment, blocks }
}

/** Between the margins of a letter. */
const WIDEST_PICTURE = 624

/** A fragment whose pictures all have a size, no wider than the text. One that can't be drawn is left out. */
export async function withPictureSizes(
  fragment: ClipboardFragment,
  widest = WIDEST_PICTURE,
): Promise<ClipboardFragment> {
  const sizes = new Map<string, { readonly widthPx: number; readonly heightPx: number }>()
  const waiting: Promise<void>[] = []
  mapPictures(fragment.blocks, (picture) => {
    const image = new Image()
    image.src = picture.src!
    const measure = () => {
      const { widthPx: given, heightPx } = picture as Borrowed
      const own = { width: image.naturalWidth, height: image.naturalHeight }
      const { width, height } = shownSize({ width: given, height: heightPx }, own)
      const scale = Math.min(1, widest / width)
      sizes.set(picture.id, { widthPx: width * scale, heightPx: height * scale })
    }
    waiting.push(image.decode().then(measure, () => undefined))
    return picture
  })
  await Promise.all(waiting)
  const blocks = mapPictures(fragment.blocks, (picture) => {
    const size = sizes.get(picture.id)
    return size && { ...picture, ...size }
  })
  return { ...fragment, blocks }
}
