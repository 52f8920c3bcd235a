/*
 * Makes a chosen file into a data URL that a notebook can hold. The file's size is checked first,
 * then it is decoded upright, or through `decodeOther` once that fails, drawn onto a canvas at its
 * final size and encoded from there.
 */
import { shownUpright } from '@/graphics/pictures/view'
import { isPictureSource } from '../model'

const MOST_BYTES = 32 * 2 ** 20
const LONGEST_SIDE = 1600

/** A failure with a key of the notebook's texts. */
export class PictureFailure extends Error {
  constructor(readonly key: 'photoTooLarge' | 'photoContentTooLarge' | 'photoFailed' | 'notebookFull') {
    super(key)
  }
}

export interface LoadedPicture {
  readonly src: string
  readonly width: number
  readonly height: number
}

async function decode(file: Blob): Promise<HTMLImageElement> {
  const url = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = url
    await picture.decode()
    return picture
  } finally {
    // The URL is needed only until decoding has ended, and is given back after a failure, too.
    URL.revokeObjectURL(url)
  }
}

/**
 * The picture as notebooks hold it: a PNG or JPEG of at most 1600 pixels a side. `decodeOther` may turn kinds that the
 * web view can't read into another file.
 */
export async function loadPictureFile(
  file: Blob,
  decodeOther?: (file: Blob) => Promise<Blob | undefined>,
): Promise<LoadedPicture> {
  if (file.size > MOST_BYTES) throw new PictureFailure('photoTooLarge')
  // One promise for both steps, so that a failure in either leads to `decodeOther`.
  const decoding = shownUpright(file).then(decode)
  const picture = await decoding.catch(async () => {
    const other = await decodeOther?.(file).catch((cause: unknown) => {
      throw Object.assign(new PictureFailure('photoFailed'), { cause })
    })
    if (!other) throw new PictureFailure('photoFailed')
    return decode(other)
  })
  const { naturalWidth, naturalHeight } = picture
  // Never above 1, so small pictures aren't enlarged; 4000 by 3000 gives 0.4, thus 1600 by 1200.
  const scale = Math.min(1, LONGEST_SIDE / Math.max(naturalWidth, naturalHeight))
  const canvas = document.createElement('canvas')
  // At least 1, as 8000 by 2 would otherwise round to a height of 0.
  const width = (canvas.width = Math.max(1, Math.round(naturalWidth * scale)))
  const height = (canvas.height = Math.max(1, Math.round(naturalHeight * scale)))
  try {
    const context = canvas.getContext('2d')
    if (!context) throw new PictureFailure('photoFailed')
    const isPng = file.type === 'image/png'
    // JPEG has no transparency; without white below, clear parts would turn black.
    if (!isPng) {
      context.fillStyle = '#fff'
      context.fillRect(0, 0, width, height)
    }
    context.drawImage(picture, 0, 0, width, height)
    const src = canvas.toDataURL(isPng ? 'image/png' : 'image/jpeg', 0.86)
    if (!isPictureSource(src)) throw new PictureFailure('photoContentTooLarge')
    return { src, width, height }
  } finally {
    // Lets go of the pixels at once, after failures as well; `src` is a string and doesn't need
    // them.
    canvas.width = canvas.height = 0
  }
}
