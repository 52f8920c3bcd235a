/*
 * Runs transactions against a tiny package, built in memory as a real ZIP, and checks part texts,
 * footprints and error messages. Each case opens its own package, so none depends on another. Most
 * cases go through one helper that prepares and commits a list of mutations and gives back either
 * the changed package or the message of the failure, which tables then compare. Cases that look at
 * the state between preparing and committing call the transaction directly, and the last one goes
 * through the journal.
 */
import { describe, expect, it, test } from 'vitest'
import { SourcePreservingPackage } from '../package/source-package'
import { createSourcePartRef, createXmlElementSourceRef } from '../source/reference'
import { createZipEntry } from '../zip/entry'
import { writeZip } from '../zip/writer'
import { partNameAllocation, relationshipIdAllocation } from './allocation'
import { SourceMutationJournal } from './journal'
import type { SourceMutation, SourcePrecondition } from './mutation'
import type { SourceMutationOptions } from './removal-hook'
import { prepareSourceMutationTransaction } from './transaction'

const DOCUMENT = 'word/document.xml'
const RELATIONSHIPS = 'word/_rels/document.xml.rels'
const TYPES = '[Content_Types].xml'
const image = 'urn:image'
const encode = (text: string) => new TextEncoder().encode(text)

/**
 * The cases rely on details of these texts: rId1 leads to the picture but is not used in the
 * document's XML, rId9 stands there as a plain attribute value without being a relationship, the
 * prefix p: shows whether added elements follow the one in use, and png has no content type yet.
 */
const parts = {
  [TYPES]:
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Default Extension="rels" ContentType="r"/><Override PartName="/word/document.xml" ContentType="d"/></Types>',
  [DOCUMENT]: '<doc><p>one</p><p id="rId9">two</p></doc>',
  [RELATIONSHIPS]: `<p:Relationships xmlns:p="http://schemas.openxmlformats.org/package/2006/relationships"><p:Relationship Id="rId1" Type="${image}" Target="media/a.png"/></p:Relationships>`,
  'word/media/a.png': 'picture',
}

function open(): SourcePreservingPackage {
  return new SourcePreservingPackage(
    writeZip(Object.entries(parts).map(([name, text]) => createZipEntry(name, encode(text)))),
  )
}

/** Commits the mutations to a fresh package, or gives the failure. */
function run(
  mutations: SourceMutation[],
  preconditions: SourcePrecondition[] = [],
  options: SourceMutationOptions = {},
): SourcePreservingPackage | string {
  const workspace = open()
  try {
    prepareSourceMutationTransaction(workspace, mutations, preconditions, options).commit()
    return workspace
  } catch (error) {
    // Whether preparing or committing failed, the package has to be untouched. Sitting in the
    // helper, this is checked for each failing case that uses it.
    expect(workspace.hasChanges()).toBe(false)
    return (error as Error).message
  }
}

/**
 * A failure message is passed through, so one table can expect either the text of a part or an
 * error.
 */
const readPart = (result: SourcePreservingPackage | string, path: string) =>
  typeof result === 'string' ? result : result.readText(path)

/**
 * Without changes this asks for exactly what rId1 already offers, so a case alters only the field
 * it is about. The loose type of the argument lets cases pass invalid values too.
 */
const ensure = (more: object = {}): SourceMutation => ({
  type: 'package.relationship.ensure',
  sourcePartPath: DOCUMENT,
  relationshipType: image,
  target: 'media/a.png',
  ...more,
})

