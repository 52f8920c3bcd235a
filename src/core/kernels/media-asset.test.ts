/*
 * Checks the strict text forms by which media and replay protocols are named: ids made from
 * content, data addresses that carry such an id, and capability strings. Near misses matter most
 * here, since a loose match would let two spellings name one medium.
 */
import { expect, test } from 'vitest'
import { collaborationAssetId, isCollaborationAssetId, parseAssetDataUrl, replayProtocolVersion } from './media-asset'

/**
 * The SHA-256 digest of no bytes at all, so empty media has a valid id too.
 */
const emptyId = 'sha256-e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855'

test('bytes and blobs of the same content have the same id', async () => {
  expect(await collaborationAssetId(new Uint8Array())).toBe(emptyId)
  expect(await collaborationAssetId(new Blob(['a']))).toBe(await collaborationAssetId(new TextEncoder().encode('a')))
})

test.each([
  [emptyId, true],
  [emptyId.toUpperCase(), false],
  [`${emptyId}\n`, false],
  [emptyId.slice(0, -1), false],
  [7, false],
])('%j is an asset id: %s', (value, expected) => {
  expect(isCollaborationAssetId(value)).toBe(expected)
})

// Versions 0 and 02 are passed over because the first digit must be 1 to 9, so 2 is found; ten
// digits are one too many.
test.each([
  [['docx-replay:5', 'pptx-replay:0', 'pptx-replay:02', 'pptx-replay:2'], 2],
  [['pptx-replay:1234567890', 'pptx-replay:2x'], undefined],
  [undefined, undefined],
])('capabilities %j give the protocol %s', (capabilities, expected) => {
  expect(replayProtocolVersion(capabilities, 'pptx')).toBe(expected)
})

const assetId = `sha256-${'0a'.repeat(32)}`

test.each([
  [`data:image/png;asset=${assetId},`, { mediaType: 'image/png', assetId }],
  [`data:;asset=${assetId},`, { mediaType: '', assetId }],
  [`data:image/png;asset=${assetId}0,`, undefined],
  [`data:image/png;asset=${assetId.toUpperCase()},`, undefined],
  [`data:image/png;asset=${assetId},AAAA`, undefined],
  [`blob:image/png;asset=${assetId},`, undefined],
  [42, undefined],
])('%s names %j', (value, expected) => expect(parseAssetDataUrl(value)).toEqual(expected))
