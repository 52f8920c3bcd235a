/*
 * Builds small office packages in memory, damages a few bytes or leaves parts out, and checks what
 * comes back after mending. Cases that call `mendPackage` look at the repaired package itself,
 * mostly by opening its bytes again with `OpenXmlPackage`. Cases that call `openWithMending` also
 * pass an `open` callback, so they show whether damage is noticed before, during or after opening,
 * and which parts are reported. Damage is placed either by replacing text before packing, or by
 * finding a byte offset in the finished archive and overwriting it there.
 */
import { expect, test } from 'vitest'
import { createZipEntry } from '../zip/entry'
import { readZip } from '../zip/reader'
import { writeZip } from '../zip/writer'
import { mendPackage, openWithMending } from './mending'
import { OpenXmlPackage } from './open-package'
import { PackageEditor } from './package-editor'
import { isWellFormed } from './readable-part'

/**
 * Common beginning of the namespaces and relationship types below. Parts that are made anew must
 * come out with exactly these addresses, so expected texts are built from it too.
 */
const OFFICE = 'http://schemas.openxmlformats.org'
const TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml'
/**
 * The smallest package that counts as sound. The picture has neither a relationship nor a listed
 * type, so its damage can't keep the document from opening. The order matters: the entries are
 * written as they stand here, and one test below expects the root relationships in second place.
 */
const PARTS: Readonly<Record<string, string>> = {
  '[Content_Types].xml': `<Types xmlns="${OFFICE}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="${TYPE}"/></Types>`,
  '_rels/.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships"><Relationship Id="rId1" Type="${OFFICE}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
  'word/document.xml': `<w:document xmlns:w="${OFFICE}/wordprocessingml/2006/main"><w:body><w:p/></w:body></w:document>`,
  'word/media/a.png': 'picture',
}
/**
 * A changed part keeps its place in the archive and a new name goes to the end, because the spread
 * keeps the order of keys. An empty string gives a part without bytes, not a missing one; tests
 * that need a part to be absent filter the entries themselves.
 */
const packed = (changes: Readonly<Record<string, string>> = {}) =>
  writeZip(
    Object.entries({ ...PARTS, ...changes }).map(([name, text]) =>
      createZipEntry(name, new TextEncoder().encode(text)),
    ),
  )

// Each row makes one part unreadable or misleading, and names the part that has to be reported.
// The texts differ from the sound ones by a few letters, so that the sound text can be asked back
// exactly.
test.each<[what: string, changes: Record<string, string>, part: string]>([
  ['relationships that lost the main part', { '_rels/.rels': '' }, '_rels/.rels'],
  [
    'a wrong letter in a namespace',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('wordproc', 'wordprOc') },
    'word/document.xml',
  ],
  [
    'a wrong letter in the name of a part’s root',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('<w:doc', '<w:d,c') },
    'word/document.xml',
  ],
  [
    'a wrong letter in all namespaces, with another fault',
    {
      'word/document.xml': PARTS['word/document.xml']!.replace('schemas', 'schEmas').replace('<w:p/>', '<w:p/></w:x>'),
    },
    'word/document.xml',
  ],
  [
    'a root that doesn’t begin as one',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('<w:doc', '|w:doc') },
    'word/document.xml',
  ],
  [
    'a wrong letter between a name and its value',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('<w:p/>', '<w:p 5="1"/>') },
    'word/document.xml',
  ],
  [
    'a character that no document may hold',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('<w:p/>', '\u000b<w:p/>') },
    'word/document.xml',
  ],
  [
    'an end that is missing',
    { 'word/document.xml': PARTS['word/document.xml']!.replace('</w:document>', '') },
    'word/document.xml',
  ],
])('%s is mended', (_, changes, part) => {
  const mended = mendPackage(packed(changes))!
  // Only containment is checked, since mending one part may lead to others being reported as well.
  expect(mended.parts).toContain(part)
  const file = new OpenXmlPackage(mended.bytes)
  // Being well-formed isn't enough here: the text has to equal the sound one letter by letter, so
  // a stray `</w:x>` must vanish and a missing end tag must return without other traces.
  expect([file.mainPart, file.load('word/document.xml')]).toEqual(['word/document.xml', PARTS['word/document.xml']])
})