it('adds a picture: its name, bytes, type, relationship and use, all at once', () => {
  const workspace = open()
  // The order counts: a key has to be allocated before a later mutation refers to it, so the name
  // comes before the bytes and the link before the attribute that holds its id.
  const prepared = prepareSourceMutationTransaction(workspace, [
    { type: 'package.part-name.allocate', requestedPartPath: 'word/media/A.png', resultKey: 'picture' },
    { type: 'part.write.bytes', partPath: partNameAllocation('picture'), content: encode('new') },
    { type: 'package.content-type.default.ensure', extension: 'PNG', contentType: 'image/png' },
    ensure({ target: partNameAllocation('picture'), resultKey: 'link' }),
    {
      type: 'xml.attribute.set',
      partPath: DOCUMENT,
      selector: { name: 'p', occurrence: 0 },
      name: 'embed',
      value: relationshipIdAllocation('link'),
    },
  ])
  // Preparing already settles the allocated names but must not touch the package.
  expect(workspace.hasChanges()).toBe(false)
  // The requested A.png collides with the existing a.png, because part names are compared without
  // regard to case, and so becomes A1.png. As rId1 is taken, the link gets rId2.
  expect(prepared.allocations).toEqual({ picture: 'word/media/A1.png', link: 'rId2' })
  const footprint = prepared.commit()
  // Fields left out here are not compared, but arrays have to agree in length and order. The
  // allocated name word/media/A1.png turns into a target relative to the folder of the document,
  // media/A1.png.
  expect(footprint).toMatchObject({
    addedParts: ['word/media/A1.png'],
    modifiedParts: [TYPES, RELATIONSHIPS, DOCUMENT],
    removedParts: [],
    xmlScopes: [{ partPath: DOCUMENT, scope: 'attribute', name: { namespaceUri: null, localName: 'embed' } }],
    relationshipScopes: [{ action: 'add', relationshipId: 'rId2', after: { target: 'media/A1.png' } }],
    contentTypeScopes: [{ action: 'ensure', entryKind: 'Default', key: 'png', beforeContentType: null }],
  })
  expect(workspace.getMutationFootprint()).toEqual(footprint)
  expect(workspace.readText(DOCUMENT)).toBe(parts[DOCUMENT].replace('<p>', '<p embed="rId2">'))
  // The existing relationship closes itself, so the first "</p:" is the end tag of the root. The
  // new element therefore has to come last and carry the same prefix.
  expect(workspace.readText(RELATIONSHIPS)).toBe(
    parts[RELATIONSHIPS].replace('</p:', `<p:Relationship Id="rId2" Type="${image}" Target="media/A1.png"/></p:`),
  )
  expect(workspace.readText(TYPES)).toBe(
    parts[TYPES].replace('<Override', '<Default Extension="png" ContentType="image/png"/><Override'),
  )
  expect(() => prepared.commit()).toThrow('OOXML source mutation transaction was already committed')
})

it('refuses to commit to a package that has changed', () => {
  const workspace = open()
  const prepared = prepareSourceMutationTransaction(workspace, [ensure({ reuse: false })])
  // This part has nothing to do with the prepared mutation: a change anywhere in the package since
  // preparing is enough to stop the commit.
  workspace.writeText('other.xml', '<a/>')
  expect(() => prepared.commit()).toThrow('OOXML source workspace changed after mutation preflight')
  expect(workspace.readText(RELATIONSHIPS)).toBe(parts[RELATIONSHIPS])
})

it('leaves no trace of what it took back', () => {
  const workspace = open()
  // The later steps undo the earlier ones. The new a.xml has no relationships yet, so its first id
  // is rId1 and the removal can name it directly. Neither a.xml nor a relationships part for it
  // may be left in the footprint.
  const footprint = prepareSourceMutationTransaction(workspace, [
    { type: 'part.write.text', partPath: 'a.xml', content: '<a/>' },
    ensure({ sourcePartPath: 'a.xml', target: 'word/media/a.png' }),
    { type: 'package.relationship.remove', sourcePartPath: 'a.xml', relationshipId: 'rId1', referencePolicy: 'none' },
    { type: 'part.remove', partPath: 'a.xml', referencePolicy: 'none' },
  ]).commit()
  expect(footprint).toMatchObject({ addedParts: [], modifiedParts: [], removedParts: [], partScopes: [] })
  expect([workspace.hasChanges(), workspace.getMutationRevision()]).toEqual([false, 0])
})

