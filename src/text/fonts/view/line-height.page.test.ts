/*
 * Checks the line height measured in the page against the one read from the font's bytes. The same
 * face comes twice: as WOFF2 for the browser and as WOFF for `readFontLineHeight`.
 */
import { expect, it } from 'vitest'
import plainUrl from '@fontsource/archivo-black/files/archivo-black-latin-400-normal.woff?url'
import packedUrl from '@fontsource/archivo-black/files/archivo-black-latin-400-normal.woff2?url'
import { readFontLineHeight } from '@/text/fonts'
import { measureFontLineHeight } from './line-height'
import { BrowserFontRegistration } from './registration'

it('measures the height that the font file says', async () => {
  const load = async (url: string) => (await fetch(url)).blob()
  const request = { format: 'docx', family: 'Packed font' }
  const resolution = { requestedFamily: request.family, source: await load(packedUrl) }
  const handle = await new BrowserFontRegistration().register(request, resolution)
  const plain = new Uint8Array(await (await load(plainUrl)).arrayBuffer())
  // The handle is disposed only afterwards, since without the face the page would measure a
  // fallback font. Two digits allow less than 0.005 em of difference.
  expect(measureFontLineHeight(request.family, 400, 'normal')).toBeCloseTo(readFontLineHeight(plain)!, 2)
  handle.dispose()
})
