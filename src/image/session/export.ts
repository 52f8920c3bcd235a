/*
 * Turns a picture and its edits into a file of the asked format. The format name is checked first,
 * then the shortest way is taken: the source itself when nothing would change, a vector picture's
 * rasterized form when that already has the target type, and a full render for the rest.
 */
import { renderMetafileBlobToPng } from '@/graphics/metafile/view'
import {
  imageStateHasEdits,
  isVectorImageType,
  ownOutputFormat,
  resolveImageOutputFormat,
  type ImageEditState,
  type ImageOutputFormat,
} from '../model'
import { renderImage } from '../pipeline'

export interface ExportImageOptions {
  readonly format?: string
  readonly fileName: string
  readonly signal?: AbortSignal
}

const formatNames: Readonly<Record<string, ImageOutputFormat | undefined>> = {
  png: 'png',
  jpg: 'jpeg',
  jpeg: 'jpeg',
  webp: 'webp',
  image: undefined,
  original: undefined,
}

/** A format as callers name it: "image/png", "JPG". Without one the picture keeps its own. */
export const normalizeImageFormat = (format: string | undefined): string =>
  (format ?? '')
    .trim()
    .toLowerCase()
    .replace(/^image\//, '')

/** A picture with its edits as a file, drawn without any editor on screen. */
export async function exportImage(
  source: Blob,
  state: ImageEditState,
  { format, fileName, signal }: ExportImageOptions,
): Promise<Blob> {
  const name = normalizeImageFormat(format)
  // Own keys only: a name such as "constructor" would otherwise find something on the prototype
  // and pass for a format.
  if (name && !Object.hasOwn(formatNames, name)) throw new Error(`Unsupported image export format: ${format}`)
  const isVector = isVectorImageType(source.type)
  const ownFormat = resolveImageOutputFormat({ format: 'original' }, fileName, source.type)
  const hasEdits = imageStateHasEdits(state)
  // An empty name, "image" and "original" give undefined here, so the state, file name and source
  // decide.
  const target = formatNames[name] ?? (await ownOutputFormat(state, fileName, source))
  if (!isVector && !hasEdits && target === ownFormat) return source
  const picture = isVector ? await rasterize(source) : source
  // An unedited EMF that is wanted as PNG ends here, once it is rasterized.
  if (!hasEdits && picture.type === `image/${target}`) return picture
  return renderImage(picture, state, { format: target, ...(signal && { signal }) })
}

async function rasterize(source: Blob): Promise<Blob> {
  const png = await renderMetafileBlobToPng(source)
  if (!png) throw new Error('The metafile could not be rasterized for image export.')
  return png.blob
}
