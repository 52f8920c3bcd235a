import { expect, test } from 'vitest'
import { PictureSources } from './picture-sources'

test('metafiles that nobody has looked at yet are copied as they are', () => {
  const assets = new Map(
    ['image/x-emf', 'image/tiff', 'image/png'].map((mimeType) => [mimeType, { data: Uint8Array.of(1, 2), mimeType }]),
  )
  const sources = new PictureSources({
    package: () => undefined,
    asset: (id) => assets.get(id) as never,
    fetchAsset() {},
    preview: async () => undefined,
    onReady() {},
  })
  const copied = [...assets.keys()].map((assetId) => sources.data({ assetId }))
  expect(copied).toEqual(['data:image/x-emf;base64,AQI=', undefined, 'data:image/png;base64,AQI='])
})
