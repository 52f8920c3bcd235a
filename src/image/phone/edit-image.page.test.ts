import { expect, it } from 'vitest'
import { exportMobileImage } from './edit-image'

it('gives away what was cut from a photo of many pixels', async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 6000, height: 3000 })
  const picture = await new Promise<Blob>((resolve) => canvas.toBlob((blob) => resolve(blob!)))
  const facts = { source: new Blob(['photo']), fileName: 'Dunes.jpg', quality: 80, page: 0 }
  const file = await exportMobileImage('image', { ...facts, picture })
  const { width, height } = await createImageBitmap(file)
  expect([file.type, width, height]).toEqual(['image/jpeg', 6000, 3000])
})
