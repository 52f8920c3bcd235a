/*
 * Parses an EMF or WMF picture, changes texts in it and renders it as PNG. A session is never
 * changed in place: setting a text gives a new record with a new document and newly found text
 * runs. A text's id is a path of numbers, first the record, then the places in nested groups,
 * which commandAt and replaceCommand follow. Rendering works out a size within limits, draws on a
 * canvas and encodes that.
 */
import { metafileOutputSize, type MetafileCommand, type MetafileDocument } from '@/graphics/metafile'
import { renderMetafileDocumentAsync, type MetafileRenderOptions } from '@/graphics/metafile/view'
import { parseImageMetafile, type ImageSize } from '../model'
import { estimateWidth, findTextRuns, type MetafileTextRun } from './text-runs'

/** An open EMF or WMF picture with the texts in it. Changing a text makes a new record. */
export interface MetafileSession {
  /**
   * The picture with the texts as they are now.
   */
  readonly document: MetafileDocument
  /** The picture as it was loaded. */
  readonly original: MetafileDocument
  readonly format: 'emf' | 'wmf'
  /** 96 each way where the file doesn't say. */
  readonly intrinsicDpi: ImageSize
  readonly sourceSize: ImageSize
  /**
   * Each run also carries its sourceText, the wording in the file, against which changes are told.
   */
  readonly textRuns: readonly MetafileTextRun[]
}

export interface RenderMetafileSessionOptions extends MetafileRenderOptions {
  /** Longest side when no size is given; 4096. */
  readonly maxOutputDimension?: number
}

/**
 * Limits for a raster at a given resolution, per side and in total; metafileRasterSize shrinks
 * what goes beyond.
 */
const maxRasterSide = 8192
const maxRasterPixels = 4e7
const usualDpi = 300

export async function parseMetafileSession(blob: Blob): Promise<MetafileSession> {
  const document = parseImageMetafile(new Uint8Array(await blob.arrayBuffer()))
  return {
    document,
    original: document,
    format: document.format,
    intrinsicDpi: document.intrinsicDpi ?? { width: 96, height: 96 },
    sourceSize: { ...document.size },
    textRuns: findTextRuns(document).map((run) => ({ ...run, sourceText: run.text })),
  }
}

/** The same session where no text has that id. */
export function setMetafileTextRun(session: MetafileSession, id: string, text: string): MetafileSession {
  const run = session.textRuns.find((each) => each.id === id)
  // The same record tells callers by identity that nothing has changed.
  if (!run || run.text === text) return session
  // Starts from the loaded command, not the present one. Otherwise the place would grow further
  // with each change, and going back to the old text wouldn't bring back its spacing.
  const command = withText(commandAt(session.original, id)!, text)
  const document = replaceCommand(session.document, id, command)
  const sources = new Map(session.textRuns.map((each) => [each.id, each]))
  // A changed text may have another frame, so the runs are found anew. They come without the
  // file's wording, which is carried over by id.
  const textRuns = findTextRuns(document).map((found) => {
    const { sourceText = found.text } = sources.get(found.id) ?? {}
    return { ...found, sourceText }
  })
  return { ...session, document, textRuns }
}

/** Sets several texts by their ids. */
export const setMetafileTexts = (session: MetafileSession, texts: ReadonlyMap<string, string>): MetafileSession =>
  [...texts].reduce((changed, [id, text]) => setMetafileTextRun(changed, id, text), session)

function commandAt(document: MetafileDocument, id: string): MetafileCommand | undefined {
  // "12.0.3" is record 12, in its group command 0, and in that group command 3. A path that leads
  // into something other than a group gives undefined.
  const [record, ...path] = id.split('.').map(Number)
  return path.reduce<MetafileCommand | undefined>(
    (command, index) => (command?.kind === 'group' ? command.commands[index] : undefined),
    document.records[record!]?.command,
  )
}

