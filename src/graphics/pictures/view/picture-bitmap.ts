/**
 * The pixels of a picture file, upright; close them once they are drawn. Of a file that has lost its end they are what
 * is left: only image elements read such files.
 */
export async function pictureBitmap(picture: Blob): Promise<ImageBitmap> {
  try {
    return await createImageBitmap(picture, { imageOrientation: 'from-image' })
  } catch (failure) {
    if (typeof Image !== 'function') throw failure
    const address = URL.createObjectURL(picture)
    const image = new Image()
    try {
      await new Promise((resolve, reject) => {
        image.onload = resolve
        image.onerror = () => reject(failure)
        image.src = address
      })
      const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
      canvas.getContext('2d')!.drawImage(image, 0, 0)
      return canvas.transferToImageBitmap()
    } finally {
      URL.revokeObjectURL(address)
    }
  }
}
