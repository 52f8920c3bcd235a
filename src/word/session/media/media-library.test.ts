/*
 * Covers two sides of media that commands bring. Two sessions check that a picture known by its
 * content address can be inserted again by id and reach another participant. A table of malformed
 * entries checks that each is refused with its own message.
 */
import { expect, test } from 'vitest'
import { collaborationAssetId } from '@/core/kernels'
import { type DocxCommand, WordEditorError } from '@/word/model'
import { at, openTexts } from '../session.fixture'
import { normalizeInsertedMedia } from './media-library'

const PNG = Uint8Array.from(
  atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='),
  (letter) => letter.charCodeAt(0),
)
/**
 * Has the form of a content address, so the preview case passes the id check and fails for want of
 * previewMimeType.
 */
const REFERENCE = `sha256-${'0'.repeat(64)}`

test('a picture that came from somebody else can be used again, for everybody', async () => {
  const assetRef = await collaborationAssetId(PNG)
  const [mine, theirs] = await Promise.all([openTexts(['One']), openTexts(['One'])])
  for (const { collaboration } of [mine, theirs]) {
    collaboration.setMediaAssetSource({ resolve: async () => new Blob([PNG]) })
  }
  const picture = { type: 'picture.insert', at: at('p1', 0), assetId: 'shared' } as const
  const mediaAssets = [{ id: 'shared', mimeType: 'image/png', fileName: 'dot.png', assetRef }]
  mine.execute({ ...picture, mediaAssets } as DocxCommand)
  await mine.save()
  // This second insertion names the picture by id alone, and it is the only one handed to the
  // other session, which was never told of that id.
  theirs.collaboration.applyRemoteTransaction(mine.collaboration.portableTransaction(mine.execute(picture)))
  expect(theirs.getDocument().blocks[0]).toMatchObject({ children: [{ type: 'inlinePicture', assetId: 'shared' }, {}] })
})

test.each([
  [null, 'Inserted images require an id and image MIME type.'],
  [{ mimeType: 'application/json' }, 'Inserted images require an id and image MIME type.'],
  [{ assetRef: REFERENCE, data: [] }, 'An inserted media entry carries either bytes or an assetRef, not both.'],
  [{ assetRef: 'sha256-1' }, 'Inserted media assetRef must be a sha256- asset id.'],
  [{ assetRef: REFERENCE, previewAssetRef: REFERENCE }, 'Inserted media previewAssetRef requires previewMimeType.'],
  [{}, 'Inserted image data must be a bounded byte array.'],
  [{ data: [256] }, 'Inserted image data must be a bounded byte array.'],
])('%j is no medium that a command can bring', (entry, message) => {
  // Null stays null; every other case starts from a valid id and MIME type, so only what it adds
  // or leaves out can make it fail.
  const given = entry && { id: 'a', mimeType: 'image/png', ...entry }
  expect(() => normalizeInsertedMedia(given)).toThrow(new WordEditorError('InvalidArgument', message))
})