/** A changed text loses its spacing, and its place grows with it: the font's own widths lay it out. */
function withText(original: MetafileCommand, text: string): MetafileCommand {
  if ((original.kind !== 'text' && original.kind !== 'draw-string') || text === original.text) return original
  if (original.kind === 'text') {
    const { dx: _spacing, ...plain } = original
    return { ...plain, text }
  }
  const { rect, alignment = 0 } = original
  // The widest line decides how much room is needed.
  const longest = Math.max(...text.split('\n').map((line) => estimateWidth(line, 1)))
  // A fifth is added to the estimate. From 10 to 15 units, a place of width 100 grows by 1.2 * 15
  // / 10 - 1 = 0.8, so by 80; a shorter text never shrinks it.
  const growth = (rect.right - rect.left) * Math.max(0, (1.2 * longest) / estimateWidth(original.text, 1) - 1)
  // Alignment says how much of the growth goes to the left: none, half or all. With 80 and
  // alignment 1, both sides move out by 40.
  const before = growth * ([0, 0.5, 1][alignment] ?? 0)
  return { ...original, text, rect: { ...rect, left: rect.left - before, right: rect.right + growth - before } }
}

function replaceCommand(document: MetafileDocument, id: string, next: MetafileCommand): MetafileDocument {
  const [record, ...path] = id.split('.').map(Number)
  // Copies only the groups on the way to the command and shares the others with the old document,
  // which stays as it was.
  const change = (command: MetafileCommand, [index, ...rest]: readonly number[]): MetafileCommand => {
    if (index === undefined || command.kind !== 'group') return next
    return { ...command, commands: command.commands.map((each, at) => (at === index ? change(each, rest) : each)) }
  }
  const records = document.records.map((each, at) =>
    at === record && each.command ? { ...each, command: change(each.command, path) } : each,
  )
  return { ...document, records }
}

/** A finer preview the closer one looks: 300 to 1200 dots per inch. */
export const metafilePreviewDpi = (zoom: number): number =>
  Math.min(1200, Math.max(usualDpi, Math.ceil(zoom / 100) * usualDpi))

export function metafileRasterSize({ sourceSize }: MetafileSession, dpi = usualDpi): ImageSize {
  // Sizes of pictures count 96 to the inch, however finely the device could draw that they were made for.
  const width = Math.max(1, (sourceSize.width * dpi) / 96)
  const height = Math.max(1, (sourceSize.height * dpi) / 96)
  // The strictest limit wins and the proportions stay. 960 by 720 at 1200 dpi would be 12000 by
  // 9000; the pixel limit asks for 0.609, the side limit for 0.683, so it becomes 7303 by 5477.
  const scale = Math.min(
    1,
    maxRasterSide / width,
    maxRasterSide / height,
    Math.sqrt(maxRasterPixels / (width * height)),
  )
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: side(width), height: side(height) }
}

export async function renderMetafileSession(
  { document }: MetafileSession,
  { maxOutputDimension = 4096, createCanvas, ...options }: RenderMetafileSessionOptions = {},
): Promise<ImageSize & { readonly blob: Blob }> {
  // Any size given by the caller turns maxOutputDimension off.
  const isSized = [options.width, options.height, options.dpi, options.scale].some((value) => value !== undefined)
  const { width, height } = document.size
  // Only ever shrinks: a longest side of 8192 gives 0.5, one of 1000 stays at 1.
  const scale = Math.min(1, maxOutputDimension / width, maxOutputDimension / height)
  const sized = isSized ? options : { ...options, scale }
  // Canvas and drawing get their size from the same options, so they agree.
  const size = metafileOutputSize(document, sized)
  const canvas = (createCanvas ?? pageCanvas)(size.width, size.height)
  await renderMetafileDocumentAsync(document, canvas, sized)
  const blob =
    'convertToBlob' in canvas
      ? await canvas.convertToBlob({ type: 'image/png' })
      : await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  // toBlob reports a failure as null instead of throwing.
  if (!blob) throw new Error('Canvas PNG encoding returned no data.')
  return { blob, ...size }
}

function pageCanvas(width: number, height: number): HTMLCanvasElement | OffscreenCanvas {
  // This is the page's document, not a metafile as elsewhere here. A worker has none and gets an
  // OffscreenCanvas.
  if (typeof document !== 'undefined') return Object.assign(document.createElement('canvas'), { width, height })
  if (typeof OffscreenCanvas === 'function') return new OffscreenCanvas(width, height)
  throw new Error('No Canvas implementation is available; pass createCanvas.')
}

/** The picture as shown, without the text that is being edited over it. */
export async function renderMetafilePreview(
  session: MetafileSession,
  dpi = usualDpi,
  hiddenId?: string,
): Promise<Blob> {
  // The text is emptied in a copy; the caller's session keeps it.
  const shown = hiddenId === undefined ? session : setMetafileTextRun(session, hiddenId, '')
  return (await renderMetafileSession(shown, metafileRasterSize(session, dpi))).blob
}