describe('relationships', () => {
  // The last column is a piece of the document's relationships part or of the error; the whole
  // original text there means that nothing changed. Targets tell case apart, unlike part names, so
  // media/A.png gets a new rId2. The value rId9 is refused although it stands in an ordinary
  // attribute. From word/ the target ../../b climbs one level above the root. A target such as
  // b.png need not exist as a part.
  test.each<[string, SourceMutation, string]>([
    ['are reused', ensure(), parts[RELATIONSHIPS]],
    ['are not reused on demand', ensure({ reuse: false, idPrefix: 'pic' }), 'Id="pic1"'],
    [
      'have targets that tell case apart',
      ensure({ target: 'media/A.png' }),
      'Id="rId2" Type="urn:image" Target="media/A.png"',
    ],
    [
      'take no id that the source uses',
      ensure({ target: 'b', relationshipId: 'rId9' }),
      'OOXML relationship ID is reserved by source XML: rId9',
    ],
    [
      'take no id of another one',
      ensure({ target: 'b', relationshipId: 'rId1' }),
      'OOXML relationship ID collision: rId1',
    ],
    [
      'may lead outside',
      ensure({ target: 'https://a.b/?c&d', targetMode: 'External' }),
      'Target="https://a.b/?c&amp;d" TargetMode="External"/>',
    ],
    [
      'stay in the package',
      ensure({ target: '../../b' }),
      'OOXML relationship target escapes the package root: ../../b',
    ],
    ['need a known mode', ensure({ targetMode: 'external' }), 'Invalid OOXML relationship TargetMode: external'],
    [
      'need a source',
      ensure({ sourcePartPath: 'none.xml' }),
      'OOXML relationship source part does not exist: none.xml',
    ],
    [
      'are retargeted in place',
      { type: 'package.relationship.retarget', sourcePartPath: DOCUMENT, relationshipId: 'rId1', target: 'b.png' },
      parts[RELATIONSHIPS].replace('media/a.png', 'b.png'),
    ],
    [
      'are retargeted only where they are',
      { type: 'package.relationship.retarget', sourcePartPath: DOCUMENT, relationshipId: 'rId7', target: 'b.png' },
      'OOXML relationship does not exist: rId7',
    ],
    [
      'leave their part behind',
      {
        type: 'package.relationship.remove',
        sourcePartPath: DOCUMENT,
        relationshipId: 'rId1',
        referencePolicy: 'none',
      },
      parts[RELATIONSHIPS].replace(/<p:Relationship .*?>/, ''),
    ],
  ])('%s', (_, mutation, expected) => {
    expect(readPart(run([mutation]), RELATIONSHIPS)).toContain(expected)
  })
})

describe('removals', () => {
  const removePicture: SourceMutation = { type: 'part.remove', partPath: 'word/media/a.png', referenceGuard: 'guard' }

  it('keep what is still needed', () => {
    // No policy is given, so the strict one applies, and rId1 of the document still leads to the
    // picture.
    expect(run([removePicture])).toContain('word/media/a.png')
  })

  it('take along what they orphan', () => {
    // The document's XML does not use rId1, so the link may go. No other relationship leads to the
    // picture, which makes it an orphan. It has neither an Override nor a Default of its own, so
    // the part is all that follows.
    const link: SourceMutation = {
      type: 'package.relationship.remove',
      sourcePartPath: DOCUMENT,
      relationshipId: 'rId1',
      referencePolicy: 'orphan-cleanup',
    }
    const result = run([link]) as SourcePreservingPackage
    expect(result.getMutationFootprint()).toMatchObject({
      removedParts: ['word/media/a.png'],
      referenceCheckScopes: [{ policy: 'orphan-cleanup' }],
    })
  })

  test.each([
    [true, undefined],
    [false, 'OOXML reference-removal hook rejected part removal.'],
    [
      { allow: false, reason: 'in use', references: ['a', 'b'] },
      'OOXML reference-removal hook rejected part removal: in use References: a, b.',
    ],
  ])('ask the hook, which answers %j', (answer, failure) => {
    // The hook is found under the name that the mutation gives as its referenceGuard. With the
    // policy "none" no references are checked, so the answer of the hook alone decides; undefined
    // as failure means that the removal went through.
    const options = { referenceRemovalHooks: { guard: () => answer } }
    const result = run([{ ...removePicture, referencePolicy: 'none' }], [], options)
    expect(typeof result === 'string' ? result : undefined).toBe(failure)
  })
})

