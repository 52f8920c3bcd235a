/*
 * Checks which object URLs the resolver accepts, with a `restore` that finds nothing so that each
 * path is fetched.
 */
import { expect, test } from 'vitest'
import { createResourceResolver } from './resource-resolver'

/**
 * These few bytes suffice, since the resolver looks at no more than the first 12.
 */
const PNG = Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10)

test.each([
  ['a picture', new Blob([PNG], { type: 'image/png' }), undefined],
  ['a drawing of lines', new Blob(['<svg/>'], { type: 'image/svg+xml' }), undefined],
  ['a picture in name only', new Blob(['hello'], { type: 'image/png' }), 'calls itself image/png'],
])('what a path leads to: %s', async (_, blob, failure) => {
  const path = URL.createObjectURL(blob)
  const resolved = createResourceResolver(() => undefined)({ path })
  if (failure) await expect(resolved).rejects.toThrow(failure)
  else expect(await resolved).toMatchObject({ blob: { size: blob.size } })
  // Revoked only after the outcome is awaited, because the resolver fetches the path.
  URL.revokeObjectURL(path)
})
