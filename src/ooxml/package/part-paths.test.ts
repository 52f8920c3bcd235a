/*
 * Checks, as tables of input and expected result, how part paths, relationships parts and
 * relationship targets map to one another. Inputs that must fail share a table with good ones,
 * because a thrown error is turned into its message before comparing. Two mappings are also run
 * backwards, so a change to one direction alone shows up.
 */
import { expect, test } from 'vitest'
import {
  isOpcPartName,
  normalizePackagePartPath,
  opcPartKeyLenient,
  relationshipPartPathForSourcePart,
  relationshipTargetForPart,
  resolveInternalRelationshipTarget,
  sourcePartPathForRelationshipPart,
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

// The message quotes the path as given, before its leading slashes are dropped.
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

// In the last row a folder is itself called "_rels": the name after it may hold no slash, so only
// the last "_rels" counts on the way back.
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
  ['Word/_RELS/Doc.xml.RELS', 'Word/Doc.xml'],
  ['_Rels/.rels', null],
  ['word/_rels/.rels', undefined],
  [DOCUMENT, undefined],
])('%s holds the relationships of %s, whatever its case', (path, source) => {
  expect(sourcePartPathForRelationshipPart(path)).toBe(source)
})

// From "word", one ".." leaves no segment, which the closing normalization refuses; a second finds
// nothing to pop and escapes the root.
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

// The part's last segment never counts as shared, so "a" seen from folder "a" becomes "../a", not
// an empty target.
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

// "%41" is an escaped "A", which needs no escape; "%e9" fails already for its lower-case hex
// digits.
test.each(['', '/a', 'a/', 'a//b', 'a.', '..', 'a b', 'a ', '[Content_Types].xml', 'a%41', 'a%e9'])(
  '%j is no part name',
  (name) => {
    expect(isOpcPartName(name)).toBe(false)
  },
)

test('compares parts by key', () => {
  expect(opcPartKeyLenient('/Word/Media/Image%201.PNG')).toBe('word/media/image 1.png')
  // The empty segment makes normalization throw, so the key is just the lower-case input.
  expect(opcPartKeyLenient('A//B')).toBe('a//b')
})
