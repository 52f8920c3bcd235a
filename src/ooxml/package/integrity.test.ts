/*
 * Tests the integrity check by breaking one sound package in many ways. `sound` maps part names to
 * texts, `packageWith` lays changes over it and zips the result, and `check` turns the outcome
 * into a string that a test can compare. The part inspection and the resolving of targets are also
 * called directly. The last test passes an opened package as well, to show which faults are
 * forgiven and which are new.
 */
import { describe, expect, it, test } from 'vitest'
import { createZipEntry } from '../zip/entry'
import { writeZip } from '../zip/writer'
import { assertOfficePackageIntegrity, resolveRelationshipTargetForCheck } from './integrity'
import { inspectOfficePartXml } from './part-inspection'
import { OFFICE_DOCUMENT_RELATIONSHIPS_NS as R, RelationshipTypes } from './relationship-types'

const W = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const M = 'http://schemas.openxmlformats.org/officeDocument/2006/math'
const A = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml'

const relationship = (id: string, type: string, target: string, more = '') =>
  `<Relationship Id="${id}" Type="${type}" Target="${target}"${more}/>`
const relationships = (...list: readonly string[]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list.join('')}</Relationships>`
const types = (...list: readonly string[]) =>
  `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${list.join('')}</Types>`

/**
 * There is no default for `png`, so adding `word/a.png` is enough to get a part without a content
 * type.
 */
const defaults = [
  '<Default Extension="xml" ContentType="application/xml"/>',
  '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
  '<Default Extension="vml" ContentType="urn:vml"/>',
]
/**
 * Part names start with a slash in the content types but not in the zip, so the slash is added
 * here.
 */
const main = (part: string, contentType = DOCX) => `<Override PartName="/${part}" ContentType="${contentType}"/>`
const toMain = relationship('r1', RelationshipTypes.OfficeDocument, 'word/document.xml')

const CONTENT_TYPES = '[Content_Types].xml'
const RELATIONSHIPS = 'word/_rels/document.xml.rels'
/**
 * Several entries sit at the edge of a rule. The target `a%20b.xml#x` must lose its fragment and
 * its escape to meet `word/a b.xml`, the empty `r:link` must not count as an unresolved reference,
 * and the unclosed `br` in the VML must be let through.
 */
const sound: Readonly<Record<string, string>> = {
  [CONTENT_TYPES]: types(...defaults, main('word/document.xml')),
  '_rels/.rels': relationships(toMain),
  'word/document.xml': `<d xmlns:r="${R}" r:id="r1" r:link=""/>`,
  [RELATIONSHIPS]: relationships(relationship('r1', 'urn:t', 'a%20b.xml#x')),
  'word/a b.xml': '<a/>',
  'word/drawing.vml': '<xml><br></xml>',
  'word/font.vml': '<xml/>',
}

type Changes = Readonly<Record<string, string | null>>

/** The sound package with some parts changed, or left out where there is null. */
function packageWith(changes: Changes): Uint8Array {
  const parts = Object.entries({ ...sound, ...changes })
  const entries = parts.flatMap(([name, text]) =>
    text === null ? [] : [createZipEntry(name, new TextEncoder().encode(text))],
  )
  return writeZip(entries)
}

/** What the check says of such a package. */
function check(changes: Changes, fileName = 'a.docx', opened?: Changes): string {
  // Only the DOCX prefix is cut off, so expectations for other extensions have to spell out their
  // whole message.
  try {
    assertOfficePackageIntegrity(packageWith(changes), fileName, opened && packageWith(opened))
    return 'sound'
  } catch (error) {
    return (error as Error).message.replace('Cannot save DOCX: ', '')
  }
}

it('accepts a sound package, and files of other kinds', () => {
  expect(check({})).toBe('sound')
  expect(check({}, 'docx')).toBe('sound')
  // Names with the escapes that addresses have.
  expect(check({ 'word/a b.xml': null, 'word/a%20b.xml': '<a/>' })).toBe('sound')
  // The extension `txt` isn't checked, so even a package without its root relationships passes.
  expect(check({ '_rels/.rels': null }, 'report.txt')).toBe('sound')
  // The main part still has the content type of a `docx`, which a `docm` may not have.
  expect(check({}, 'a.docm')).toMatch(/^Cannot save DOCM: main document relationship or content type/)
})

// The check throws just its first fault, so a row also pins the order of the checks. Types that
// list only `word/Document.xml` leave other parts without a type too, but the missing part is
// found first. That row also shows that part names are matched by case, while the extensions `xml`
// and `XML` count as duplicates.
test.each<[string, Readonly<Record<string, string | null>>]>([
  ['missing or invalid content types', { [CONTENT_TYPES]: null }],
  ['invalid content type entry', { [CONTENT_TYPES]: types('<Other/>') }],
  [
    'missing or duplicate content type entry',
    { [CONTENT_TYPES]: types(...defaults, defaults[0]!.replace('xml', 'XML')) },
  ],
  ['content type points to missing part word/Document.xml', { [CONTENT_TYPES]: types(main('word/Document.xml')) }],
  ['missing content type for word/a.png', { 'word/a.png': '' }],
  ['invalid relationships part _rels/.rels', { '_rels/.rels': '<a/>' }],
  ['relationships have no source part: word/_rels/b.xml.rels', { 'word/_rels/b.xml.rels': relationships() }],
  [`invalid or duplicate relationship in _rels/.rels`, { '_rels/.rels': relationships(toMain, toMain) }],
  [
    `${RELATIONSHIPS} points to missing part word/b.xml`,
    { [RELATIONSHIPS]: relationships(relationship('r1', 't', 'b.xml')) },
  ],
  [
    'Relationship escapes package: ../../b.xml',
    { [RELATIONSHIPS]: relationships(relationship('r1', 't', '../../b.xml')) },
  ],
  ['multiple main document relationships', { '_rels/.rels': relationships(toMain, toMain.replace('r1', 'r2')) }],
  [
    'main document relationship or content type does not match the file extension',
    { [CONTENT_TYPES]: types(...defaults, main('word/document.xml', 'application/xml')) },
  ],
  ['word/document.xml: unresolved r:id=r1', { [RELATIONSHIPS]: null }],
  ['word/a b.xml: document types are not supported in Office parts', { 'word/a b.xml': '<!DOCTYPE a><a/>' }],
  ['word/a b.xml contains a character forbidden by XML 1.0', { 'word/a b.xml': '<a>&#1;</a>' }],
])('%s', (expected, changes) => {
  expect(check(changes)).toBe(expected)
})