describe('preconditions', () => {
  const ref = createXmlElementSourceRef(DOCUMENT, parts[DOCUMENT], { name: 'p', attributes: { id: 'rId9' } })
  // The selector is the same but the text behind it differs, so this reference finds the paragraph
  // while its fingerprint does not fit.
  const stale = createXmlElementSourceRef(DOCUMENT, parts[DOCUMENT].replace('two', 'three'), ref.selector)
  const setText = (value: string, preconditions?: SourcePrecondition[]): SourceMutation => ({
    type: 'xml.text.set',
    partPath: DOCUMENT,
    selector: { name: 'p', occurrence: 1 },
    value,
    preconditions,
  })
  const textIs = (value: string): SourcePrecondition => ({ type: 'xml.text.equals', ref, value })

  // There are no mutations in these cases, so the outcome depends on the condition alone, and
  // undefined means that it holds. An element in a part that does not exist counts as absent
  // instead of causing an error, and null is how a condition says that an attribute is missing.
  test.each<[SourcePrecondition, string | undefined]>([
    [
      { type: 'part.exists', partPath: '/word/none.xml', exists: true },
      'OOXML part existence precondition failed: word/none.xml',
    ],
    [{ type: 'part.fingerprint', ref: createSourcePartRef(DOCUMENT, encode(parts[DOCUMENT])) }, undefined],
    [
      { type: 'part.fingerprint', ref: createSourcePartRef(DOCUMENT, encode('')) },
      'OOXML source part fingerprint no longer matches: word/document.xml',
    ],
    [{ type: 'xml.element.exists', ref: { ...ref, partPath: 'none.xml' }, exists: false }, undefined],
    [
      { type: 'xml.element.exists', ref, exists: false },
      'XML element existence precondition failed: word/document.xml',
    ],
    [{ type: 'xml.element.fingerprint', ref: stale }, 'XML source reference fingerprint no longer matches'],
    [{ type: 'xml.attribute.equals', ref, name: 'id', value: 'rId9' }, undefined],
    [{ type: 'xml.attribute.equals', ref, name: 'x', value: '' }, 'XML attribute precondition failed: x'],
    [{ type: 'xml.attribute.equals', ref, name: 'x', value: null }, undefined],
    [textIs('two'), undefined],
    [textIs('three'), 'XML text precondition failed: word/document.xml'],
  ])('%j: %s', (condition, failure) => {
    const result = run([], [condition])
    expect(typeof result === 'string' ? result : undefined).toBe(failure)
  })

  it('of a mutation see what came before it, those of the transaction see nothing of it', () => {
    // The second mutation is checked after the first has been staged and sees "new", while the
    // condition of the transaction still sees the original "two". The reference was made from the
    // original text and yet finds the paragraph after the change.
    expect(readPart(run([setText('new'), setText('newer', [textIs('new')])], [textIs('two')]), DOCUMENT)).toContain(
      'newer',
    )
    // The same condition that holds for the transaction fails on the second mutation, because the
    // first has already replaced "two".
    expect(run([setText('new'), setText('newer', [textIs('two')])])).toBe(
      'XML text precondition failed: word/document.xml',
    )
  })
})

describe('allocations', () => {
  // These mistakes have to surface as errors with the key in them: a key that no earlier mutation
  // has allocated, a part name used where a relationship id belongs, and a key that is only a
  // blank.
  test.each<[string, SourceMutation, string]>([
    [
      'come before their use',
      ensure({ target: partNameAllocation('later') }),
      'Unknown OOXML source allocation key: later',
    ],
    [
      'keep to their kind',
      ensure({ relationshipId: partNameAllocation('x') }),
      'OOXML source allocation reference type mismatch for x: expected relationship-id, reference declared part-name',
    ],
    ['have plain keys', ensure({ resultKey: ' ' }), 'Invalid OOXML source allocation key:  '],
  ])('%s', (_, mutation, message) => {
    expect(run([mutation])).toBe(message)
  })
})

it('keeps a journal that survives JSON text', () => {
  const journal = new SourceMutationJournal()
  const content = encode('abc')
  journal.append({ type: 'part.write.bytes', partPath: 'a.bin', content }, ensure({ reuse: false }))
  journal.expect({ type: 'part.exists', partPath: 'a.bin', exists: false })
  // Wiping the array after the append shows that the journal keeps its own copy of the bytes;
  // otherwise the part would not read "abc" below.
  content.fill(0)
  const restored = SourceMutationJournal.restore(JSON.parse(JSON.stringify(journal.snapshot())))
  const workspace = open()
  // Two mutations were appended, and the expected condition does not add to the length.
  expect(restored.length).toBe(2)
  expect(restored.apply(workspace).addedParts).toEqual(['a.bin'])
  expect(workspace.readText('a.bin')).toBe('abc')
  // Conditions are kept in the snapshot as well: the first run has created a.bin, so the demand
  // that it be absent stops a second run on the same package.
  expect(() => restored.apply(workspace)).toThrow('OOXML part existence precondition failed: a.bin')
})
