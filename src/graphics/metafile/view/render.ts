/*
 * Entry points that parse a metafile, size a canvas and play the document onto it, with results as
 * canvas, PNG blob or data URL. They all end in renderMetafileDocument, which draws at once and
 * can't wait for anything. The asynchronous ones therefore decode compressed pictures and load
 * fonts first, then hand over the resolved document. Sizes come from the document and the options
 * together, and are checked against the limits before the canvas is resized.
 */
import { toDataUrl } from '@/ooxml'
import { toUint8Array } from '../binary-reader'
import type { MetafileDocument } from '../document'
import { detectMetafileFormat, parseMetafile } from '../format'
import { exceedsBitmapLimits, resolveMetafileLimits } from '../limits'
import { metafileOutputSize } from '../mapping'
import { MetafileParseError } from '../parse-error'
import { ImageResolution } from './image-resolution'
import type { MetafileRenderOptions } from './render-options'
import { MetafileCanvasRenderer } from './renderer'
import { createSurface, type MetafileSurface, surfaceContext2d } from './surface'
import { loadMetafileFonts } from './text-fonts'

export interface MetafileRenderResult {
  readonly document: MetafileDocument
  readonly width: number
  readonly height: number
  readonly renderedRecords: number
  readonly unsupportedRecords: number
}

type Input = ArrayBufferLike | ArrayBufferView

/** Draws at once. Pictures that the document holds in compressed form are missing. */
export function renderMetafileDocument(
  document: MetafileDocument,
  canvas: MetafileSurface,
  options: MetafileRenderOptions = {},
): MetafileRenderResult {
  const { width, height } = metafileOutputSize(document, options)
  // The check comes before the canvas is touched, so a refused document leaves it with its old
  // size and content.
  if (exceedsBitmapLimits(width, height, resolveMetafileLimits(options))) {
    throw new MetafileParseError('Output dimensions exceed configured limits', 0, 'limit-exceeded')
  }
  // Setting the size also clears a canvas and resets its context, so what the caller drew before
  // is gone.
  canvas.width = width
  canvas.height = height
  const renderer = new MetafileCanvasRenderer(document, surfaceContext2d(canvas), width, height, options)
  return { document, width, height, ...renderer.run() }
}

export function renderMetafile(
  input: Input,
  canvas: MetafileSurface,
  options: MetafileRenderOptions = {},
): MetafileRenderResult {
  return renderMetafileDocument(parseMetafile(input, options), canvas, options)
}

/** The document with all its compressed pictures decoded. */
export function resolveMetafileImages(
  document: MetafileDocument,
  options: MetafileRenderOptions = {},
): Promise<MetafileDocument> {
  return new ImageResolution(options, false).resolveDocument(document)
}

export async function renderMetafileDocumentAsync(
  document: MetafileDocument,
  canvas: MetafileSurface,
  options: MetafileRenderOptions = {},
): Promise<MetafileRenderResult> {
  // Both run side by side, and drawing waits for both: text drawn before its font is there would
  // get another one.
  const [resolved] = await Promise.all([
    new ImageResolution(options, true).resolveDocument(document),
    loadMetafileFonts(document),
  ])
  return renderMetafileDocument(resolved, canvas, options)
}

export async function renderMetafileAsync(
  input: Input,
  canvas: MetafileSurface,
  options: MetafileRenderOptions = {},
): Promise<MetafileRenderResult> {
  return renderMetafileDocumentAsync(parseMetafile(input, options), canvas, options)
}

interface MetafileCanvas {
  readonly canvas: MetafileSurface
  readonly result: MetafileRenderResult
}

function canvasFor(document: MetafileDocument, options: MetafileRenderOptions): MetafileSurface {
  const { width, height } = metafileOutputSize(document, options)
  // The size is the one that renderMetafileDocument works out again from the same document and
  // options.
  return (options.createCanvas ?? createSurface)(width, height)
}