test('what is left of a cut off part has all its prefixes, and nothing leads to a part that is missing', () => {
  // Only `own` is declared. The prefixes `w` and `other` are used without a declaration, and
  // cutting four letters leaves the end tag as `</w:docum`.
  const text = '<w:document xmlns:own="urn:own"><w:body><w:p own:a="1" other:b="2"/></w:body></w:document>'
  // The first `</` is the end tag of the list, so the new relationship becomes its last child. The
  // same list is also stored as the relationships of `app.xml`, a part that isn't in the package.
  const list = PARTS['_rels/.rels']!.replace('</', '<Relationship Id="rId2" Type="urn:x/app" Target="app.xml"/></')
  const changes = { 'word/document.xml': text.slice(0, -4), '_rels/.rels': list, '_rels/app.xml.rels': list }
  const { bytes, parts } = mendPackage(packed(changes))!
  // The cut off text comes first, because damaged parts are collected before missing targets.
  // `app.xml` is named once, and neither of the lists that lost something is reported.
  expect(parts).toEqual(['word/document.xml', 'app.xml'])
  const file = new OpenXmlPackage(bytes)
  expect(file.get('_rels/app.xml.rels')).toBeUndefined()
  expect(file.loadRelationships(null)).toHaveLength(1)
  // A known prefix gets its real namespace back, an unknown one an invented `urn:unknown:` name.
  // Both go before the declarations that are already there, and `own` isn't declared twice.
  const xmlns = `xmlns:w="${OFFICE}/wordprocessingml/2006/main" xmlns:other="urn:unknown:other"`
  expect(file.load('word/document.xml')).toBe(text.replace('<w:document', `<w:document ${xmlns}`))
})

// The wrong names are as long as the right ones, so they can be written over them without moving a
// byte. The number tells how many of the two places are damaged: 1 is the list at the end alone, 2
// also the header before the data.
test.each([
  ['[Content_Types].xml', '[Coltent_Types].xml', 1],
  ['[Content_Types].xml', '[Coltent_Types].xml', 2],
  ['_rels/.rels', '_pels/.rels', 1],
  ['word/document.xml', 'word/docuoent.xml', 1],
  ['word/_rels/document.xml.rels', 'word/_rdls/document.xml.rels', 1],
  ['word/media/a.png', 'word/media/c.png', 1],
])('%s that the archive calls %s gets its name back', async (name, wrong, times) => {
  // Turns the root list into one for the document that leads to the picture. The closing quote in
  // `officeDocument"` matters: without it the replacement would hit the earlier part of the
  // address. The target is relative to `word/`.
  const picture = PARTS['_rels/.rels']!.replace('officeDocument"', 'image"').replace('word/document.xml', 'media/a.png')
  const sound = packed({ 'word/_rels/document.xml.rels': picture })
  // This decoding gives one letter per byte, so an index in the string is also an offset in the
  // archive. Other tests below rely on the same.
  const letters = new TextDecoder('latin1').decode(sound)
  // The archive says each name before the data, and again in its list at the end.
  const at = [letters.lastIndexOf(name), letters.indexOf(name)].slice(0, times)
  // `set` returns nothing, hence the comma that hands on the array. Working on a slice keeps
  // `sound` intact for the comparison at the end.
  const damaged = at.reduce((bytes, place) => (bytes.set(new TextEncoder().encode(wrong), place), bytes), sound.slice())
  const { opened, mendedParts } = await openWithMending(damaged, (bytes) => new OpenXmlPackage(bytes))
  expect(mendedParts).toEqual([name])
  // Compares the order as well as the names: a part that gets its name back must also stay where
  // it was in the archive.
  expect([...opened.entries.keys()]).toEqual([...new OpenXmlPackage(sound).entries.keys()])
})

