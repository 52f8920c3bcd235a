/*
 * Runs font registration in a real browser page, with faces loaded from bytes of a bundled font.
 * Most tests register into a plain set standing in for a font set, then count or name the faces in
 * it after registering and disposing. Shared faces are kept per font set, so a new set starts with
 * none. The lending test uses the page's own fonts instead, because only those are lent.
 */
import { expect, it } from 'vitest'
import { woffToSfnt } from '@/text/fonts'
import { BrowserFontRegistration, lendDocumentFonts } from './registration'

/** A font set that only counts, so that the tests need no others than the fonts they name. */
function fontSet() {
  // Adding, deleting and iterating are what registration needs of a font set, and a Set does all
  // three.
  const faces = new Set<FontFace>()
  return { faces, set: faces as unknown as FontFaceSet }
}

const request = { format: 'pptx', family: 'Test' } as const

/** Any font will do: one that comes with the application. */
async function fontBytes(): Promise<Uint8Array> {
  const { default: url } = await import('@fontsource/caladea/files/caladea-latin-400-normal.woff?url')
  return new Uint8Array(await (await fetch(url)).arrayBuffer())
}

// Each call wraps the bytes in a new Blob, so a single face shows that sharing goes by content and
// not by object.
it('shares the face of equal bytes and keeps it for a while', async () => {
  const { faces, set } = fontSet()
  const registration = new BrowserFontRegistration({ fontSet: set })
  const bytes = await fontBytes()
  const register = (family: string) =>
    registration.register({ ...request, family }, { requestedFamily: family, source: new Blob([bytes as BlobPart]) })
  const handles = [await register('Test'), await register('Test')]
  expect(faces.size).toBe(1)
  for (const handle of handles) handle.dispose()
  expect(faces.size).toBe(1)

  // Together with the idle "Test" this makes nine faces without users. Eight may stay, so the one
  // used longest ago leaves the set.
  for (let index = 1; index <= 8; index += 1) (await register(`Test ${index}`)).dispose()
  expect(Array.from(faces, (face) => face.family.replaceAll('"', ''))).toEqual(
    Array.from({ length: 8 }, (_, index) => `Test ${index + 1}`),
  )
})

// The main font is missing, so only the fallback is registered, under the family of the request.
it('registers fallback faces under the same name, with their characters', async () => {
  const { faces, set } = fontSet()
  const source = await fontBytes()
  const handle = await new BrowserFontRegistration({ fontSet: set }).register(request, {
    requestedFamily: 'Test',
    missing: true,
    fallbackFonts: [{ requestedFamily: 'Test', source, unicodeRange: 'U+41-5A' }],
  })
  expect(Array.from(faces, (face) => [face.family.replaceAll('"', ''), face.unicodeRange])).toEqual([
    ['Test', 'U+41-5A'],
  ])
  expect(handle.family).toBe('Test')
})

it('lends another window the faces of documents until that is over', async () => {
  const { faces, set } = fontSet()
  const source = await fontBytes()
  const registration = new BrowserFontRegistration()
  const register = (family: string) =>
    registration.register({ ...request, family }, { requestedFamily: family, source })
  const handles = [await register('Before')]
  // "Before" is copied over at this call and "Meanwhile" as it registers. Ending the loan stops
  // further faces but takes none back.
  const end = lendDocumentFonts(set)
  handles.push(await register('Meanwhile'))
  end()
  handles.push(await register('Afterwards'))
  // Documents of other tests may still have theirs.
  const lent = Array.from(faces, (face) => face.family.replaceAll('"', ''))
  expect(lent.filter((family) => /^(?:Before|Meanwhile|Afterwards)$/.test(family))).toEqual(['Before', 'Meanwhile'])
  for (const handle of handles) handle.dispose()
})

it('refuses what is no font, and answers without one', async () => {
  const { faces, set } = fontSet()
  const registration = new BrowserFontRegistration({ fontSet: set })
  // Twenty zero bytes fail while loading, before any face is added to the set.
  const broken = { requestedFamily: 'Test', source: new Uint8Array(20) }
  await expect(registration.register(request, broken)).rejects.toThrow()
  await expect(registration.register(request, { requestedFamily: 'Test' })).rejects.toThrow(
    'Resolved font Test did not provide a source.',
  )
  expect(faces.size).toBe(0)
})

it('finds no device font where there is none', async () => {
  const registration = new BrowserFontRegistration({ fontSet: fontSet().set })
  expect(await registration.resolveLocal({ ...request, family: 'No Such Font' })).toMatchObject({ missing: true })
  // Only weights 400 and 700 are looked up on the device, so 600 is missing at once.
  expect(await registration.resolveLocal({ ...request, weight: 600 })).toMatchObject({ missing: true })
})

it('takes fonts whose character map names a language by chance, as subsets that documents embed do', async () => {
  const source = woffToSfnt(await fontBytes())
  const view = new DataView(source.buffer, source.byteOffset)
  const text = new TextDecoder('latin1').decode(source)
  // Latin-1 gives one character per byte, so the index is a byte offset. A table's position stands
  // 8 bytes after the start of its tag.
  const map = view.getUint32(text.indexOf('cmap') + 8)
  for (let index = 0; index < view.getUint16(map + 2); index++) {
    const subtable = map + view.getUint32(map + 8 + 8 * index)
    // In a subtable of format 4 the language follows format and length, at byte 4.
    if (view.getUint16(subtable) === 4) view.setUint16(subtable + 4, 0x34a2)
  }
  // The browser itself refuses the changed font, so the registration below succeeds only because
  // it clears the languages first.
  await expect(new FontFace('Test', source as BufferSource).load()).rejects.toThrow('Invalid font data')
  const { faces, set } = fontSet()
  await new BrowserFontRegistration({ fontSet: set }).register(request, { requestedFamily: 'Test', source })
  expect(faces.size).toBe(1)
})
