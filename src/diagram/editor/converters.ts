/*
 * Turns templates and stencils into drawings. `converter` wraps a making function with the checks,
 * the abort handling and the loss report that both kinds share. A template is opened and exported
 * again; a stencil is first laid out by `stencilPage`, and that page becomes the initial page of a
 * new drawing. Both ways end in `drawingOf`, which owns the session it opens.
 */
import {
  type ArtifactConverter,
  type ConverterEndpoint,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
} from '@/core/artifacts'
import { shapeFromPreset, type ShapePreset, type VsdxElement, type VsdxPage, type VsdxStencil } from '../model'
import { createVsdx, exportVsdxSession, loadVssx, openVsdxEditing, VSDX_FORMAT_MANIFEST } from '../session'

const { id: format, extensions, mimeTypes } = VSDX_FORMAT_MANIFEST
const target: ConverterEndpoint = { format, extensions, mimeTypes }

function converter(
  source: ConverterEndpoint,
  label: string,
  make: (file: Blob, fileName: string | undefined, onDamage: () => void) => Promise<Blob>,
): ArtifactConverter {
  const id = `${source.format}-to-${format}`
  return {
    manifest: { id, label, source, target, accepts: 'bytes', environment: 'headless', lossiness: 'none' },
    async convert(input, { signal, onLoss }) {
      if (input.kind !== 'bytes') throw new TypeError(`${id} converts the bytes of a file.`)
      // Checked before `make` is called, because calling it already starts the work.
      throwIfEditorTaskAborted(signal)
      const onDamage = () => onLoss?.('Damaged parts of the file were left out')
      return withEditorTaskAbort(make(input.blob, input.fileName, onDamage), signal)
    },
  }
}

/**
 * With `pages` the session starts from them; without, the option is left out altogether and the
 * source's own pages stand.
 */
async function drawingOf(source: Blob | Uint8Array, onDamage: () => void, pages?: readonly VsdxPage[]): Promise<Blob> {
  const { session } = await openVsdxEditing(source, pages ? { initialPages: pages } : {})
  try {
    if (session.mendedParts?.length) onDamage()
    return (await exportVsdxSession(session)).data
  } finally {
    // Runs when the export fails too, so the session is released either way.
    session.dispose()
  }
}

const WIDTH = 1056
const GAP = 48
const SMALLEST = { width: 96, height: 72 }

/** All shapes of a stencil on one page, in rows. */
export function stencilPage({ label, shapes }: VsdxStencil): VsdxPage {
  const elements: VsdxElement[] = []
  // The corner of the next shape; `height` is that of the tallest shape so far in the row and
  // decides where the next row begins.
  const place = { x: GAP, y: GAP, height: 0 }
  const size = ({ width, height }: ShapePreset) => ({
    width: Math.max(SMALLEST.width, width),
    height: Math.max(SMALLEST.height, height),
  })
  let page: VsdxPage = { id: 0, name: label, width: WIDTH, height: 816, elements }
  for (const [index, preset] of shapes.entries()) {
    const { width, height } = size(preset)
    // Shapes 96 wide advance by 144, so seven fit: the seventh starts at 912 and 912 + 96 + 48 is
    // just 1056. The eighth would start at 1056 and wraps. The first test keeps a shape wider than
    // the page from leaving an empty row.
    if (place.x > GAP && place.x + width + GAP > WIDTH) {
      Object.assign(place, { x: GAP, y: place.y + place.height + GAP, height: 0 })
    }
    const middle = { x: place.x + width / 2, y: place.y + height / 2 }
    const identity = { id: `shape-${index + 1}`, sourceShapeId: -(index + 1) }
    // The preset goes in with its own size; the raised minimum only spaces the middles.
    elements.push({ ...shapeFromPreset(preset, page, identity, middle), zIndex: index })
    place.x += width + GAP
    place.height = Math.max(place.height, height)
    // The page grows for what doesn't fit: a shape 1200 wide makes it 1296. Each copy shares the
    // one `elements` array, so later pushes show in it.
    page = { ...page, width: Math.max(page.width, place.x), height: Math.max(page.height, place.y + height + GAP) }
  }
  return page
}

/** Files that become drawings when they are opened; they themselves stay as they are. */
export const VSDX_ARTIFACT_CONVERTERS: readonly ArtifactConverter[] = [
  converter(
    { format: 'vstx', extensions: ['vstx', 'vstm'], mimeTypes: ['application/vnd.ms-visio.template'] },
    'Visio template as drawing',
    (file, _, onDamage) => drawingOf(file, onDamage),
  ),
  converter(
    { format: 'vssx', extensions: ['vssx', 'vssm'], mimeTypes: ['application/vnd.ms-visio.stencil'] },
    'Visio stencil as drawing',
    async (file, fileName, onDamage) =>
      drawingOf(await createVsdx(), onDamage, [stencilPage(await loadVssx(file, fileName, onDamage))]),
  ),
]
