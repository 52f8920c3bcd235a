/*
 * Wraps bytes as a package object, unwraps them and compares data and name.
 */
import { expect, test } from 'vitest'
import { unwrapPackageObject, wrapAsPackageObject } from './embedded-package'

test('a file comes out of its object as it went in, with its name', () => {
  const data = Uint8Array.from({ length: 9000 }, (_, index) => index % 251)
  // The second name isn't ASCII, so its 8-bit copies are lossy and it survives through the UTF-16
  // copy.
  for (const fileName of ['Size.pdf', 'Größe 大きさ.txt']) {
    expect(unwrapPackageObject(wrapAsPackageObject(data, fileName))).toEqual({ data, fileName })
  }
  expect(unwrapPackageObject(data)).toBeUndefined()
})