test('a lost picture doesn’t turn into the next one that is put in', () => {
  const text = PARTS['word/document.xml']!.replace('<w:p/>', '<w:p><w:pict r:id="rId1"/></w:p>')
  // `media/b.png` isn't in the package, so mending drops this relationship and `rId1` is no longer
  // in the list.
  const link = `<Relationship Id="rId1" Type="${OFFICE}/officeDocument/2006/relationships/image" Target="media/b.png"/>`
  const list = `<Relationships xmlns="${OFFICE}/package/2006/relationships">${link}</Relationships>`
  const { bytes } = mendPackage(packed({ 'word/document.xml': text, 'word/_rels/document.xml.rels': list }))!
  const editor = new PackageEditor(new OpenXmlPackage(bytes), undefined)
  // If the free id were given out again, a `w:pict` that still says `rId1` would suddenly show the
  // new picture. So the next id has to be `rId2`.
  expect(editor.relate('word/document.xml', 'image', 'word/media/a.png')).toBe('rId2')
  editor.relate('word/document.xml', 'hyperlink', 'mailto:a@example.org?subject=Hi there', true)
  expect(editor.text('word/_rels/document.xml.rels')).toContain('subject=Hi%20there')
})

test('a package that was cut off behind its text finds its beginning, headers and styles by their names', () => {
  // Written without types or relationships, so the parts' names, their content and the id `rId7`
  // in this text are all there is to go by.
  const text = PARTS['word/document.xml']!.replace('<w:p/>', '<w:sectPr><w:headerReference r:id="rId7"/></w:sectPr>')
  const parts = { 'word/header2.xml': '<w:hdr/>', 'word/styles.xml': '<w:styles/>', 'word/document.xml': text }
  const entries = Object.entries(parts).map(([name, part]) => createZipEntry(name, new TextEncoder().encode(part)))
  const file = new OpenXmlPackage(mendPackage(writeZip(entries))!.bytes)
  const links = file.loadRelationships('word/document.xml').map(({ id, kind, partPath }) => [kind, partPath, id])
  expect([file.mainPart, file.contentType('word/document.xml')]).toEqual(['word/document.xml', TYPE])
  // The header takes over `rId7`, as the text still asks for it. Nothing in the text names the
  // styles, so they get a new id, `lost1`.
  expect(links).toEqual([
    ['header', 'word/header2.xml', 'rId7'],
    ['styles', 'word/styles.xml', 'lost1'],
  ])
})

test('a package without the list of its types gets one that says what each part is', async () => {
  const picture = `<Relationship Id="rId1" Type="${OFFICE}/officeDocument/2006/relationships/image" Target="media/a.png"/>`
  const styles = `<Relationship Id="rId2" Type="${OFFICE}/officeDocument/2006/relationships/styles" Target="styles.xml"/>`
  const parts = {
    ...PARTS,
    'word/_rels/document.xml.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships">${picture}${styles}</Relationships>`,
    'word/styles.xml': `<w:styles xmlns:w="${OFFICE}/wordprocessingml/2006/main"/>`,
  }
  const entries = Object.entries(parts)
    .filter(([name]) => name !== '[Content_Types].xml')
    .map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
  const { opened, mendedParts } = await openWithMending(writeZip(entries), (bytes) => new OpenXmlPackage(bytes))
  expect(mendedParts).toEqual(['[Content_Types].xml'])
  // The replacement turns the type of the main part into the one for styles:
  // `wordprocessingml.document.main+xml` becomes `wordprocessingml.styles+xml`.
  expect(['word/document.xml', 'word/styles.xml', 'word/media/a.png'].map((path) => opened.contentType(path))).toEqual([
    TYPE,
    TYPE.replace('document.main', 'styles'),
    'image/png',
  ])
})

