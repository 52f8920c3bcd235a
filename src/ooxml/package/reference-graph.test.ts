/*
 * Runs buildOpcReferenceGraph on small packages held in memory and checks both the links it finds
 * and the issues it lists. The string helpers write the relationships and content-types XML, and
 * graphOf turns a record of path and text into the reader that the builder expects. One case
 * follows a sound package from relationships to attributes, one checks content types, a table
 * pairs each kind of damage with its message, and the last cases take a part that isn't there and
 * the decoding of attribute values.
 */
import { expect, it, test } from 'vitest'
import { buildOpcReferenceGraph, decodeAttributeStrictly } from './reference-graph'

const W = 'urn:w'
const DOCUMENT = 'word/document.xml'
const RELATIONSHIPS = 'word/_rels/document.xml.rels'
const CONTENT_TYPES = '[Content_Types].xml'

const relationships = (...list: readonly string[]) =>
  `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${list.join('')}</Relationships>`
/**
 * With the default empty mode the TargetMode attribute is left out altogether, which the builder
 * takes as internal.
 */
const relationship = (id: string, target: string, mode = '') =>
  `<Relationship Id="${id}" Type="urn:t" Target="${target}"${mode && ` TargetMode="${mode}"`}/>`
const types = (...list: readonly string[]) =>
  `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${list.join('')}</Types>`

/** A package with a document, its relationships, and further parts. */
function graphOf(parts: Readonly<Record<string, string>>) {
  // The given parts are spread last, so a case can replace the default document, which by itself
  // names no relationship.
  const all: Record<string, string> = { [DOCUMENT]: `<w:d xmlns:w="${W}"/>`, ...parts }
  return buildOpcReferenceGraph({
    listParts: () => Object.keys(all),
    readText: (path) => all[path]!,
    readBytes: (path) => new TextEncoder().encode(all[path]),
  })
}

it('connects parts, relationships and the attributes that name them', () => {
  const graph = graphOf({
    '_rels/.rels': relationships(relationship('rId1', '/word/document.xml')),
    [RELATIONSHIPS]: relationships(
      relationship('rId1', 'Media/image%201.png'),
      relationship('rId2', 'missing.xml'),
      relationship('rId3', 'https://example.org/', 'External'),
    ),
    [DOCUMENT]: `<w:d xmlns:w="${W}" xmlns:r="rId1"><w:p a="rId1x"/><w:p><w:i w:b="rId&#50;  rId1" c="rId3"/></w:p></w:d>`,
    'word/media/image%201.png': '',
  })
  expect(graph.issues).toEqual([])
  // The package's own relationships come first because "_rels/.rels" sorts before "word/_rels/…".
  // Target "Media/image%201.png" takes the spelling of the listed part, while "missing.xml" keeps
  // its computed path and is still internal.
  expect(
    graph.relationships.map((r) => [r.sourcePartPath, r.relationship.id, r.targetKind, r.resolvedTargetPartPath]),
  ).toEqual([
    [null, 'rId1', 'internal', DOCUMENT],
    [DOCUMENT, 'rId1', 'internal', 'word/media/image%201.png'],
    [DOCUMENT, 'rId2', 'internal', 'word/missing.xml'],
    [DOCUMENT, 'rId3', 'external', null],
  ])
  const name = (namespaceUri: string | null, localName: string) => ({ namespaceUri, localName })
  // The raw value "rId&#50;  rId1" must be decoded before it is split, or rId2 wouldn't be found.
  // The path [1, 0] means the second child of the document element, then the first child of that;
  // the document element isn't counted.
  expect(graph.referencesToRelationship(DOCUMENT, 'rId2')).toEqual([
    {
      sourcePartPath: DOCUMENT,
      relationshipPartPath: RELATIONSHIPS,
      relationshipId: 'rId2',
      elementPath: [1, 0],
      elementName: name(W, 'i'),
      attributeName: name(W, 'b'),
      attributeQName: 'w:b',
    },
  ])
  // Only the list in w:b counts: xmlns:r="rId1" is a namespace declaration, and "rId1x" merely
  // starts with the id.
  expect(graph.referencesToRelationship(DOCUMENT, 'rId1')).toHaveLength(1)
  // A leading slash and other casing still lead to the same part.
  expect(graph.incomingRelationships('/Word/Media/image%201.PNG').map((r) => r.relationship.id)).toEqual(['rId1'])
  expect(graph.relationship(null, 'rId1')?.resolvedTargetPartPath).toBe(DOCUMENT)
  // Ids belong to their source: rId2 exists for the document but not for the package.
  expect(graph.relationship(null, 'rId2')).toBeNull()
})

