/*
 * Checks that a package workspace changes no more of an archive than its edits ask for. One small
 * archive is built in memory, and each test opens its own workspace on it, so entries and
 * revisions don't carry over between tests. The tests edit through the workspace, then look either
 * at its own account of the changes (summary, footprint, revision) or at the saved archive read
 * back with `readZip`.
 */
import { expect, it, test } from 'vitest'
import type { PartMutationScope, SourceMutationFootprint } from '../transaction/footprint'
import { createZipEntry } from '../zip/entry'
import { readZip } from '../zip/reader'
import { writeZip } from '../zip/writer'
import { SourcePreservingPackage } from './source-package'

const encode = (text: string) => new TextEncoder().encode(text)
const DOCUMENT = 'word/document.xml'
/**
 * A local time in May, as months count from 0. ZIP dates have steps of two seconds, so the even 10
 * survives writing and reading; an odd second would not.
 */
const WRITTEN = new Date(2021, 4, 6, 7, 8, 10)

/**
 * Holds a part that starts with a byte order mark and has a date, a folder entry that must not
 * count as a part, and a part that the tests can leave alone or remove.
 */
const source = writeZip([
  createZipEntry('[Content_Types].xml', encode('<Types/>')),
  createZipEntry(DOCUMENT, encode('\ufeff<w:p>text</w:p>'), { modified: WRITTEN }),
  createZipEntry('word/media/', new Uint8Array(0)),
  createZipEntry('word/old.xml', encode('<old/>')),
])
const open = () => new SourcePreservingPackage(source)

/**
 * The footprint of no change at all; tests spread it and override the lists that they expect to be
 * filled.
 */
const nothing: SourceMutationFootprint = {
  addedParts: [],
  modifiedParts: [],
  removedParts: [],
  xmlScopes: [],
  relationshipScopes: [],
  contentTypeScopes: [],
  partScopes: [],
  allocationScopes: [],
  referenceCheckScopes: [],
}
const partScope = (partPath: string): PartMutationScope => ({
  partPath,
  mutationType: 'part.write.text',
  scope: 'part',
  beforePartFingerprint: null,
  afterPartFingerprint: null,
})

// Only two calls raise the revision: writing new.xml and removing it again. The text that stays
// the same and the part that is missing count for nothing, and since new.xml was not there at
// first, the net change is none although the revision is 2.
it('gives the bytes that it came from while nothing has changed', async () => {
  const workspace = await SourcePreservingPackage.load(source.buffer)
  expect(workspace.mutateText(`/${DOCUMENT}`, (text) => text)).toBe(false)
  workspace.writeText('new.xml', '<new/>')
  workspace.removePart('new.xml')
  workspace.removePart('missing.xml')
  expect([workspace.hasChanges(), workspace.getMutationRevision()]).toEqual([false, 2])
  expect(workspace.save()).toEqual(source)
  const blob = workspace.save({ type: 'blob' })
  expect([blob.type, new Uint8Array(await blob.arrayBuffer())]).toEqual(['application/zip', source])
})

it('lists parts and reads them', () => {
  const workspace = open()
  expect(workspace.listParts()).toEqual(['[Content_Types].xml', DOCUMENT, 'word/old.xml'])
  // The path may begin with a slash; a folder is no part, even though the archive has an entry for
  // it.
  expect([`/${DOCUMENT}`, 'word/media', 'word/none'].map((path) => workspace.hasPart(path))).toEqual([
    true,
    false,
    false,
  ])
  expect(workspace.readText(DOCUMENT)).toBe('<w:p>text</w:p>')
  expect(() => workspace.readBytes('/word/none')).toThrow('OOXML package part does not exist: word/none')
})

it('keeps encoding, order, dates and packed bytes of what it saves', async () => {
  const workspace = open()
  workspace.mutateText(DOCUMENT, (text) => text.replace('text', 'ä'))
  workspace.writeText('word/new.xml', '<new/>')
  const before = readZip(source)
  const after = readZip(new Uint8Array(await workspace.save({ type: 'blob' }).arrayBuffer()))
  // A rewritten entry keeps its place in the archive and a new one goes to the end.
  expect([...after.keys()]).toEqual([...before.keys(), 'word/new.xml'])
  // The byte order mark is absent from the text that the transform sees, yet it must be back in
  // the saved bytes.
  expect(after.get(DOCUMENT)!.bytes()).toEqual(encode('\ufeff<w:p>ä</w:p>'))
  expect(after.get(DOCUMENT)!.modified).toEqual(WRITTEN)
  expect(after.get('word/new.xml')!.modified).toEqual(new Date(2000, 0, 1))
  expect(after.get('word/old.xml')!.pack()).toEqual(before.get('word/old.xml')!.pack())
})

// The content written is the same as before, but changes are told by the entry object and not by
// comparing bytes, so the part is modified and no longer removed.
test('a removed part that is written again counts as modified', () => {
  const workspace = open()
  workspace.removePart('word/old.xml')
  expect(workspace.getMutationSummary()).toEqual({ changedParts: [], removedParts: ['word/old.xml'] })
  workspace.writeText('word/old.xml', '<old/>')
  expect(workspace.getMutationFootprint()).toEqual({ ...nothing, modifiedParts: ['word/old.xml'] })
})

it('commits a transaction only while nothing else has changed', () => {
  const workspace = open()
  const changes = [
    { partPath: DOCUMENT, content: encode('<w:q/>') },
    { partPath: 'word/old.xml', content: null },
  ]
  const footprint = { ...nothing, partScopes: [partScope(DOCUMENT), partScope('word/old.xml')] }
  // The workspace is at revision 0 here and at 1 afterwards, although two parts change; so the
  // same call with 0 must fail below.
  workspace.commitPreparedTransaction(0, changes, footprint)
  expect(workspace.getMutationFootprint()).toEqual({
    ...footprint,
    modifiedParts: [DOCUMENT],
    removedParts: ['word/old.xml'],
  })
  expect(() => workspace.commitPreparedTransaction(0, changes, footprint)).toThrow(
    'OOXML source workspace changed after mutation preflight',
  )
  // A transaction without changes passes the check with 1 and leaves the revision there.
  workspace.commitPreparedTransaction(1, [], nothing)
  expect(workspace.getMutationRevision()).toBe(1)
  // Removing the document drops its recorded scope; that of word/old.xml stays, since this part
  // still counts as removed.
  workspace.removePart(DOCUMENT)
  expect(workspace.getMutationFootprint().partScopes).toEqual([partScope('word/old.xml')])
})