test('no wrong letter is left that other programs would refuse, though the document opens with it', async () => {
  // Two kinds of damage at once: a misspelt `encoding` in the declaration and a missing end tag.
  // The expected declaration has `standalone="yes"`, which this one lacks, so it must be written
  // anew and not just corrected.
  const document = `<?xml version="1.0" encrding="UTF-8"?>${PARTS['word/document.xml']!.replace('</w:document>', '')}`
  const mended = new OpenXmlPackage(mendPackage(packed({ 'word/document.xml': document }))!.bytes)
  expect(mended.load('word/document.xml')).toMatch(/^<\?xml version="1.0" encoding="UTF-8" standalone="yes"\?></)

  const types = PARTS['[Content_Types].xml']!
  // The wrong letters sit in the end tag, in the declaration's attribute name, in the namespace
  // and in the name of the encoding.
  for (const list of [
    types.replace('</Types>', '</Typos>'),
    `<?xml version="1.0" encodIng="UTF-8"?>${types}`,
    types.replace('xmlns="http://schemas', 'xmlns="http://schdmas'),
    `<?xml version="1.0" encoding="UTFm8"?>${types}`,
  ]) {
    // `readZip` only opens the archive and doesn't parse the list of types. Its damage must
    // therefore be found by the checks of `openWithMending`, not by a failure of the callback.
    const { opened, mendedParts } = await openWithMending(packed({ '[Content_Types].xml': list }), readZip)
    expect(mendedParts).toEqual(['[Content_Types].xml'])
    expect(new TextDecoder().decode(opened.get('[Content_Types].xml')!.bytes())).not.toMatch(/Typos|Ing|UTFm|schd/)
  }
})

// The numbers are byte offsets within an entry of the archive's list at its end, counted from the
// start of that entry.
test.each([
  ['checksum', 16],
  ['packed size', 20],
  ['place', 42],
])('a wrong %s in the archive’s list loses nothing of the part', async (_, field) => {
  const sound = packed()
  // The fixed fields of an entry in that list take 46 bytes and the name follows them. So the last
  // occurrence of the name minus 46 is where the entry starts; for the checksum the changed byte
  // lies 30 before the name.
  const at = new TextDecoder('latin1').decode(sound).lastIndexOf('word/document.xml') - 46 + field
  // Flipping a bit guarantees a value other than the sound one, whatever it was, and `with`
  // returns a copy. The header before the data stays right, so the whole part can still be found
  // by it.
  const { opened, mendedParts } = await openWithMending(sound.with(at, sound[at]! ^ 2), (bytes) =>
    new OpenXmlPackage(bytes).load('word/document.xml'),
  )
  expect([opened, mendedParts.length]).toEqual([PARTS['word/document.xml'], 1])
})

test('a wrong checksum isn’t copied, also where nobody here reads the part', async () => {
  const sound = packed({ 'customXml/item1.xml': '<own/>' })
  const letters = new TextDecoder('latin1').decode(sound)
  // 30 is 46 minus 16: the first byte of the checksum, counted back from the name.
  const checksum = letters.lastIndexOf('customXml/item1.xml') - 30
  const damaged = sound.with(checksum, sound[checksum]! ^ 1)
  // This callback never unpacks the part, so opening succeeds either way. `mendUnmissed` has to
  // notice it: it is lenient with `customXml/` only as long as the entry can be unpacked.
  const { opened } = await openWithMending(damaged, readZip)
  expect(new TextDecoder().decode(opened.get('customXml/item1.xml')!.bytes())).toBe('<own/>')
})

// Either change spoils the type of the main part so that `MAIN_TYPE` no longer matches it. The
// list is then dropped as a whole and made again, instead of being kept with its other entries.
test.each([
  ['main+xml"/></Types>', 'ma1n+xml"/></Typos>'],
  [
    'ContentType="application/vnd.openxmlformats-officedocument',
    'ContentType="applicatiln/vnd.openxmlformats-officedocument',
  ],
])('a list of types that no longer knows the main part is made anew', (right, wrong) => {
  // The second replacement makes sure that the list is also malformed, which is what puts it among
  // the damaged parts. In the first row the end tag is already wrong, so it finds nothing to
  // replace.
  const damaged = PARTS['[Content_Types].xml']!.replace(right, wrong).replace('</Types>', '</Typos>')
  const { bytes } = mendPackage(packed({ '[Content_Types].xml': damaged }))!
  expect(new OpenXmlPackage(bytes).contentType('word/document.xml')).toBe(TYPE)
})

