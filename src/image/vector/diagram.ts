/*
 * Makes a Visio drawing of an open EMF or WMF picture. metafileToVsdx creates a drawing of one
 * page, renders the picture with its texts emptied as a background image, lays a shape over it for
 * each text, and exports the page. Background and shapes use the picture's own units, 96 to the
 * inch; only the page size for the new file is given in inches.
 */
import type { VsdxPage, VsdxShape } from '@/diagram/model'
import { createVsdx, exportVsdxSession, openVsdxEditing } from '@/diagram/session'
import { metafileRasterSize, renderMetafileSession, setMetafileTexts, type MetafileSession } from './session'
import type { MetafileTextRun } from './text-runs'

/** The name of the drawing that a picture becomes. */
export const diagramFileName = (fileName: string): string =>
  `${fileName.replace(/\.(emf|wmf)$/i, '').trim() || 'Drawing'}.vsdx`

/** A text of the picture as a shape in the same place, wide enough that other fonts don't wrap it. */
export function metafileTextRunToShape({ text, frame }: MetafileTextRun, index: number): VsdxShape {
  const { left, top, height, rotation, fontSize, textAlign } = frame
  const width = frame.width + Math.max(4, fontSize * 0.5)
  // The added width must not move the text's anchor. A right-aligned text of width 100 and font
  // size 20 becomes 110 wide and shifts by -10, so its right edge stays.
  const shift = { left: 0, center: 0.5, right: 1 }[textAlign] * (frame.width - width)
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  // Pictures turn texts about their corner, drawings about their middle.
  const across = shift + width / 2
  // Follows the turned box from its corner to its middle. At 90 degrees, a box at 0, 0 of 110 by
  // 20 has its middle at -10, 55.
  const middle = { x: left + across * cos - (height / 2) * sin, y: top + across * sin + (height / 2) * cos }
  return {
    id: `metafile-text-${index + 1}`,
    sourceShapeId: -(index + 2),
    kind: 'shape',
    shapeType: 'rect',
    name: text.trim() || `Text ${index + 1}`,
    x: middle.x - width / 2,
    y: middle.y - height / 2,
    width,
    height,
    rotation,
    zIndex: index + 1,
    text,
    stroke: 'none',
    fill: 'none',
    textFormat: {
      fontFamily: frame.fontFamily,
      fontSizePt: (fontSize * 72) / 96,
      bold: frame.fontWeight >= 600,
      italic: frame.fontStyle === 'italic',
      color: frame.color,
    },
    textAlignment: textAlign,
    verticalAlignment: 'top',
    textMargins: { left: 0, right: 0, top: 0, bottom: 0 },
  }
}

/** A drawing of one page: the picture without its texts, and each text as a shape that can be edited. */
export async function metafileToVsdx(session: MetafileSession, pageName = ''): Promise<Blob> {
  const { sourceSize, textRuns } = session
  const name = pageName.trim() || 'Page-1'
  const size = { widthInches: sourceSize.width / 96, heightInches: sourceSize.height / 96 }
  const editing = await openVsdxEditing(await createVsdx({ pageName: name, ...size }))
  try {
    const [first] = editing.session.peekPages()
    if (!first) throw new Error('The Visio template did not contain a page.')
    // Texts left in the background would be seen twice, and the old wording would show behind an
    // edited shape.
    const withoutTexts = setMetafileTexts(session, new Map(textRuns.map(({ id }) => [id, ''])))
    const { blob } = await renderMetafileSession(withoutTexts, metafileRasterSize(session))
    const format = session.format.toUpperCase()
    // Keeps what else the template's page has. The background is at the bottom with source id -1;
    // the texts lie above it and count down from -2, so no ids clash.
    const page: VsdxPage = {
      ...first,
      name,
      ...sourceSize,
      elements: [
        {
          id: 'metafile-background',
          sourceShapeId: -1,
          kind: 'image',
          name: `${format} background`,
          altText: `${format} source artwork`,
          x: 0,
          y: 0,
          ...sourceSize,
          rotation: 0,
          zIndex: 0,
          src: await dataAddressOf(blob),
        },
        ...textRuns.map(metafileTextRunToShape),
      ],
    }
    // The export has to be awaited here: finally disposes of the session it reads from.
    return (await exportVsdxSession(editing.session, { pages: [page] })).data
  } finally {
    editing.session.dispose()
  }
}

/**
 * Puts the image into the page as a data URL, which needs no freeing, unlike an object URL.
 */
const dataAddressOf = (blob: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error!)
    reader.readAsDataURL(blob)
  })
