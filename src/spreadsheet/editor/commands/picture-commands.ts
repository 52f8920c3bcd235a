/*
 * Reads picture files, measures them and puts them on a sheet as data URLs, or swaps them into
 * drawings that are already there. Inserting and replacing both note the session first, wait for
 * the files, and then check that the session, the right to edit and the target still exist before
 * they apply anything. Rotation and opacity need no waiting and change the selected drawing at
 * once. Sizes are kept within limits so that a new picture neither fills the sheet nor becomes too
 * thin to grasp.
 */
import { picturePixels, uprightPicture } from '@/graphics/pictures/view'
import { selectOnceAdded } from '@/ui/canvas'
import type { ReadingPictures } from '@/ui/document'
import { type CellPosition, drawingAssets, type DrawingRecord, type SpreadsheetAction } from '../../session'
import type { GridSelection } from '../grid/grid-selection'
import type { SelectedObjects } from '../grid/objects/selected-object'
import type { CommandedWorkbook } from '../grid/typing/entering-first'

/** What a new picture is at most, in pixels. */
const MOST = { width: 480, height: 360 }
/** Kinds of pictures that workbooks hold. */
export const PICTURE_ACCEPT =
  'image/png,image/jpeg,image/gif,image/webp,image/bmp,image/svg+xml,image/tiff,.emf,.wmf,.heic,.heif'

/** Puts pictures on the sheet and changes them. Reading a file takes time: what it was meant for may be gone by then. */
export interface PictureCommands {
  /** Beside the selected cell, unless told otherwise. */
  insert(file: File, at?: CellPosition): Promise<void>
  /** One of other proportions takes as much of the old frame as it can fill. */
  replace(drawing: DrawingRecord, file: File): Promise<void>
  /** All of them in one step, or none. */
  replaceAll(files: readonly { readonly sheet: string; readonly drawing: string; readonly file: File }[]): Promise<void>
  /**
   * Added to the present rotation, so negative degrees turn the other way.
   */
  rotate(degrees: number): void
  /**
   * From 0 to 1; values beyond are clamped.
   */
  setOpacity(opacity: number): void
}

async function dataUrlOf(given: Blob, name: string): Promise<string> {
  const picture = await picturePixels(given)
  const bytes = new Uint8Array(await picture.arrayBuffer())
  let text = ''
  // In pieces that fit into one call.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    // Spreading passes every byte as an argument of its own, and engines limit how many a call may
    // take, hence at most 32,768 at a time. Each byte becomes one character, which is the form
    // btoa needs.
    text += String.fromCharCode(...bytes.subarray(start, start + 0x8000))
  }
  // Where the blob has no type of its own, metafiles get one from the file name: 'Plan.EMF' gives
  // image/x-emf.
  const type = picture.type || (/\.(emf|wmf)$/i.exec(name)?.[1] ? `image/x-${name.slice(-3).toLowerCase()}` : '')
  return `data:${type};base64,${btoa(text)}`
}

interface Size {
  readonly width: number
  readonly height: number
}

/** Nothing for metafiles and others that browsers can't measure. */
async function naturalSize(source: string): Promise<Size | undefined> {
  try {
    const picture = new Image()
    picture.src = source
    await picture.decode()
    const { naturalWidth: width, naturalHeight: height } = picture
    // A size of 0 counts as not measurable; later steps divide by these numbers.
    return width && height ? { width, height } : undefined
  } catch {
    return undefined
  }
}

/** The picture's own size, made smaller where it is larger than most sheets want it. */
export async function pictureSize(file: Blob): Promise<Size> {
  const url = URL.createObjectURL(file)
  // naturalSize catches its own failures, so the URL below is released in any case. It must not be
  // released earlier, as the image loads from it.
  const size = await naturalSize(url)
  URL.revokeObjectURL(url)
  if (!size) return { width: 320, height: 200 }
  // The 1 keeps small pictures from growing. 4000 × 3000 gives a scale of 0.12 and so 480 × 360;
  // 10000 × 20 would come out 1 pixel high and is raised to 8.
  const scale = Math.min(1, MOST.width / size.width, MOST.height / size.height)
  return { width: Math.max(8, Math.round(size.width * scale)), height: Math.max(8, Math.round(size.height * scale)) }
}

/** The frame for a picture that comes after another one; nothing where the old frame will do. */
function frameAfter(frame: Size, before: Size, { width, height }: Size): Size | undefined {
  // Compares the proportions of the new and the old picture, not of the frame, so a frame that was
  // stretched on purpose survives a picture of the same shape. 800 × 600 after 400 × 300 gives
  // exactly 1; less than 2 percent off counts as the same.
  if (Math.abs((width * before.height) / (height * before.width) - 1) < 0.02) return undefined
  // Fits the picture inside the old frame: 1000 × 500 in a frame of 400 × 300 takes the scale 0.4
  // and becomes 400 × 200. Small pictures are enlarged here, as nothing caps the scale at 1.
  const scale = Math.min(frame.width / width, frame.height / height)
  return { width: Math.max(8, Math.round(width * scale)), height: Math.max(8, Math.round(height * scale)) }
}

