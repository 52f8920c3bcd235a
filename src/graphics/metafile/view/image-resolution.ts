/*
 * Does the asynchronous work ahead of drawing. ImageResolution walks a document's commands and
 * returns copies in which compressed pictures have become bitmaps or textures and inner metafiles
 * carry their parsed document. Decoded pixels pass one check in decodeEncodedImage, whichever
 * decoder made them. On a failure strict mode throws; otherwise the command is replaced by a
 * harmless one or returned as it was, so that the rest can still be drawn.
 */
import {
  type BitmapCommand,
  type EmbeddedMetafileCommand,
  type EncodedBitmapCommand,
  type MetafileCommand,
  type NestedMetafileCommand,
  SOURCE_COPY,
} from '../command'
import { encodeRgbaDib, type PixelImage, RGBA_DIB_BITS } from '../dib/rgba-dib'
import type { MetafileDocument } from '../document'
import type { MetafilePaint, MetafileStroke } from '../drawing-objects'
import { exceedsBitmapLimits, resolveMetafileLimits } from '../limits'
import { MetafileParseError } from '../parse-error'
import { attachLazyDib } from './decoded-images'
import type { MetafileRenderOptions } from './render-options'
import { createSurface, surfaceContext2d } from './surface'
import { parseNestedMetafile } from './nested-metafiles'

/** Gives the pixels of a compressed picture. */
async function decodeEncodedImage(
  bytes: Uint8Array,
  mimeType: string,
  options: MetafileRenderOptions,
): Promise<PixelImage> {
  const image = await (options.decodeImage ?? decodeOnPlatform(options))(bytes, mimeType)
  const { width, height, pixels } = image
  // A decoder given in the options is held to the same rules: a 2 by 2 image must bring exactly 16
  // bytes.
  const isSound =
    Number.isInteger(width) &&
    Number.isInteger(height) &&
    width > 0 &&
    height > 0 &&
    !exceedsBitmapLimits(width, height, resolveMetafileLimits(options)) &&
    pixels.length === width * height * 4
  if (isSound) return image
  throw new MetafileParseError('Decoded image exceeds configured limits or has invalid pixels', 0, 'limit-exceeded')
}

const decodeOnPlatform =
  (options: MetafileRenderOptions) =>
  async (bytes: Uint8Array, mimeType: string): Promise<PixelImage> => {
    if (typeof createImageBitmap === 'undefined') {
      throw new Error('createImageBitmap is unavailable; pass options.decodeImage')
    }
    const bitmap = await createImageBitmap(new Blob([bytes.slice()], { type: mimeType }))
    try {
      const { width, height } = bitmap
      if (exceedsBitmapLimits(width, height, resolveMetafileLimits(options))) {
        // The empty pixels fail the check in decodeEncodedImage, so a picture over the limits is
        // refused without a canvas being made for it.
        return { width, height, pixels: new Uint8ClampedArray() }
      }
      const context = surfaceContext2d((options.createCanvas ?? createSurface)(width, height))
      // A canvas from options.createCanvas may hold earlier drawing, which would show through
      // transparent pixels.
      context.clearRect(0, 0, width, height)
      context.drawImage(bitmap, 0, 0)
      return { width, height, pixels: context.getImageData(0, 0, width, height).data as PixelImage['pixels'] }
    } finally {
      // Frees the bitmap at once, also when reading its pixels fails.
      bitmap.close()
    }
  }

/** Decodes what needs time before the drawing, which doesn't wait. */
export class ImageResolution {
  constructor(
    private readonly options: MetafileRenderOptions,
    private readonly isLazy: boolean,
    private readonly depth = 0,
    /** A picture that is drawn many times is read once. */
    private readonly nested = new Map<Uint8Array, Promise<MetafileDocument>>(),
  ) {}

  async resolveDocument(document: MetafileDocument): Promise<MetafileDocument> {
    // Records are resolved side by side, but Promise.all keeps their order, on which the drawing
    // depends.
    const records = await Promise.all(
      document.records.map(async (record) =>
        record.command ? { ...record, command: await this.resolveCommandImages(record.command) } : record,
      ),
    )
    return { ...document, records }
  }

  async resolveCommandImages(command: MetafileCommand): Promise<MetafileCommand> {
    switch (command.kind) {
      case 'group':
        return {
          ...command,
          commands: await Promise.all(command.commands.map((each) => this.resolveCommandImages(each))),
        }
      case 'fill-rects':
      case 'draw-string':
      case 'draw-driver-string':
        return { ...command, paint: await this.resolvePaint(command.paint) }
      case 'draw-vector-path':
      case 'paint-ellipse':
      case 'paint-angle-arc':
        // Spreading undefined adds no key, so a command without a fill or stroke stays without
        // one.
        return {
          ...command,
          ...(command.fill && { fill: await this.resolvePaint(command.fill) }),
          ...(command.stroke && { stroke: await this.resolveStroke(command.stroke) }),
        }
      case 'nested-metafile':
      case 'embedded-metafile':
        return this.resolveNested(command)
      case 'bitmap':
        return this.resolveBitmap(command)
      case 'encoded-bitmap':
        return this.resolveEncoded(command)
      default:
        return command
    }
  }

  private async resolveStroke(stroke: MetafileStroke): Promise<MetafileStroke> {
    return { ...stroke, paint: await this.resolvePaint(stroke.paint) }
  }

