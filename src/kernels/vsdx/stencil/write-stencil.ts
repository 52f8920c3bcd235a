/*
 * Builds a whole stencil package from presets, turning each one into a master: a contents part
 * with the drawn shape, plus an entry for the list of masters. A preset is first made into a model
 * shape, then written by the same element writer that takes shapes and pictures, with a context
 * that knows no pages, layers, glue or earlier file. Pictures met on the way gather in one list
 * for all masters, while relations are kept per master. Masters must therefore be built before the
 * package is put together, since only then is the list of pictures complete.
 */
import { KernelFailure } from '@/kernels/frame'
import { type NewPackagePart, parseDataUrl, tag } from '@/ooxml'
import { lookFor, vsdxMasterGuid, type VsdxShape, type VsdxStencil } from '@/diagram/model'
import { cellTag } from '../write/sheet-editor'
import { documentPart, PART_ROOT, TYPES, windowsPart } from '../write/blank'
import { type ElementContext, writeElement } from '../write/element-writer'
import { PICTURE_EXTENSIONS } from '../write/media-writer'
import { createDrawingPackage, PICTURE } from '../write/new-package'
import { SheetEditor } from '../write/sheet-editor'

/** A stencil file with a master for each shape. */
export function writeStencil({ id, label, shapes }: VsdxStencil): Uint8Array {
  // Shared by all masters, so its length gives each picture a file name of its own across the
  // package.
  const pictures: NewPackagePart[] = []
  const masters = shapes.map((preset, index) => {
    const relations: (readonly [kind: string, path: string])[] = []
    // A missing or zero size becomes 96 pixels, which is one inch in the frame below.
    const width = preset.width || 96
    const height = preset.height || 96
    // Number 5 belongs to the outermost shape. Both counters below raise this first, so members
    // get 6, 7 and so on, without clashes in the master.
    let last = 5
    const context: ElementContext = {
      pages: [],
      renamed: new Set(),
      plainStyle: { look: '0', text: '3' },
      newNumber: () => ++last,
      numberOfMember: () => ++last,
      glueOf: () => ({}),
      picture({ src }) {
        const data = parseDataUrl(src)
        // One missing picture stops the whole export.
        if (!data) throw new KernelFailure('KernelAssetUnavailable', `${preset.label} has a picture that isn’t held.`)
        const extension = PICTURE_EXTENSIONS[data.mediaType] ?? 'png'
        const path = `visio/media/image${pictures.length + 1}.${extension}`
        pictures.push({ path, type: data.mediaType, text: data.bytes })
        // The new length that push returns is the relation's number: the first picture of a master
        // gets rId1, even if its file is image4.
        const relationshipId = `rId${relations.push([PICTURE, path])}`
        return { relationshipId, type: { jpeg: 'JPEG', gif: 'GIF' }[extension] ?? 'PNG' }
      },
      hiddenLayer: () => '',
      controlsOf: () => undefined,
      originOf: () => undefined,
      masterOf: () => undefined,
      paints: { colors: [], themes: [] },
    }
    const { shapeType, geometry, path, connectionPoints, fill, stroke, strokeWidth, defaultText, members } = preset
    // A preset that is just one image is written as that picture itself, not as a group around it.
    const picture = members?.length === 1 && members[0]!.kind === 'image' ? members[0]! : undefined
    const shape: VsdxShape = {
      id: 'shape-5',
      sourceShapeId: 5,
      kind: 'shape',
      zIndex: 0,
      x: 0,
      y: 0,
      width,
      height,
      shapeType,
      ...(members ? { children: members } : { geometry, path }),
      semanticRole: preset.semanticRole,
      connectionPoints,
      shapeData: preset.shapeData,
      textMargins: preset.textMargins,
      textRotation: preset.textRotation,
      verticalAlignment: preset.verticalAlignment,
      ...(members ? { fill: 'none', stroke: 'none' } : { fill, stroke, strokeWidth }),
      text: defaultText || undefined,
      ...(preset.look && lookFor(preset.look, defaultText ?? '')),
      textFormat: preset.textFormat,
      sourceStencilId: preset.sourceStencilId,
      sourceMasterId: preset.sourceMasterId,
      sourceMasterGuid: preset.sourceMasterGuid,
    }
    // Turns the vertical axis over: with a height of 96, pixel 0 at the top becomes 1 inch and
    // pixel 96 becomes 0.
    const frame = { x: 0, y: height, scaleX: 96, scaleY: -96 }
    const piece = writeElement(picture ? { ...picture, sourceShapeId: 5 } : shape, frame, 5, context)
    new SheetEditor(piece).setUserRow('QrnPresetId', preset.id)
    const sheet = tag(
      'PageSheet',
      { LineStyle: 0, FillStyle: 0, TextStyle: 0 },
      cellTag('PageWidth', width / 96) + cellTag('PageHeight', height / 96) + cellTag('DrawingSizeType', 4),
    )
    const names = { NameU: preset.label, IsCustomNameU: 1, Name: preset.label, IsCustomName: 1 }
    // Both come from the ids of stencil and preset, so presets of one stencil need different ids.
    const ids = { UniqueID: vsdxMasterGuid(`${id}/${preset.id}`), BaseID: vsdxMasterGuid(`base/${id}/${preset.id}`) }
    const entry = tag(
      'Master',
      { ID: index + 2, ...names, IconSize: 1, AlignName: 2, MatchByName: 0, IconUpdate: 1, ...ids, MasterType: 2 },
      sheet + tag('Rel', { 'r:id': `rId${index + 1}` }),
    )
    return { entry, relations, text: tag('MasterContents', PART_ROOT, tag('Shapes', {}, piece.toString())) }
  })
  // The entry's rId, the relations of masters.xml and this path all count from the same index:
  // index 0 means rId1 and master1.xml, though its master ID is 2. Reordering one of them alone
  // would link entries to the wrong contents.
  const path = (index: number) => `visio/masters/master${index + 1}.xml`
  return createDrawingPackage(
    [
      {
        path: 'visio/document.xml',
        type: `${TYPES}.stencil.main+xml`,
        text: documentPart(),
        relations: [
          ['windows', 'visio/windows.xml'],
          ['masters', 'visio/masters/masters.xml'],
        ],
      },
      { path: 'visio/windows.xml', type: `${TYPES}.windows+xml`, text: windowsPart() },
      {
        path: 'visio/masters/masters.xml',
        type: `${TYPES}.masters+xml`,
        text: tag('Masters', PART_ROOT, masters.map(({ entry }) => entry).join('')),
        relations: masters.map((_, index) => ['master', path(index)] as const),
      },
      ...masters.map(({ text, relations }, index) => ({
        path: path(index),
        type: `${TYPES}.master+xml`,
        text,
        relations,
      })),
      ...pictures,
    ],
    label,
  )
}
