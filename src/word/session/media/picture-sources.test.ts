/*
 * Runs PictureSources against hand-made ports, with no package and no real decoder. The tests that
 * convert follow a picture from an empty address to a blob address or undefined, and wait for
 * ready(), as the work goes on after url() has returned.
 */
import { expect, test, vi } from 'vitest'
import { PictureSources } from './picture-sources'

test('metafiles and scans that nobody has looked at yet are copied as they are', () => {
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
  // No url() call came before, so there are no previews to take and the metafile and the scan fall
  // through to their own bytes.
  const copied = [...assets.keys()].map((assetId) => sources.data({ assetId }))
  expect(copied).toEqual(['image/x-emf', 'image/tiff', 'image/png'].map((type) => `data:${type};base64,AQI=`))
})

test('a picture that has to be converted is awaited, and given up only when that fails', async () => {
  const files = new Map([1, 2].map((first) => [`${first}`, { data: Uint8Array.of(first), mimeType: 'image/tiff' }]))
  const seen: (string | undefined)[][] = []
  // The first call starts both conversions; later ones come from onReady.
  const look = () => seen.push([...files.keys()].map((assetId) => sources.url({ assetId })))
  const sources = new PictureSources({
    package: () => undefined,
    asset: (id) => files.get(id) as never,
    fetchAsset() {},
    preview: async ([first]) => (first === 1 ? new Blob(['png']) : undefined),
    onReady: look,
  })
  look()
  await sources.ready()
  expect(seen[0]).toEqual(['', ''])
  // Only the last look counts, as onReady runs once for each picture and the looks between may
  // show one still empty.
  expect(seen.at(-1)).toEqual([expect.stringContaining('blob:'), undefined])
})

test('a picture whose decoder could not be fetched is drawn once there is a connection', async () => {
  let connect = () => {}
  // Keeps the listener that the failed load registers, so that connect() can play the online
  // event.
  vi.stubGlobal('addEventListener', (_: string, listen: () => void) => (connect = listen))
  let isOnline = false
  const seen: (string | undefined)[] = []
  const sources: PictureSources = new PictureSources({
    package: () => undefined,
    asset: () => ({ data: Uint8Array.of(1), mimeType: 'image/x-emf' }) as never,
    fetchAsset() {},
    preview: async () => {
      if (!isOnline) throw new TypeError('Failed to fetch dynamically imported module')
      return new Blob(['png'])
    },
    onReady: () => seen.push(sources.url({ assetId: 'logo' })),
  })
  sources.url({ assetId: 'logo' })
  await sources.ready()
  isOnline = true
  connect()
  await sources.ready()
  // First the failure, then the empty address as the url() call in onReady starts a second try,
  // then the drawn picture.
  expect(seen).toEqual([undefined, '', expect.stringContaining('blob:')])
  vi.unstubAllGlobals()
})
