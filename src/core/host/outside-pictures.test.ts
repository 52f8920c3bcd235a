import { expect, onTestFinished, test } from 'vitest'
import { allowOutsidePictures, mayLoadPicture } from './outside-pictures'

test('documents load pictures from other servers only where the host allows it', () => {
  const addresses = [
    'data:image/png;base64,',
    'a/b.png',
    'https://one.example/a.png',
    '//two.example/a.png',
    'http://[',
  ]
  expect(addresses.map(mayLoadPicture)).toEqual([true, true, false, false, false])
  onTestFinished(() => allowOutsidePictures(() => false))
  allowOutsidePictures(({ hostname }) => hostname === 'one.example')
  expect(addresses.map(mayLoadPicture)).toEqual([true, true, true, false, false])
})
