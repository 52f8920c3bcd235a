/*
 * Offers a converter from OFD for each export format. A converter checks the loosely typed
 * options, then `convertOfdBytes` draws the document and hands the pages to `exportRenderedOfd`. A
 * converter returns a single blob, so a result of several files is an error here, though not in
 * `convertOfdBytes`.
 */
import { type ArtifactConverter, throwIfEditorTaskAborted } from '@/core/artifacts'
import { limitNames } from '../package/source'
import { pixelsPerMillimetre } from '../render/document'
import { type OfdRenderOptions, renderOfdDocument } from '../render/rendering'
import {
  exportRenderedOfd,
  OFD_EXPORT_FORMATS,
  OFD_EXPORT_MIME_TYPES,
  type OfdExportFormat,
  type OfdExportOptions,
  type OfdExportResult,
} from './export'

/** Converts a file without showing it. */
export async function convertOfdBytes(
  blob: Blob,
  target: OfdExportFormat,
  options: OfdExportOptions & OfdRenderOptions = {},
): Promise<OfdExportResult> {
  throwIfEditorTaskAborted(options.signal)
  // A `paintScale` from the caller wins. Otherwise it follows the raster scale but not below 2:
  // the default 1.5 gives 2 times `pixelsPerMillimetre`, a scale of 3 gives 3 times.
  const paintScale = options.paintScale ?? pixelsPerMillimetre * Math.max(2, options.scale ?? 1.5)
  return exportRenderedOfd(await renderOfdDocument(blob, { ...options, paintScale }), target, options)
}

const endings: Readonly<Partial<Record<OfdExportFormat, readonly string[]>>> = {
  jpeg: ['jpg', 'jpeg'],
  html: ['html', 'htm'],
  md: ['md', 'markdown'],
}
/**
 * These formats go through a canvas element in `rasterizeSvgPage`, which needs a DOM.
 */
const needsPage = new Set<OfdExportFormat>(['pdf', 'png', 'jpeg'])
const numberOptions = ['scale', 'quality', ...limitNames] as const

export const ofdConverters: readonly ArtifactConverter[] = OFD_EXPORT_FORMATS.map((format) => ({
  manifest: {
    id: `ofd-to-${format}`,
    label: `OFD as ${format.toUpperCase()}`,
    source: { format: 'ofd', extensions: ['ofd'], mimeTypes: [OFD_EXPORT_MIME_TYPES.ofd] },
    target: { format, extensions: endings[format] ?? [format], mimeTypes: [OFD_EXPORT_MIME_TYPES[format]] },
    accepts: 'bytes',
    environment: needsPage.has(format) ? 'dom' : 'headless',
    lossiness: 'lossy',
  },
  async convert(input, { options = {}, signal }) {
    if (input.kind !== 'bytes') throw new TypeError('OfdDocument converters require raw bytes.')
    const { page } = options
    // Just the type is checked here; `selectExportPages` rejects fractions and pages outside the
    // document.
    if (page !== undefined && typeof page !== 'number') throw new TypeError('The page/sheet option must be a number.')
    // Absent options are left out rather than passed as undefined, so the defaults further down
    // apply.
    const numbers = numberOptions.flatMap((name) => {
      const value = options[name]
      if (value !== undefined && typeof value !== 'number') throw new TypeError(`${name} must be a number.`)
      return value === undefined ? [] : [[name, value]]
    })
    const { files } = await convertOfdBytes(input.blob, format, {
      ...(Object.fromEntries(numbers) as OfdExportOptions),
      ...(input.fileName && { fileName: input.fileName }),
      ...(signal && { signal }),
      ...(page !== undefined && { page }),
    })
    // PNG, JPEG and SVG give a file for each page: three pages without `page` end here, a document
    // of one page passes.
    if (files.length !== 1) {
      throw new Error(
        'This export produces multiple files. Select a zero-based page/sheet through options.page, or use the multi-file conversion API.',
      )
    }
    return files[0]!.blob
  },
}))
