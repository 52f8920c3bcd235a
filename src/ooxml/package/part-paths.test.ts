import { expect, test } from 'vitest'
import {
  contentTypeOverridePartName,
  isOpcPartName,
  normalizePackagePartPath,
  opcPartKey,
  opcPartKeyLenient,
  partNameExtension,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveCanonicalRelationshipTarget,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
  sourcePartPathForRelationshipPartIgnoringCase,
} from './part-paths'

const DOCUMENT = 'word/document.xml'

/** The value that a call gives, or the message with which it fails. */
function outcome(call: () => unknown): unknown {
  try {
    return call()
  } catch (error) {
    return (error as Error).message
  }
}

test.each<[unknown, string]>([
  ['/word/document.xml', DOCUMENT],
  ['///Word/a%20b.xml', 'Word/a%20b.xml'],
  ...['', '/', 'word//a.xml', 'word/./a.xml', '/word/../a.xml', 'word/', 'word\\a.xml', 'a\0'].map(
    (path): [string, string] => [path, `Invalid OOXML package part path: ${path}`],
  ),
  [null, 'OOXML package part path must be a string'],
])('normalizes %j', (path, expected) => {
  expect(outcome(() => normalizePackagePartPath(path))).toBe(expected)
})

test.each([
  [null, '_rels/.rels'],
  [DOCUMENT, 'word/_rels/document.xml.rels'],
  ['document.xml', '_rels/document.xml.rels'],
  ['a/_rels/b/c', 'a/_rels/b/_rels/c.rels'],
])('the relationships of %j are in %s', (source, relationships) => {
  expect(relationshipPartPathForSourcePart(source)).toBe(relationships)
  expect(sourcePartPathForRelationshipPart(`/${relationships}`)).toBe(source)
})

test.each([
  ['Word/_RELS/Doc.xml.RELS', undefined, 'Word/Doc.xml'],
  ['_Rels/.rels', undefined, null],
  ['word/_rels/.rels', undefined, undefined],
  [DOCUMENT, undefined, undefined],
])('%s holds relationships only whatever its case', (path, exact, ignoringCase) => {
  expect(sourcePartPathForRelationshipPart(path)).toBe(exact)
  expect(sourcePartPathForRelationshipPartIgnoringCase(path)).toBe(ignoringCase)
})

test.each([
  ['media/image1.png#x?y', 'word/media/image1.png'],
  ['.//media/a%20b.png', 'word/media/a%20b.png'],
  ['/customXml/item1.xml', 'customXml/item1.xml'],
  ['../a.xml', 'a.xml'],
  ['../../a.xml', 'OOXML relationship target escapes the package root: ../../a.xml'],
  ['#x', 'Internal OOXML relationship target must name a part'],
  ['..', 'Invalid OOXML package part path: '],
])('resolves the target %s leniently', (target, expected) => {
  expect(outcome(() => resolveInternalRelationshipTarget(DOCUMENT, target))).toBe(expected)
})

test.each([
  ['media/image%201.png', 'word/media/image 1.png'],
  ['/Media/./a.png', 'Media/a.png'],
  ['media/image 1.png', 'Internal OOXML relationship target contains unsafe characters: media/image 1.png'],
  ['a.png?x', 'Internal OOXML relationship target must not contain query or fragment: a.png?x'],
  ['x:a.png', 'Internal OOXML relationship target must be a package-relative URI: x:a.png'],
  ['//host/a.png', 'Internal OOXML relationship target must be a package-relative URI: //host/a.png'],
  ['media//a.png', 'Internal OOXML relationship target is not canonical: media//a.png'],
  ['media/', 'Internal OOXML relationship target is not canonical: media/'],
  ['..', 'Internal OOXML relationship target must name a part: ..'],
  ['../../a', 'OOXML relationship target escapes the package root: ../../a'],
  ['media/%2e.png', 'Non-canonical percent escape in OPC URI segment: %2e.png'],
  ['media/%2E.png', 'Percent-encoded unreserved character in OPC URI segment: %2E.png'],
  ['a%2Fb.png', 'Encoded path separator or NUL in OPC URI segment: a%2Fb.png'],
  ['a%C3.png', 'Malformed UTF-8 percent encoding in OPC URI segment: a%C3.png'],
  ['a%4.png', 'Malformed percent escape in OPC URI segment: a%4.png'],
])('resolves the target %s strictly', (target, expected) => {
  expect(outcome(() => resolveCanonicalRelationshipTarget(DOCUMENT, target).canonicalPartPath)).toBe(expected)
})

test.each([
  [null, '/word/document.xml', DOCUMENT],
  ['ppt/slides/slide1.xml', 'ppt/media/image1.png', '../media/image1.png'],
  [DOCUMENT, 'word/media/image1.png', 'media/image1.png'],
  ['a/b.xml', 'a', '../a'],
  ['a/b/c.xml', 'a/b', '../b'],
])('from %s the part %s is written %s', (source, part, target) => {
  expect(relationshipTargetForPart(source, part)).toBe(target)
  expect(resolveInternalRelationshipTarget(source, target)).toBe(normalizePackagePartPath(part))
})

test.each([DOCUMENT, 'word/caf%C3%A9.xml', 'word/café😀.xml'])('%s is a part name', (name) => {
  expect(isOpcPartName(name)).toBe(true)
})

test.each(['', '/a', 'a/', 'a//b', 'a.', '..', 'a b', 'a ', '[Content_Types].xml', 'a%41', 'a%e9'])(
  '%j is no part name',
  (name) => {
    expect(isOpcPartName(name)).toBe(false)
  },
)

test('compares parts by key', () => {
  expect(opcPartKey('/Word/Media/Image%201.PNG')).toBe('word/media/image 1.png')
  expect(outcome(() => opcPartKey('A//B'))).toBe('Invalid OOXML package part path: A//B')
  expect(opcPartKeyLenient('A//B')).toBe('a//b')
})

test.each([
  ['/Word/a%20b.xml', 'Word/a b.xml'],
  ['word/a.xml', 'OOXML content-type Override PartName must be absolute: word/a.xml'],
  ['//word/a.xml', 'OOXML content-type Override PartName must be absolute: //word/a.xml'],
  ['/word/a b.xml', 'Invalid OOXML content-type Override PartName: /word/a b.xml'],
  ['/word/a.xml#b', 'Invalid OOXML content-type Override PartName: /word/a.xml#b'],
])('reads the override %s', (name, expected) => {
  expect(outcome(() => contentTypeOverridePartName(name))).toBe(expected)
})

test.each([
  ['a/B.XML', 'XML'],
  ['a/b.tar.gz', 'gz'],
  ['a.x/b', null],
  ['a/b.', null],
  ['_rels/.rels', null],
])('%s has the extension %s', (path, extension) => {
  expect(partNameExtension(path)).toBe(extension)
})
