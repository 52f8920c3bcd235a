/*
 * Judges the same addresses twice, under the default refusal and with one host allowed, so that
 * only that host's answer may change.
 */
import { expect, onTestFinished, test } from 'vitest'
import { allowOutsidePictures, mayLoadPicture } from './outside-pictures'

test('documents load pictures from other servers only where the host allows it', () => {
  const addresses = [
    'data:image/png;base64,',
    'a/b.png',
    'https://one.example/a.png',
    '//two.example/a.png',
    'http://[',
    String.raw`http:\\three.example\a.png`,
    String.raw`/\four.example/a.png`,
    'ht\ntp://five.example/a.png',
    'ftp://six.example/a.png',
  ]
  const others = addresses.slice(3).map(() => false)
  expect(addresses.map(mayLoadPicture)).toEqual([true, true, false, ...others])
  // The permission is module state and would outlast this test.
  onTestFinished(() => allowOutsidePictures(() => false))
  allowOutsidePictures(({ hostname }) => hostname === 'one.example')
  expect(addresses.map(mayLoadPicture)).toEqual([true, true, true, ...others])
})
