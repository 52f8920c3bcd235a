/*
 * Turns an imported file into the fields of a media asset. normalizeImportedPicture goes by the
 * declared type, the name and the bytes, and hands SVG, TIFF and metafiles to functions of their
 * own; other rasters it finishes itself. The order of these tests matters, as each one returns at
 * once and the raster path expects the other formats to be gone. What fits no format is refused
 * with a WordEditorError.
 */
import { detectMetafileFormat, isMetafileFileName, isMetafileMimeType, parseMetafile } from '@/graphics/metafile'
import { photoTurn, pictureTypeOf } from '@/graphics/pictures'
import { uprightPicture } from '@/graphics/pictures/view'
import { WordEditorError } from '@/word/model'
import { isTiff, sniffImageSize } from './image-size'
import type { WordMediaAsset } from './media-asset'
import { pictureToPng } from './picture-preview'
import { readSvgSize, svgToPng } from './svg-picture'

export interface PictureImportOptions {
  readonly fileName?: string
  readonly mimeType?: string
}

type NormalizedPicture = Omit<WordMediaAsset, 'id'>

const RASTER = /^image\/(?:png|jpeg|gif|webp|bmp|tiff)$/

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())

/** A picture as documents hold it: of a kind that office programs know, with a size and a form that web views show. */
export async function normalizeImportedPicture(
  blob: Blob,
  id: string,
  { fileName, mimeType }: PictureImportOptions = {},
): Promise<NormalizedPicture> {
  const given = (mimeType ?? (blob.type || 'application/octet-stream')).trim().toLowerCase()
  // Folded into one spelling, as RASTER knows JPEG only as image/jpeg and the renaming below
  // compares types.
  const type = given === 'image/jpg' || given === 'image/pjpeg' ? 'image/jpeg' : given
  const name = fileName?.trim() || undefined
  // Documents keep TIFF files themselves, beside a preview.
  const isScan = isTiff(await bytesOf(blob.slice(0, 12)))
  const picture = isScan ? blob : await uprightPicture(blob)
  const data = await bytesOf(picture)
  if (type === 'image/svg+xml' || /\.svg$/i.test(name ?? '')) return importSvg(data, name ?? `${id}.svg`)
  if (isScan) return importTiff(data, name ?? `${id}.tiff`)
  const metafile = detectMetafileFormat(data)
  if (metafile) return importMetafile(data, metafile, renamed(name, id, metafile))
  const sniffed = sniffImageSize(data)
  const claimsMetafile = isMetafileMimeType(type) || isMetafileFileName(name ?? '')
  // A PNG named logo.emf passes and becomes logo.png; only bytes without a readable size are
  // refused here.
  if (claimsMetafile && !sniffed) {
    throw new WordEditorError('InvalidArgument', `Invalid EMF/WMF image: ${name ?? type}`)
  }
  // What the bytes say holds: a wrong type would keep other programs from showing the picture.
  const kind = sniffed?.mimeType ?? type
  if (!RASTER.test(kind) || !pictureTypeOf(data))
    throw new WordEditorError('InvalidArgument', `Unsupported image type: ${type}`)
  const extension = kind === 'image/jpeg' ? 'jpg' : kind.slice('image/'.length)
  // A name keeps its ending when only the declared type was wrong. It changes when uprightPicture
  // gave back another blob of another type, or when the name or type claimed a metafile.
  return {
    data,
    mimeType: kind,
    fileName:
      claimsMetafile || (picture !== blob && kind !== type)
        ? renamed(name, id, extension)
        : (name ?? `${id}.${extension}`),
    ...(sniffed && { intrinsicWidthPx: sniffed.width, intrinsicHeightPx: sniffed.height }),
  }
}

/**
 * Only a last ending of one to five letters or digits goes: scan.v2.tiff becomes scan.v2.png, but
 * notes.backup becomes notes.backup.png.
 */
const renamed = (name: string | undefined, id: string, extension: string) =>
  `${(name ?? id).replace(/\.[a-z\d]{1,5}$/i, '')}.${extension}`

async function importSvg(data: Uint8Array<ArrayBuffer>, fileName: string): Promise<NormalizedPicture> {
  // Throws for anything but a self-contained drawing, so it has to come before the drawing is
  // rendered.
  const size = readSvgSize(new TextDecoder().decode(data))
  const preview = await svgToPng(new Blob([data], { type: 'image/svg+xml' }), size)
  return {
    data,
    mimeType: 'image/svg+xml',
    fileName,
    previewData: await bytesOf(preview),
    previewMimeType: 'image/png',
    intrinsicWidthPx: size.width,
    intrinsicHeightPx: size.height,
  }
}

async function importTiff(data: Uint8Array<ArrayBuffer>, fileName: string): Promise<NormalizedPicture> {
  // Without a preview the picture is kept all the same.
  const preview = await pictureToPng(data, 'image/tiff')
    .then((blob) => blob && bytesOf(blob))
    .catch(() => undefined)
  // The preview's size goes first, so that the sides fit what is shown; if neither can be
  // measured, they are left out.
  const size = (preview && sniffImageSize(preview)) ?? sniffImageSize(data)
  const sides = size && { intrinsicWidthPx: size.width, intrinsicHeightPx: size.height }
  // Other programs show a photo that is to be turned as it lies.
  if (preview && photoTurn(data).turn > 1) {
    // The PNG takes the place of the TIFF itself here. The empty id is never used, as a file name
    // is given.
    return { data: preview, mimeType: 'image/png', fileName: renamed(fileName, '', 'png'), ...sides }
  }
  return {
    data,
    mimeType: 'image/tiff',
    fileName,
    ...(preview && { previewData: preview, previewMimeType: 'image/png' }),
    ...sides,
  }
}

async function importMetafile(
  data: Uint8Array<ArrayBuffer>,
  kind: 'emf' | 'wmf',
  fileName: string,
): Promise<NormalizedPicture> {
  const { size } = parseMetafile(data, { errorMode: 'warn' })
  // Without a canvas the metafile is kept with its size but no preview. With one, a failure to
  // draw isn't caught and ends the import.
  const canDraw = typeof document !== 'undefined' || typeof OffscreenCanvas !== 'undefined'
  const preview = canDraw ? await pictureToPng(data, `image/x-${kind}`) : undefined
  return {
    data,
    mimeType: `image/x-${kind}`,
    fileName,
    ...(preview && { previewData: await bytesOf(preview), previewMimeType: 'image/png' }),
    intrinsicWidthPx: size.width,
    intrinsicHeightPx: size.height,
  }
}