it('tells which entry types a part', () => {
  const graph = graphOf({
    [CONTENT_TYPES]: types(
      '<Default Extension="XML" ContentType="application/xml"/>',
      '<Override PartName="/Word/document.xml" ContentType="urn:document"/>',
      '<Override PartName="/a.xml" ContentType="urn:a"/>',
      '<Override PartName="/A.xml" ContentType="urn:b"/>',
    ),
    'a.xml': '<a/>',
    'b.XML': '<b/>',
    'c.png': '',
  })
  // "/a.xml" and "/A.xml" fold to one key, so the pair gives a single issue.
  expect(graph.issues.map(({ code, key }) => [code, key])).toEqual([['duplicate-content-type-entry', 'override:a.xml']])
  // With both of its Overrides out of play, a.xml falls back to the Default. The document isn't
  // listed here because its own Override wins.
  expect(graph.contentTypeConsumers('Default', 'xml')).toEqual(['a.xml', 'b.XML'])
  expect(graph.contentTypeConsumers('Override', `/${DOCUMENT}`)).toEqual([DOCUMENT])
  expect([DOCUMENT, 'a.xml', 'c.png'].map((part) => graph.effectiveContentType(part)?.contentType)).toEqual([
    'urn:document',
    'application/xml',
    undefined,
  ])
})

test.each<[string, Readonly<Record<string, string>>]>([
  ['invalid-part-name: Invalid OOXML package part path: a\\b', { 'a\\b': '' }],
  [
    'ambiguous-part-name: OPC part name is ambiguous with: word/Document.xml, word/document.xml',
    { 'word/Document.xml': '<a/>' },
  ],
  [
    'missing-relationship-source: OPC relationships source part does not exist: word/a.xml',
    { 'word/_rels/a.xml.rels': relationships() },
  ],
  [
    'invalid-relationships-part-name: Part is not a conventional OPC relationships part: word/_rels/.rels',
    { 'word/_rels/.rels': relationships() },
  ],
  [
    'invalid-relationships-part-name: Relationships part uses non-canonical casing: word/_Rels/document.xml.rels',
    { 'word/_Rels/document.xml.rels': relationships() },
  ],
  [
    'invalid-relationship-id: Invalid OOXML relationship ID: 1',
    { [RELATIONSHIPS]: relationships(relationship('1', 'a')) },
  ],
  [
    'duplicate-relationship-id: Duplicate OOXML relationship ID: a',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a'), relationship('a', 'b')) },
  ],
  [
    'invalid-relationship-target-mode: Invalid OOXML relationship TargetMode: internal',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a', 'internal')) },
  ],
  [
    'invalid-internal-target: Internal OOXML relationship target is not canonical: a//b',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a//b')) },
  ],
  [
    'ambiguous-internal-target: Internal relationship target resolves ambiguously: a.png',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a.png')), 'word/a.png': '', 'word/A.png': '' },
  ],
  [
    'source-xml-unreadable: XML source must contain exactly one document element, found 0',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a')), [DOCUMENT]: '<!-- -->' },
  ],
  [
    'source-xml-unresolved-entity: XML source contains a DOCTYPE and cannot be proven entity-free',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a')), [DOCUMENT]: '<!doctype d><d/>' },
  ],
  [
    'source-xml-unresolved-entity: XML source contains an unresolved attribute entity',
    { [RELATIONSHIPS]: relationships(relationship('a', 'a')), [DOCUMENT]: '<d a="&custom;"/>' },
  ],
  [
    'content-types-parse-error: Content types part uses non-canonical casing: [content_types].xml',
    { '[content_types].xml': types() },
  ],
  [
    'invalid-content-type-part-name: OOXML content-type Override PartName must be absolute: a.xml',
    { [CONTENT_TYPES]: types('<Override PartName="a.xml" ContentType="a"/>') },
  ],
])('%s', (expected, parts) => {
  // The title is the expected text itself. It need only be among the issues, since one fault can
  // raise several: a.png beside A.png is reported for both names as well as for the target.
  expect(graphOf(parts).issues.map(({ code, message }) => `${code}: ${message}`)).toContain(expected)
})

it('keeps the relationships of a part that is missing', () => {
  // The source path is worked out from the name of the relationships part, so it is known although
  // no such part is listed.
  const graph = graphOf({ 'word/_rels/a.xml.rels': relationships(relationship('a', DOCUMENT)) })
  expect(graph.relationships.map((r) => r.sourcePartPath)).toEqual(['word/a.xml'])
  // A relationships part with the wrong root gives one issue and no relationships, so the document
  // isn't scanned either.
  expect(graphOf({ [RELATIONSHIPS]: '<a/>' }).issues.map(({ code }) => code)).toEqual([
    'relationships-part-parse-error',
  ])
})

test.each([
  ['a &amp;&lt;&#65;&#x42;', 'a &<AB', false],
  ['&b;&amp;', '&b;&', true],
  ['&#0;&#xD800;&#X41;', '&#0;&#xD800;&#X41;', true],
  ['a & b', 'a & b', true],
])('decodes %s', (raw, value, unresolvedEntity) => {
  // References that can't be resolved stay as written while their neighbours are decoded. Zero,
  // the surrogate D800 and a capital X are refused, and a bare ampersand counts as unresolved.
  expect(decodeAttributeStrictly(raw)).toEqual({ value, unresolvedEntity })
})