test('what named a lost part goes with it, and what counts sheets counts those that are left', () => {
  const link = (id: string, kind: string, target: string) =>
    `<Relationship Id="${id}" Type="${OFFICE}/officeDocument/2006/relationships/${kind}" Target="${target}"/>`
  // The attribute counts sheets from 0, while the text keeps the original number. After mending,
  // the text thus shows which name was moved to which place.
  const names = (...places: number[]) =>
    places.map((place) => `<definedName name="Area" localSheetId="${place}">${place}</definedName>`).join('')
  // `b.xml` is the sheet that is missing. The reference `x` has no relationship at all, and stands
  // once in a header reference and once in a picture.
  const bytes = packed({
    'word/_rels/document.xml.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships">${link('a', 'worksheet', 'a.xml')}${link('b', 'worksheet', 'b.xml')}${link('c', 'worksheet', 'c.xml')}</Relationships>`,
    'word/a.xml': '<a/>',
    'word/c.xml': '<a/>',
    'word/document.xml': `<book xmlns:r="urn:r"><view activeTab="2"/><sheet r:id="a"/><sheet r:id="b"/><sheet r:id="c"/>${names(0, 1, 2)}<w:headerReference r:id="x"/><a:blip r:embed="x"/></book>`,
  })
  const text = new OpenXmlPackage(mendPackage(bytes)!.bytes).load('word/document.xml')!
  // With the sheet at place 1 gone, `activeTab` goes from 2 to 1. The name for place 1 disappears,
  // and the one for place 2 now says 1 but keeps its text `2`. The header reference goes while the
  // picture's element stays. The root's start tag is cut away first, since it may have gained
  // namespaces.
  expect(text.replace(/^<book[^>]*>/, '')).toBe(
    `<view activeTab="1"/><sheet r:id="a"/><sheet r:id="c"/>${names(0, 1).replace('>1<', '>2<')}<a:blip r:embed="x"/></book>`,
  )
})

test('rules for the look of cells go with that look', () => {
  const rule = (look: number) =>
    `<conditionalFormatting sqref="A1"><cfRule dxfId="${look}"><formula>1</formula></cfRule></conditionalFormatting>`
  // The styles break off inside the second `dxf`, so the looks 0 and 1 remain. The rule for look 1
  // must stay and the one for look 2 must go, though the sheet itself is sound.
  const bytes = packed({
    'xl/styles.xml': '<styleSheet><dxfs><dxf/><dxf>',
    'xl/worksheets/a.xml': `<worksheet>${rule(1)}${rule(2)}</worksheet>`,
  })
  const text = new OpenXmlPackage(mendPackage(bytes)!.bytes).load('xl/worksheets/a.xml')!
  expect(text).toContain('dxfId="1"')
  // The element around the removed rule has to go too, so that no `conditionalFormatting` is left
  // empty.
  expect(text.match(/<conditionalFormatting/g)).toHaveLength(1)
})

test('a main part that lost the list of its relationships finds its parts again', () => {
  const type = (kind: string) => `application/vnd.openxmlformats-officedocument.spreadsheetml.${kind}+xml`
  const parts = {
    workbook: 'sheet.main',
    styles: 'styles',
    'worksheets/sheet2': 'worksheet',
    'worksheets/sheet10': 'worksheet',
  }
  const types = Object.entries(parts).map(
    ([name, kind]) => `<Override PartName="/xl/${name}.xml" ContentType="${type(kind)}"/>`,
  )
  // The workbook has no list of relationships here, and `sheet10` is stored before `sheet2`. The
  // ids in the workbook don't rise either: `rId7` comes before `rId3`.
  const bytes = writeZip(
    Object.entries({
      '[Content_Types].xml': `<Types xmlns="${OFFICE}/package/2006/content-types">${types.join('')}</Types>`,
      '_rels/.rels': PARTS['_rels/.rels']!.replace('word/document', 'xl/workbook'),
      'xl/workbook.xml': `<workbook xmlns:r="urn:r"><sheets><sheet name="A" r:id="rId7"/><sheet name="B" r:id="rId3"/></sheets></workbook>`,
      'xl/styles.xml': '<styleSheet/>',
      'xl/worksheets/sheet10.xml': '<worksheet/>',
      'xl/worksheets/sheet2.xml': '<worksheet/>',
    }).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text))),
  )
  const links = new OpenXmlPackage(mendPackage(bytes)!.bytes).loadRelationships('xl/workbook.xml')
  // Sheets are matched in the order of the numbers in their names: the first, `rId7`, gets
  // `sheet2` and the second, `rId3`, gets `sheet10`. Sorted as plain text, `sheet10` would come
  // first and both would show the wrong content.
  expect(links.map(({ id, kind, partPath }) => [id, kind, partPath])).toEqual([
    ['lost1', 'styles', 'xl/styles.xml'],
    ['rId7', 'worksheet', 'xl/worksheets/sheet2.xml'],
    ['rId3', 'worksheet', 'xl/worksheets/sheet10.xml'],
  ])
})

