/*
 * Checks which values `parseAssetDataUrl` takes for a reference to a medium and which it turns
 * down.
 */
import { expect, test } from 'vitest'
import { parseAssetDataUrl } from './asset-data-url'

/**
 * 64 hexadecimal digits after the prefix; a digit more, or capitals, and it is no id.
 */
const id = `sha256-${'0a'.repeat(32)}`

test.each([
  [`data:image/png;asset=${id},`, { mediaType: 'image/png', assetId: id }],
  [`data:;asset=${id},`, { mediaType: '', assetId: id }],
  [`data:image/png;asset=${id}0,`, undefined],
  [`data:image/png;asset=${id.toUpperCase()},`, undefined],
  [`data:image/png;asset=${id},AAAA`, undefined],
  [`blob:image/png;asset=${id},`, undefined],
  [42, undefined],
])('%s names %j', (value, expected) => expect(parseAssetDataUrl(value)).toEqual(expected))
