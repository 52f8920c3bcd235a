interface Size {
  readonly width: number
  readonly height: number
}

/**
 * A vector picture drawn as PNG, with as many pixels as `pixelsFor` chooses for its own size. Rejects where it can't
 * be drawn.
 */
export async function drawingPixels(source: string, pixelsFor: (own: Size) => Size): Promise<Blob> {
  const image = new Image()
  image.src = source
  await image.decode()
  const { width, height } = pixelsFor({ width: image.naturalWidth, height: image.naturalHeight })
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width))
  canvas.height = Math.max(1, Math.round(height))
  const context = canvas.getContext('2d')
  context?.drawImage(image, 0, 0, canvas.width, canvas.height)
  const png = context && (await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png')))
  if (!png) throw new Error("The picture can't be drawn.")
  return png
}