export function createMetafileCanvas(input: Input, options: MetafileRenderOptions = {}): MetafileCanvas {
  const document = parseMetafile(input, options)
  const canvas = canvasFor(document, options)
  return { canvas, result: renderMetafileDocument(document, canvas, options) }
}

export async function createMetafileCanvasAsync(
  input: Input,
  options: MetafileRenderOptions = {},
): Promise<MetafileCanvas> {
  const document = parseMetafile(input, options)
  const canvas = canvasFor(document, options)
  return { canvas, result: await renderMetafileDocumentAsync(document, canvas, options) }
}

function encodePng(canvas: MetafileSurface): Promise<Blob> {
  // An OffscreenCanvas has convertToBlob; the canvas element has toBlob, which reports failure by
  // a null blob.
  if ('convertToBlob' in canvas) return canvas.convertToBlob({ type: 'image/png' })
  return new Promise((resolve, reject) => {
    canvas.toBlob((blob) => {
      if (blob) resolve(blob)
      else reject(new Error('Canvas PNG encoding returned no data'))
    }, 'image/png')
  })
}

export async function renderMetafileToPng(
  input: Input,
  options: MetafileRenderOptions = {},
): Promise<MetafileRenderResult & { readonly blob: Blob }> {
  const { canvas, result } = await createMetafileCanvasAsync(input, options)
  return { ...result, blob: await encodePng(canvas) }
}

export async function renderMetafileToDataUrl(
  input: Input,
  options: MetafileRenderOptions = {},
): Promise<{ dataUrl: string; result: MetafileRenderResult }> {
  const { canvas, result } = await createMetafileCanvasAsync(input, options)
  // An OffscreenCanvas has no toDataURL, so its PNG bytes are encoded here.
  if ('toDataURL' in canvas) return { dataUrl: canvas.toDataURL('image/png'), result }
  const bytes = new Uint8Array(await (await encodePng(canvas)).arrayBuffer())
  return { dataUrl: toDataUrl(bytes, 'image/png'), result }
}

export interface MetafilePng extends MetafileRenderResult {
  readonly blob: Blob
  readonly format: 'emf' | 'wmf'
  readonly sourceWidth: number
  readonly sourceHeight: number
}

/** Null for anything that is no metafile. Large pictures are made smaller unless a size is given. */
export async function renderMetafileBlobToPng(
  blob: Blob,
  options: MetafileRenderOptions & { readonly maxOutputDimension?: number } = {},
): Promise<MetafilePng | null> {
  const bytes = toUint8Array(await blob.arrayBuffer())
  const format = detectMetafileFormat(bytes)
  if (!format) return null
  const { maxOutputDimension = 4096, ...rest } = options
  // The negated form turns away NaN and infinity as well as zero and negative numbers.
  if (!(Number.isFinite(maxOutputDimension) && maxOutputDimension > 0)) {
    throw new RangeError('maxOutputDimension must be a positive finite number')
  }
  const { size } = parseMetafile(bytes, rest)
  // One size option from the caller is enough to switch off the shrinking.
  const isSized = [rest.width, rest.height, rest.dpi, rest.scale].some((value) => value !== undefined)
  // The smaller ratio keeps the proportions, and the 1 keeps small pictures from growing. A
  // picture of 8192 by 2048 with a limit of 4096 gets the factor 0.5 and becomes 4096 by 1024.
  const factor = Math.min(1, maxOutputDimension / size.width, maxOutputDimension / size.height)
  // A very flat picture would round to 0 on its short side, hence at least one pixel.
  const side = (length: number): number => Math.max(1, Math.round(length * factor))
  const sized = isSized ? rest : { ...rest, width: side(size.width), height: side(size.height) }
  // The bytes are parsed again inside; the first parse serves for the size alone.
  const result = await renderMetafileToPng(bytes, sized)
  return { ...result, format, sourceWidth: size.width, sourceHeight: size.height }
}