  private async resolvePaint(paint: MetafilePaint): Promise<MetafilePaint> {
    if (paint.kind !== 'encoded-texture') return paint
    try {
      const image = await decodeEncodedImage(paint.data, paint.mimeType, this.options)
      const { width, height } = image
      const { wrapMode, matrix } = paint
      return { kind: 'texture', dib: encodeRgbaDib(image), width, height, wrapMode, ...(matrix && { matrix }) }
    } catch (error) {
      if (this.options.strict) throw error
      // A fully transparent paint stands in for the texture, so a shape's stroke can still be
      // drawn.
      return { kind: 'solid', color: 'rgba(0, 0, 0, 0)' }
    }
  }

  private async resolveNested(command: NestedMetafileCommand | EmbeddedMetafileCommand): Promise<MetafileCommand> {
    const { options, depth, isLazy } = this
    // Depth counts from 0 for the outermost document: with a limit of 2, commands at depths 0 and
    // 1 are resolved and those at 2 are not.
    if (depth >= resolveMetafileLimits(options).maxNesting) {
      if (!options.strict) return command
      throw new MetafileParseError('Embedded metafile nesting limit exceeded', 0, 'limit-exceeded')
    }
    try {
      // The key is the byte array itself, not its contents, so equal bytes in another array are
      // read again.
      let resolved = this.nested.get(command.data)
      if (!resolved) {
        const resolution = new ImageResolution(options, isLazy, depth + 1, this.nested)
        resolved = resolution.resolveDocument(parseNestedMetafile(command.data, options))
        // The promise is stored before it is awaited, so commands resolved meanwhile share the
        // work, and its failure too. An error thrown by the parsing itself stores nothing.
        this.nested.set(command.data, resolved)
      }
      return { ...command, resolvedDocument: await resolved }
    } catch (error) {
      if (options.strict) throw error
      // Without a resolvedDocument, renderNested parses the data when it comes to draw.
      return command
    }
  }

  private async resolveBitmap(command: BitmapCommand): Promise<MetafileCommand> {
    try {
      const compressed = compressedImage(command)
      if (!compressed) return command
      const image = await decodeEncodedImage(compressed.data, compressed.mimeType, this.options)
      // These fields must describe the DIB that encodeRgbaDib makes, not the compressed one.
      // decodedPixels also tests them before it hands out the pixels.
      return this.withImage({ ...command, bitsOffset: RGBA_DIB_BITS, sourceAlpha: true, colorUsage: 0 }, image)
    } catch (error) {
      return this.leftOut('Compressed DIB', error)
    }
  }

  private async resolveEncoded(command: EncodedBitmapCommand): Promise<MetafileCommand> {
    const { data, mimeType, kind: _, ...common } = command
    try {
      const image = await decodeEncodedImage(data, mimeType, this.options)
      const source = command.source
      // The empty `dib` is a placeholder that withImage replaces.
      const bitmap: BitmapCommand = {
        kind: 'bitmap',
        ...common,
        source,
        dib: new Uint8Array(),
        bitsOffset: RGBA_DIB_BITS,
        sourceAlpha: true,
        rop: SOURCE_COPY,
      }
      return this.withImage(bitmap, image)
    } catch (error) {
      return this.leftOut('Compressed image', error)
    }
  }

  private withImage(command: BitmapCommand, image: PixelImage): BitmapCommand {
    // In the lazy case the DIB is encoded when `dib` is first read, otherwise right here.
    return this.isLazy ? attachLazyDib(command, image) : { ...command, dib: encodeRgbaDib(image) }
  }

  private leftOut(what: string, error: unknown): MetafileCommand {
    if (this.options.strict) throw error
    const message = error instanceof Error ? error.message : String(error)
    // A noop keeps the record's place in the list and carries the reason along.
    return { kind: 'noop', reason: `${what} decode failed: ${message}` }
  }
}

const JPEG = 4
const PNG = 5

/** The JPEG or PNG picture that a bitmap may hold in place of pixels. */
function compressedImage({ dib, bitsOffset }: BitmapCommand): { data: Uint8Array; mimeType: string } | undefined {
  // Guards the reads below, which reach up to byte 36.
  if (dib.length < 40) return undefined
  // The bytes may be a view into a larger buffer, hence the offset.
  const view = new DataView(dib.buffer, dib.byteOffset, dib.length)
  const headerSize = view.getUint32(0, true)
  const compression = view.getUint32(16, true)
  if (headerSize < 40 || headerSize > dib.length || (compression !== JPEG && compression !== PNG)) return undefined
  // Without a given offset the picture follows the header and a colour table of 4 bytes an entry:
  // a 40-byte header with 2 colours puts it at 48.
  const start = bitsOffset ?? headerSize + 4 * view.getUint32(32, true)
  const size = view.getUint32(20, true)
  // Start is tested first, so that the remaining length can't be negative. resolveBitmap catches
  // the error and hands it to leftOut.
  if (start < headerSize || start > dib.length || size > dib.length - start) {
    throw new MetafileParseError('Compressed DIB payload is truncated', start)
  }
  // A size of 0 takes everything up to the end. The data is a view, not a copy.
  return {
    data: dib.subarray(start, size ? start + size : dib.length),
    mimeType: compression === JPEG ? 'image/jpeg' : 'image/png',
  }
}