// The last column gives the parts in the order in which they must be listed, with `a` for `1.xml`,
// `b` for `2.xml` and `c` for `3.xml`. Entries that survive keep their place at the front, hence
// `b`, `a`, `c` in the last row.
test.each([
  [
    'slides',
    'presentation',
    'slide',
    '<p:presentation xmlns:p="urn:p"><p:sldMasterIdLst/><p:sldIdLst><p:sldId id="256" r:id="a"/><p:sld',
    ['a', 'b', 'c'],
  ],
  [
    'slides of which none is listed',
    'presentation',
    'slide',
    '<p:presentation xmlns:p="urn:p"><p:sldMas',
    ['a', 'b', 'c'],
  ],
  ['slides of a list without its first bytes', 'presentation', 'slide', '', ['a', 'b', 'c']],
  ['sheets of a list without its first bytes', 'workbook', 'worksheet', '', ['a', 'b', 'c']],
  ['sheets', 'workbook', 'worksheet', '<workbook><bookViews/><sheets><sheet name="A" r:id="b"/><she', ['b', 'a', 'c']],
])('%s that the damaged list doesn’t name any more are named again', (_, root, kind, text, ids) => {
  const type = (name: string, word: string) =>
    `<Override PartName="/${name}.xml" ContentType="application/x.${word}+xml"/>`
  // Only `a` and `b` have relationships. The third part is known by its type alone, so both its
  // relationship and its entry in the list have to be made.
  const { bytes } = mendPackage(
    writeZip(
      Object.entries({
        '[Content_Types].xml': `<Types xmlns="${OFFICE}/package/2006/content-types">${type(root, `${root === 'workbook' ? 'spreadsheet' : root}ml.${root}.main`)}${type('1', kind)}${type('2', kind)}${type('3', kind)}</Types>`,
        '_rels/.rels': PARTS['_rels/.rels']!.replace('word/document', root),
        [`_rels/${root}.xml.rels`]: `<Relationships xmlns="${OFFICE}/package/2006/relationships">${['a', 'b'].map((id, at) => `<Relationship Id="${id}" Type="${OFFICE}/officeDocument/2006/relationships/${kind}" Target="${at + 1}.xml"/>`).join('')}</Relationships>`,
        [`${root}.xml`]: text,
        '1.xml': '<a/>',
        '2.xml': '<a/>',
        '3.xml': '<a/>',
      }).map(([name, part]) => createZipEntry(name, new TextEncoder().encode(part))),
    ),
  )!
  const file = new OpenXmlPackage(bytes)
  const links = file.loadRelationships(`${root}.xml`)
  // None of the damaged texts above still holds a slide size, so this one must have been put in by
  // the mending.
  if (kind === 'slide') expect(file.load(`${root}.xml`)).toContain('<p:sldSz cx="12192000" cy="6858000"/><p:notesSz')
  const listed = Array.from(file.load(`${root}.xml`)!.matchAll(/r:id="([^"]*)"/g), ([, id]) => id!)
  // Compares paths instead of ids, because the third part may get any id. For `b` the index is 1,
  // which gives `2.xml`. As the whole array is compared, a part that is listed twice or an id that
  // leads nowhere also fails.
  expect(listed.map((id) => links.find((one) => one.id === id)?.partPath)).toEqual(
    ids.map((id) => `${'abc'.indexOf(id) + 1}.xml`),
  )
})

