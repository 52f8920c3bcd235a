/*
 * Turns GIF, BMP, SVG, TIFF, HEIC, EMF and WMF pictures into PNG for the image editor. A table
 * pairs a test of the first bytes with a decoder for five of these kinds, and serves both plain
 * blobs and the converters built from it. Metafiles take their own way, through a renderer that
 * may answer nothing. The content decides the kind, not the file name or MIME type. What gets lost
 * is told through onLoss, while failures are thrown.
 */
import type { ArtifactConverter, ConversionInput } from '@/core/artifacts'
import { decodeTiffPage } from '@/core/kernels'
import { renderMetafileBlobToPng, type MetafileRenderOptions } from '@/graphics/metafile/view'
import { detectMetafileFormat } from '@/graphics/metafile'
import { keepPhotoNotes } from '@/graphics/pictures'
import { IMAGE_FORMAT_MANIFEST } from '../artifact-plugin'
import { isAnimation, isCutOff } from '../model'
import { decodeToPng, importedSize, importFailure, type TellLoss } from './decode-to-png'
import { decodeHeic } from './heic'
import { isBmp, isGif, isHeic, isSvg, isTiff } from './recognize'

const maxInputBytes = 128 * 2 ** 20
/**
 * Enough for telling the kind without loading the file. An SVG counts as one only if its root
 * element starts within these bytes, after any comments and declarations.
 */
const recognizedBytes = 4096

const { extensions, mimeTypes } = IMAGE_FORMAT_MANIFEST
const target = { format: 'image', extensions, mimeTypes }

interface ImportRow {
  readonly format: string
  readonly label: string
  readonly extensions: readonly string[]
  readonly mimeTypes: readonly string[]
  /**
   * Gets at most the first 4096 bytes, and fewer for a small file, so it must cope with short
   * input.
   */
  readonly isKind: (firstBytes: Uint8Array) => boolean
  readonly toPng: (picture: Blob, onLoss?: TellLoss) => Promise<Blob>
}

/**
 * The kernel already answers with a PNG, so the canvas is needed only for a page beyond the import
 * limits.
 */
const tiffToPng: ImportRow['toPng'] = async (picture, onLoss) => {
  const { blob, pages, width, height } = await decodeTiffPage(new Uint8Array(await picture.arrayBuffer()))
  // A file of three pages tells of 2 left out.
  if (pages > 1) onLoss?.(`Pages after the first were left out (${pages - 1})`)
  // Most scans needn't be packed anew.
  const isWhole = importedSize({ width, height }).width === width
  // The notes come from the TIFF file itself, as the decoded page is a new PNG. Only the second
  // path can shrink the picture, so only it gets onLoss.
  return keepPhotoNotes(picture, isWhole ? blob : await decodeToPng(blob, 'image/png', { onLoss }))
}

/**
 * A canvas draws just the first picture of an animated image, so the loss is told before decoding.
 */
const gifToPng: ImportRow['toPng'] = async (picture, onLoss) => {
  if (await isAnimation(picture)) onLoss?.('Of an animation only the first picture is kept')
  return decodeToPng(picture, 'image/gif', { onLoss })
}

/**
 * The first row whose test matches wins, so the order counts if two tests ever accept the same
 * bytes.
 */
const rows: readonly ImportRow[] = [
  {
    format: 'gif',
    label: 'GIF as editable PNG image',
    extensions: ['gif'],
    mimeTypes: ['image/gif'],
    isKind: isGif,
    toPng: gifToPng,
  },
  {
    format: 'bmp',
    label: 'BMP as editable PNG image',
    extensions: ['bmp', 'dib'],
    mimeTypes: ['image/bmp', 'image/x-bmp', 'image/x-ms-bmp'],
    isKind: isBmp,
    toPng: (picture, onLoss) => decodeToPng(picture, 'image/bmp', { onLoss }),
  },
  {
    format: 'svg',
    label: 'SVG as editable PNG image',
    extensions: ['svg'],
    mimeTypes: ['image/svg+xml'],
    isKind: isSvg,
    // No onLoss here: decodeToPng doesn't tell of a smaller size for vector drawings, which have
    // no pixels to lose.
    toPng: (picture) => decodeToPng(picture, 'image/svg+xml', { isVector: true }),
  },
  {
    format: 'tiff',
    label: 'TIFF as editable PNG image',
    extensions: ['tif', 'tiff'],
    mimeTypes: ['image/tiff', 'image/tiff-fx'],
    isKind: isTiff,
    toPng: tiffToPng,
  },
  {
    format: 'heic',
    label: 'HEIC photo as editable PNG image',
    extensions: ['heic', 'heif', 'hif'],
    mimeTypes: ['image/heic', 'image/heif', 'image/heic-sequence', 'image/heif-sequence'],
    isKind: isHeic,
    toPng: decodeHeic,
  },
]

