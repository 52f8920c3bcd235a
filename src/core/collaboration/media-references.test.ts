/*
 * Follows media through an edit's whole journey: taken out for upload, replaced by references,
 * expanded to asset addresses and turned back into references. Each step works on the result of
 * the one before, so the last comparison proves that nothing is lost on the way. The second test
 * covers references that cannot be expanded.
 */
import { expect, test } from 'vitest'
import { collaborationAssetId } from '../kernels'
import {
  expandAssetReferences,
  extractInlineMedia,
  hasInlineMedia,
  listAssetReferences,
  referToAssets,
} from './media-references'

const PIXEL = 'data:image/png;base64,iVBORw0KGgo='

test('media leave edits by their content address, and come back as the address that documents use', async () => {
  const intents = [
    { type: 'addImage', slideId: '1', src: PIXEL, name: 'Dot' },
    { type: 'addMedia', posterSrc: PIXEL, elements: [{ src: PIXEL }, { src: 'https://example.org/a.png' }] },
  ]
  const { intents: sent, uploads } = await extractInlineMedia(intents)
  const id = await collaborationAssetId(Uint8Array.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]))
  // The medium occurs three times but is uploaded once. Its file name joins the `name` beside the
  // first `src` with the extension for its type.
  expect(uploads).toMatchObject([{ assetId: id, mediaType: 'image/png', fileName: 'Dot.png' }])
  expect(sent).toEqual([
    { type: 'addImage', slideId: '1', assetRef: id, mimeType: 'image/png', name: 'Dot' },
    {
      type: 'addMedia',
      posterSrcAssetRef: id,
      posterSrcMimeType: 'image/png',
      elements: [{ assetRef: id, mimeType: 'image/png' }, { src: 'https://example.org/a.png' }],
    },
  ])
  expect([hasInlineMedia(intents), hasInlineMedia(sent)]).toEqual([true, false])
  const address = `data:image/png;asset=${id},`
  const expanded = expandAssetReferences(sent)
  expect(expanded[0]).toEqual({ type: 'addImage', slideId: '1', src: address, name: 'Dot' })
  expect(expanded[1]!.posterSrc).toBe(address)
  expect(referToAssets(expanded)).toEqual(sent)
  // References and asset addresses list the same single entry, since the map is keyed by id.
  for (const one of [sent, expanded]) expect([...listAssetReferences(one)]).toEqual([[id, 'image/png']])
})

// The last row lacks its type as well, but having both fields is checked first.
test.each([
  [{ assetRef: 'x', mimeType: 'image/png' }, 'assetRef is not an asset id'],
  [{ assetRef: `sha256-${'0'.repeat(64)}` }, 'assetRef needs its mimeType'],
  [{ assetRef: `sha256-${'0'.repeat(64)}`, src: 'a' }, 'assetRef and src cannot both be present'],
])('%j is refused', (intent, message) => {
  expect(() => expandAssetReferences([intent])).toThrow(message)
})