test.each([
  ['ppt/presentation.xml', 'ppt/slides/slide'],
  ['xl/workbook.xml', 'xl/worksheets/sheet'],
])('a package that has lost %s, its types and relationships has all that the list led to', async (main, content) => {
  // The content tells nothing about the kind of part; only the paths do.
  const text = new TextEncoder().encode('<a/>')
  const bytes = writeZip([2, 10, 1].map((number) => createZipEntry(`${content}${number}.xml`, text)))
  // A package without a main part can be opened as an object, so the callback itself has to refuse
  // it.
  const { opened: file } = await openWithMending(bytes, (mended) => {
    const opened = new OpenXmlPackage(mended)
    if (!opened.mainPart) throw new Error('Nothing to show')
    return opened
  })
  expect(file.mainPart).toBe(main)
  const links = file.loadRelationships(main)
  const listed = Array.from(file.load(main)!.matchAll(/r:id="([^"]*)"/g), ([, id]) => id!)
  const parts = listed.map((id) => links.find((one) => one.id === id)?.partPath)
  // A presentation also names its master by an id, which isn't a slide and is left out here. An id
  // without a part gives `undefined`, which passes the filter and makes the comparison fail.
  expect(parts.filter((part) => !part?.includes('Master'))).toEqual(
    [1, 2, 10].map((number) => `${content}${number}.xml`),
  )
  if (!main.startsWith('ppt')) return
  // Texts of slides have their places from there.
  const master = file.relatedPart(file.relatedPart(`${content}1.xml`, 'slideLayout')!, 'slideMaster')!
  expect(file.load(master)).toContain('<a:off ')
  expect(file.relatedPart(main, 'slideMaster')).toBe(master)
  expect(isWellFormed(file.load(file.relatedPart(master, 'theme')!)!)).toBe(true)
})

test('a package without its main part names that part', async () => {
  // The types and root relationships still name the document, so its path is known although the
  // part is gone.
  const entries = [...new OpenXmlPackage(packed()).entries.values()].filter(({ name }) => name !== 'word/document.xml')
  const opening = openWithMending(writeZip(entries), (bytes) => {
    if (!new OpenXmlPackage(bytes).mainPart) throw new Error('Nothing to show')
  })
  // The missing part is noticed before the callback runs. Mending is tried, but the callback then
  // throws as well, and in that case the first error counts: the caller gets the path, not
  // "Nothing to show".
  await expect(opening).rejects.toMatchObject({ code: 'mainPartMissing', details: { part: 'word/document.xml' } })
})

test.each(['styles', 'sharedStrings', 'slideLayout', 'image', 'page'])(
  'a document that has lost its %s opens as a damaged one',
  async (kind) => {
    const link = (to: string, target: string) =>
      PARTS['_rels/.rels']!.replace('relationships/officeDocument', `relationships/${to}`).replace(
        'word/document.xml',
        target,
      )
    // `styles` and `sharedStrings` hang directly on the document; `slideLayout`, `image` and
    // `page` are lost one step further, behind `between.xml`. This shows that the relationships of
    // other parts are searched too, not just those of the main part.
    const isDeeper = !kind.startsWith('s') || kind === 'slideLayout'
    const bytes = packed({
      'word/_rels/document.xml.rels': isDeeper ? link('slideMaster', 'between.xml') : link(kind, 'lost.xml'),
      ...(isDeeper && { 'word/between.xml': '<a/>', 'word/_rels/between.xml.rels': link(kind, 'lost.xml') }),
    })
    // The callback succeeds with whatever it gets, so the loss is told by the check before it. The
    // name is the target as the relationship has it, without the folder `word/`.
    expect(await openWithMending(bytes, () => 'opened')).toEqual({ opened: 'opened', mendedParts: ['lost.xml'] })
  },
)

test('a sound package has nothing to mend, and parts that can’t be unpacked keep their beginning', () => {
  const sound = packed()
  expect(mendPackage(sound)).toBeUndefined()
  // The letters of the picture stand in the archive as they are, before its list of entries.
  const at = new TextDecoder('latin1').decode(sound).indexOf('picture')
  // Offset 6 is the `e` of `picture`, which becomes an `x`. The checksum no longer fits, but the
  // bytes that can be read are kept.
  const { parts, bytes } = mendPackage(sound.with(at + 6, 0x78))!
  expect(parts).toEqual(['word/media/a.png'])
  expect(new TextDecoder().decode(new OpenXmlPackage(bytes).get('word/media/a.png')!.bytes())).toBe('picturx')
})