/** A picture of a kind that becomes PNG, told by its first bytes; nothing for any other. */
export async function importedPicture(picture: Blob): Promise<Blob | undefined> {
  // A kind that no row knows gives undefined, but a known picture that fails to decode rejects.
  // Callers that fall back to another decoder, as shownPicture does, get there only in the first
  // case. Losses aren't told on this path.
  const firstBytes = new Uint8Array(await picture.slice(0, recognizedBytes).arrayBuffer())
  return rows.find(({ isKind }) => isKind(firstBytes))?.toPng(picture)
}

const assertRunning = (signal: AbortSignal | undefined, message: string) => {
  if (signal?.aborted) throw new DOMException(message, 'AbortError')
}

/** Pictures that aren't edited as they are become PNG. */
export const IMAGE_IMPORT_CONVERTERS: readonly ArtifactConverter[] = rows.map(
  ({ format, label, isKind, toPng, ...kinds }): ArtifactConverter => {
    // The format makes the id, as in bmp-to-image, so renaming a row's format renames its
    // converter. The rest of the row, kinds, is its extensions and MIME types, which go into the
    // manifest's source unchanged.
    const id = `${format}-to-image`
    return {
      manifest: {
        id,
        label,
        target,
        accepts: 'bytes',
        environment: 'dom',
        lossiness: 'lossy',
        source: {
          format,
          ...kinds,
        },
      },
      // The size is checked before any byte is read. A file of exactly 128 MB still passes.
      async canConvert(input) {
        if (input.kind !== 'bytes' || input.blob.size > maxInputBytes) return false
        return isKind(new Uint8Array(await input.blob.slice(0, recognizedBytes).arrayBuffer()))
      },
      async convert(input, { signal, onLoss }) {
        if (input.kind !== 'bytes') throw new TypeError(`${id} converts raw bytes.`)
        // Checked again, as convert can be called without canConvert. Here the reader gets an
        // error with a code instead of a plain no.
        if (input.blob.size > maxInputBytes) {
          throw Object.assign(new RangeError('图片超过 128 MB，无法打开。'), { code: 'pictureTooLarge' })
        }
        assertRunning(signal, 'Import aborted')
        // The decoders take no signal, so an abort during decoding is noticed only once they
        // finish. The check after it then drops the finished PNG.
        const png = await toPng(input.blob, onLoss)
        assertRunning(signal, 'Import aborted')
        // Asked only after decoding has succeeded: a file too damaged to decode has thrown by now,
        // and this tells of one that still gave a picture.
        if (await isCutOff(input.blob)) onLoss?.('The file ends early, so its last part may be missing')
        return png
      },
    }
  },
)

export interface RasterizeMetafileOptions extends Pick<
  MetafileRenderOptions,
  'backgroundColor' | 'dpi' | 'width' | 'height'
> {
  /** 4096 unless given. */
  readonly maxOutputDimension?: number
  /**
   * Kept apart from the other options, which go on to the renderer; it is looked at only before
   * and after rendering.
   */
  readonly signal?: AbortSignal
}

/** An EMF or WMF picture in pixels; nothing for anything else. */
export async function rasterizeMetafileBlob(
  blob: Blob,
  { signal, ...options }: RasterizeMetafileOptions = {},
): Promise<Blob | undefined> {
  const check = () => {
    // Throws the reason the caller gave to abort, and a general AbortError only if there is none.
    if (signal?.aborted) throw signal.reason ?? new DOMException('Aborted', 'AbortError')
  }
  check()
  const png = await renderMetafileBlobToPng(blob, options)
  check()
  return png?.blob
}

async function isMetafile(input: ConversionInput): Promise<boolean> {
  // Reads no more than the first 44 bytes, so asking costs little even for a large file.
  return input.kind === 'bytes' && !!detectMetafileFormat(await input.blob.slice(0, 44).arrayBuffer())
}

/** A picture of any kind that the picture editor opens but web views don't show, as PNG; nothing for others. */
export const shownPicture = async (picture: Blob): Promise<Blob | undefined> =>
  (await importedPicture(picture)) ?? rasterizeMetafileBlob(picture)

export const METAFILE_TO_IMAGE_CONVERTER: ArtifactConverter = {
  manifest: {
    id: 'metafile-to-image',
    label: 'EMF or WMF as editable PNG image',
    target,
    source: {
      format: 'metafile',
      extensions: ['emf', 'wmf'],
      mimeTypes: [
        'application/emf',
        'application/wmf',
        'application/x-emf',
        'application/x-msmetafile',
        'application/x-wmf',
        'image/emf',
        'image/wmf',
        'image/x-emf',
        'image/x-wmf',
      ],
    },
    accepts: 'bytes',
    environment: 'dom',
    lossiness: 'lossy',
  },
  canConvert: isMetafile,
  async convert(input, { signal }) {
    if (input.kind !== 'bytes') throw new TypeError('metafile-to-image converts raw EMF or WMF bytes.')
    // No size or resolution is passed, so the renderer's own defaults apply. Its empty answer
    // becomes an error here, since a converter has to give a picture or fail.
    const png = await rasterizeMetafileBlob(input.blob, { signal })
    if (!png) throw importFailure('unsupportedSource', 'The source is not a supported EMF or WMF metafile.')
    return png
  },
}