export function usePictureCommands(
  workbook: CommandedWorkbook,
  selection: GridSelection,
  objects: SelectedObjects,
  readingPictures: ReadingPictures = (reading) => reading,
): PictureCommands {
  async function read(file: File) {
    // Turned upright first, so that the stored data and the measured size belong to the same
    // pixels.
    const picture = await uprightPicture(file)
    return Promise.all([dataUrlOf(picture, file.name), pictureSize(picture)])
  }
  const update = (sheet: string, drawing: string, patch: Partial<DrawingRecord>): SpreadsheetAction => ({
    type: 'drawing.update',
    sheet,
    drawing,
    patch,
  })
  // Sends only what `change` returns as the style, and does nothing when no drawing is selected.
  function restyle(change: (style: NonNullable<DrawingRecord['style']>) => DrawingRecord['style']) {
    const { value: drawing } = objects.drawing
    if (drawing) workbook.apply([update(workbook.sheet.value.id, drawing.id, { style: change(drawing.style ?? {}) })])
  }
  async function replaceAll(
    files: readonly { readonly sheet: string; readonly drawing: string; readonly file: File }[],
    isOther = false,
  ) {
    const { value: session } = workbook.session
    // Reads the current snapshot on every call: before the wait it finds the old picture, after it
    // the drawing as it is by then.
    const find = (sheet: string, drawing: string) =>
      workbook.snapshot.value.workbook.worksheets
        .find(({ id }) => id === sheet)
        ?.drawings.find(({ id }) => id === drawing)
    // A single file that fails rejects the whole wait, so nothing has been applied at that point.
    const pictures = await readingPictures(
      Promise.all(
        files.map(async ({ sheet, drawing, file }) => {
          // Only `replace` asks for measuring. Without it `before` stays undefined, and each frame
          // keeps its size.
          const before = isOther
            ? await naturalSize(drawingAssets.displaySrc(find(sheet, drawing)?.data ?? ''))
            : undefined
          const data = await dataUrlOf(await uprightPicture(file), file.name)
          return { data, before, after: before && (await naturalSize(data)) }
        }),
      ),
    )
    if (workbook.session.value !== session || !workbook.isEditable.value) return
    // Large photos take a while, in which people go on writing.
    workbook.applyBesideTyping(
      files.flatMap(({ sheet, drawing }, index) => {
        // Drawings deleted during the wait are skipped. The index still fits, because `pictures`
        // has one result per file in the same order.
        const shown = find(sheet, drawing)
        if (!shown) return []
        const { data, before, after } = pictures[index]!
        const frame = before && after && frameAfter(shown.anchor, before, after)
        // Only width and height change; the rest of the anchor is taken from the drawing as it is
        // now.
        return [update(sheet, drawing, { data, ...(frame && { anchor: { ...shown.anchor, ...frame } }) })]
      }),
    )
  }

  return {
    async insert(file, at) {
      // Session, sheet, cell and operation are all noted before the first await. Read after it,
      // they would describe where the person has gone since.
      const { value: session } = workbook.session
      const { id: sheet } = workbook.sheet.value
      const { row, column } = selection.range.value.start
      const isUnchanged = workbook.captureOperation()
      const [data, size] = await readingPictures(read(file))
      const isThere = workbook.snapshot.value.workbook.worksheets.some(({ id }) => id === sheet)
      if (workbook.session.value !== session || !workbook.isEditable.value || !isThere) return
      const { start } = selection.range.value
      const isWaitedFor =
        !workbook.isTyping() &&
        isUnchanged() &&
        workbook.sheet.value.id === sheet &&
        start.row === row &&
        start.column === column
      // Drops the last extension only: 'photo.final.jpg' becomes 'photo.final'. A file called
      // '.png' leaves nothing, and then no name is sent.
      const name = file.name.replace(/\.[^.]*$/, '')
      const options = {
        ...(name ? { name } : {}),
        altText: file.name,
        anchor: { ...(at ?? { row, column: column + 2 }), ...size },
      }
      // Has to be collected before the picture is added, since the new drawing is recognised by an
      // id that is not in this set.
      const known = new Set(workbook.sheet.value.drawings.map(({ id }) => id))
      workbook.applyBesideTyping([{ type: 'drawing.image.add', sheet, data, options }])
      // Large photos take a while, in which people may have gone on elsewhere.
      if (!isWaitedFor) return
      // Tells whether the new drawing was there to select, so that it can be tried again later.
      const select = () => {
        const added = workbook.sheet.value.drawings.findLast(({ id }) => !known.has(id))
        if (added) objects.selectDrawing(added)
        return added !== undefined
      }
      // With coauthoring the drawing may not be on the sheet yet when `apply` returns; only then
      // is the selection left to a later change of the session.
      if (select() || !session?.coauthoring) return
      selectOnceAdded({
        subscribe: (listener) => session.subscribe(() => listener(false)),
        elementIds: () => workbook.sheet.value.drawings.map(({ id }) => id),
        // One string for sheet, typing and selection, so that two places can be compared by value.
        place: () => JSON.stringify([workbook.sheet.value.id, workbook.isTyping(), selection.range.value]),
        select,
      })
    },
    // The flag has the old and new picture measured, which lets the frame follow other
    // proportions.
    replace: ({ id }, file) => replaceAll([{ sheet: workbook.sheet.value.id, drawing: id, file }], true),
    replaceAll: (files) => replaceAll(files),
    // The remainder keeps the sign in JavaScript, so 360 is added and the remainder taken again: 0
    // turned by -90 gives 270, and 270 turned by 90 gives 0.
    rotate: (degrees) => restyle(({ rotation = 0 }) => ({ rotation: (((rotation + degrees) % 360) + 360) % 360 })),
    setOpacity: (opacity) => restyle(() => ({ opacity: Math.min(1, Math.max(0, opacity)) })),
  }
}