test('a damaged picture is told and mended, though the document opens without it', async () => {
  // The comment marks the original list of relationships: it is only found again if that part was
  // taken over and not written anew.
  const sound = packed({ '_rels/.rels': PARTS['_rels/.rels']!.replace('</', '<!--own--></') })
  const damaged = sound.with(new TextDecoder('latin1').decode(sound).indexOf('picture') + 6, 0x78)
  const { opened, mendedParts } = await openWithMending(damaged, (bytes) => new OpenXmlPackage(bytes))
  expect(mendedParts).toEqual(['word/media/a.png'])
  const texts = [...opened.entries.values()].map((entry) => new TextDecoder().decode(entry.bytes()))
  expect(texts).toContain('picturx')
  // Second place, as in `PARTS`: mending one picture must neither reorder the archive nor touch
  // sound parts.
  expect(texts[1]).toContain('<!--own-->')
})

test('of a packed part with a wrong bit stays what comes before it, in its place', () => {
  const name = 'xl/worksheets/sheet1.xml'
  // 7919 and 10007 have no common divisor, so the 5000 values all differ, such as 0, 7919 and 5831
  // for the first three rows. That keeps the rows from packing down to next to nothing.
  const rows = Array.from(
    { length: 5000 },
    (_, i) => `<row r="${i + 1}"><c r="A${i + 1}"><v>${(i * 7919) % 10007}</v></c></row>`,
  )
  const file = writeZip([createZipEntry(name, new TextEncoder().encode(`<worksheet>${rows.join('')}</worksheet>`))])
  const [packed] = new OpenXmlPackage(file).get(name)!.pack().chunks
  // The packed chunk is a view into the file's own buffer, so the difference of the offsets is its
  // position in the file. The damage begins after nine tenths of it; asking for 4400 of 5000 rows,
  // 88 percent, leaves a small margin.
  const at = packed!.byteOffset - file.byteOffset + Math.floor(packed!.length * 0.9)
  // A run of ones is no valid code for long.
  const mended = mendPackage(new Uint8Array(file).fill(0xff, at, at + 12))!
  const text = new OpenXmlPackage(mended.bytes).load(name)!
  expect(text).toContain(rows.slice(0, 4400).join(''))
  // Bits behind the damage may unpack to nonsense. Cells whose place isn't a column and a row,
  // such as `A17`, must not get through.
  for (const [, place] of text.matchAll(/<c r="([^"]*)"/g)) expect(place).toMatch(/^[A-Z]{1,3}\d{1,7}$/)

  // Cutting at the same byte also takes away the archive's list at its end. That is reported as
  // `/`, in addition to the part and the list of types that was never there.
  const cut = mendPackage(file.slice(0, at))!
  expect(cut.parts).toEqual(expect.arrayContaining([name, '[Content_Types].xml', '/']))
  expect(new OpenXmlPackage(cut.bytes).load(name)).toContain(rows.slice(0, 4400).join(''))
})

test('a reader that leaves out damaged parts gets what can be read of them', async () => {
  const whole = PARTS['word/document.xml']!
  const read = (bytes: Uint8Array) => new OpenXmlPackage(bytes).load('word/sheet1.xml')!
  const closed: string[] = []
  const options = {
    lacksContent: (text: string) => !text.endsWith('</w:document>'),
    close: (text: string) => closed.push(text),
  }
  const cutOff = whole.slice(0, -4)
  // The name matters: of a part called `sheet1.xml` only the declaration is checked beforehand.
  // The cut off text thus reaches the callback, `lacksContent` finds it wanting, and only then is
  // the package mended and opened again.
  const opening = openWithMending(packed({ 'word/sheet1.xml': cutOff }), read, options)
  expect(await opening).toEqual({ opened: whole, mendedParts: ['word/sheet1.xml'] })
  // What was opened first is handed to `close` exactly once, after the second opening has
  // succeeded.
  expect(closed).toEqual([cutOff])
})