test('a diagram needs its windows part', () => {
  const visio = 'http://schemas.microsoft.com/visio/2010/relationships'
  const diagram = {
    [CONTENT_TYPES]: types(
      ...defaults,
      main('word/document.xml', 'application/vnd.ms-visio.drawing.main+xml'),
      main('word/a b.xml', 'application/vnd.ms-visio.windows+xml'),
    ),
    '_rels/.rels': relationships(relationship('r1', `${visio}/document`, '/word/document.xml')),
    [RELATIONSHIPS]: relationships(relationship('r1', `${visio}/windows`, 'a b.xml')),
  }
  // The content type and the relationship are right here, but the root of the part is still `a`
  // and not `Windows`.
  expect(check(diagram, 'a.vsdx')).toBe('Cannot save VSDX: Visio needs a related Windows part with its content type')
  const windows = '<Windows xmlns="http://schemas.microsoft.com/office/visio/2012/main"/>'
  expect(check({ ...diagram, 'word/a b.xml': windows }, 'a.vsdx')).toBe('sound')
  // The opened file had it, under whatever name.
  const shown = { ...diagram, 'word/a b.xml': windows, 'word/font.vml': '<xml>new</xml>' }
  // Just the VML differs between the two packages, so the windows part isn't inspected along with
  // the changed parts and must be read when its root is needed.
  expect(check(shown, 'a.vsdx', { ...shown, 'word/font.vml': '<xml/>' })).toBe('sound')
})

describe('parts', () => {
  test.each([
    ['<a/>', []],
    ['', ['p: missing root element']],
    ['<a/><b/>', ['p: multiple document elements']],
    ['<a b:c=""/>', ['p: invalid namespace for b:c']],
    ['<b:a/>', ['p: invalid namespace for b:a']],
    ['<a b="1" b="2"/>', ['p: duplicate attribute: b.']],
    [
      `<w:body xmlns:w="${W}"><m:oMathPara xmlns:m="${M}"/></w:body>`,
      ['p: display math needs a Word paragraph container'],
    ],
    [`<a:srgbClr xmlns:a="${A}" val="FF00"/>`, ['p: a:srgbClr/@val must be a six-digit RGB hex color']],
    [`<a:srgbClr xmlns:a="${A}" val="fF0012"/>`, []],
  ])('%s', (text, expected) => {
    // Faults come through the callback and are compared as a whole list, so an extra fault fails a
    // row just as a missing one does.
    const faults: string[] = []
    inspectOfficePartXml(text, 'p', (message) => faults.push(message))
    expect(faults).toEqual(expected)
  })

  it('gathers the attributes that name relationships, each once', () => {
    // `r:id="1"` stands on both elements but is listed once. The plain `id` has no namespace and
    // `r:other` isn't one of the names that refer to relationships, so both are left out.
    const text = `<a xmlns:r="${R}" r:id="1" id="2"><b r:id="1" r:embed="3" r:other="4"/></a>`
    expect(inspectOfficePartXml(text, 'p', () => {}).references).toEqual([
      { name: 'r:id', value: '1' },
      { name: 'r:embed', value: '3' },
    ])
  })
})

// The second target starts at the package because of its leading slash. Its empty and `.` segments
// vanish, `%20` becomes a space and `#c` is cut off.
test.each([
  ['word/document.xml', '../media/a.png', 'media/a.png'],
  ['word/document.xml', '/media//./a%20b.png#c', 'media/a b.png'],
  ['', 'word/document.xml', 'word/document.xml'],
])('from %j the target %s is %s', (source, target, part) => {
  expect(resolveRelationshipTargetForCheck(source, target)).toBe(part)
})

it('only minds what the opened file had not already', () => {
  // One part isn't well-formed, and the other names a relationship `r9` that doesn't exist.
  const broken = { 'word/a b.xml': '<a><b></a>', 'word/document.xml': `<d xmlns:r="${R}" r:id="r9"/>` }
  const edited = broken['word/document.xml'].replace('/>', '>more</d>')
  expect(check(broken, 'a.docx', broken)).toBe('sound')
  // The main part has new text and is inspected again, but its fault is the one that the opened
  // file had.
  expect(check({ ...broken, 'word/document.xml': edited }, 'a.docx', broken)).toBe('sound')
  // What is lost is lost for copies, too.
  expect(check({ ...broken, 'word/copy.xml': broken['word/document.xml'] }, 'a.docx', broken)).toBe('sound')
  // `r8` is a different loss than `r9`, so the known fault doesn't cover it.
  expect(check({ ...broken, 'word/document.xml': edited.replace('r9', 'r8') }, 'a.docx', broken)).toBe(
    'word/document.xml: unresolved r:id=r8',
  )
  // The main part is the same in both packages. It must be inspected all the same, because the
  // relationships that it relies on are gone.
  expect(check({ [RELATIONSHIPS]: relationships() }, 'a.docx', {})).toBe('word/document.xml: unresolved r:id=r1')
})
