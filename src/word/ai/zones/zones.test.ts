/*
 * Drives the zone commands through the read and write calls that openForAi hands out, each time on
 * a small document whose paragraphs are addressed as p1, p2 and so on. An in-memory store plays
 * the host: it keeps the zone configuration with its version and can refuse to save. The tests
 * compare three things with one another: the answers to the commands, the configuration in the
 * store, and the zones and revision of the document. Where a test undoes something, the number of
 * undo calls matters, as it shows which commands left a step behind.
 */
import { expect, test } from 'vitest'
import { zoneBookmarkName } from '@/word/model'
import { openForAi } from '../ai.fixture'
import type { ZoneConfiguration } from './document-zones'
import type { ZoneStore } from './zone-service'
import { deriveZoneId } from './zone-targets'

const texts = ['Terms', 'Rent is due monthly.', 'Repairs are shared.', 'Signatures']

function storeOf(storage: ZoneStore['storage']) {
  // The methods go by `store` and not by `this`, so they also work when they are passed on without
  // their object. Tests set `isFull` on the returned object to make the next save fail.
  const store = {
    storage,
    configuration: { version: 1, zones: [] } as ZoneConfiguration,
    isFull: false,
    get: () => store.configuration,
    async set(next: ZoneConfiguration, baseVersion: number) {
      // Both refusals throw the same message. A test that expects another text for an outdated
      // version therefore shows that it was refused somewhere other than here.
      if (store.isFull || store.configuration.version !== baseVersion) throw new Error('No room left')
      store.configuration = next
    },
  }
  return store
}

const zone = (id: string, target: object, access = 'edit') => ({ id, name: `Zone ${id}`, access, target })
/**
 * The end is exclusive: 0 to 5 and 5 to 10 lie side by side, while 0 to 6 and 5 to 10 share the
 * character at 5.
 */
const text = (blockId: string, start: number, end: number) => ({ blockId, start, end })

// The third value is the expected error, and undefined means that the zones are accepted. Offsets
// are measured on `texts`: 'Terms' has 5 characters, so an end offset of 9 is beyond it.
test.each([
  ['two ranges side by side', [zone('a', text('p2', 0, 5)), zone('b', text('p2', 5, 10))], undefined],
  ['ranges that overlap', [zone('a', text('p2', 0, 6)), zone('b', text('p2', 5, 10))], /overlap at paragraph p2/],
  ['a gap between paragraphs', [zone('a', { blockIds: ['p1', 'p3'] })], /one contiguous paragraph range/],
  ['paragraphs in any order', [zone('a', { blockIds: ['p3', 'p1', 'p2', 'p1'] })], undefined],
  ['a backward range with an offset', [zone('a', { startBlockId: 'p3', endBlockId: 'p1', startOffset: 1 })], /forward/],
  [
    'an offset behind the text',
    [zone('a', { startBlockId: 'p1', endBlockId: 'p1', endOffset: 9 })],
    /endOffset is beyond/,
  ],
  ['the same id twice', [zone('a', { blockIds: ['p1'] }), zone('a', { blockIds: ['p2'] })], /Duplicate zone id: a/],
  ['an unknown heading', [zone('a', { headingId: 'p2' })], /Unknown heading: p2/],
])('trying out %s', async (_, zones, failure) => {
  const { read, controller } = await openForAi(texts, { resourceOptions: { zones: storeOf('document') } })
  const revision = controller.getRevision()
  const answer = read({ type: 'zones.preview', zones })
  if (failure) await expect(answer).rejects.toThrow(failure)
  else expect((await answer)['zones']).toHaveLength(zones.length)
  // Holds for accepted and refused zones alike: a preview never moves the revision.
  expect(controller.getRevision()).toBe(revision)
})

test('the document carries its zones; undo brings the old ones back', async () => {
  const zones = storeOf('document')
  const { write, read, controller } = await openForAi(texts, { resourceOptions: { zones } })
  // "Rent is " has 8 characters, so the zone begins at "due". Without an end offset it runs to the
  // end of p3.
  const body = zone('p1', { startBlockId: 'p2', startOffset: 8, endBlockId: 'p3' }, 'suggest')
  const receipt = await write({ type: 'zones.set', baseZoneVersion: 1, zones: [body] })
  const id = deriveZoneId('p1')
  // The stored id isn't the given one but a UUID derived from it, with version digit 8 and the
  // usual variant digit.
  expect(id).toMatch(/^[\da-f]{8}-[\da-f]{4}-8[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  expect(receipt['zoneConfiguration']).toMatchObject({ version: 2, zones: [{ id, blockIds: ['p2', 'p3'], start: 8 }] })

  // Four characters go in before the zone, so its start moves from 8 to 12 while its text stays
  // the same.
  await write({ type: 'text.insert', at: { blockId: 'p2', offset: 0 }, text: 'The ' })
  expect((await read({ type: 'zones.get' }))['zones']).toEqual([
    { id, name: 'Zone p1', access: 'suggest', blockIds: ['p2', 'p3'], start: 12 },
  ])
  const part = { type: 'zones.export', zoneId: id, format: 'text', baseZoneVersion: 2 }
  const exported = await read({ ...part, expectedRevision: controller.getRevision() })
  expect(exported['text'].trim()).toBe('due monthly.\nRepairs are shared.')

  const same = { startBlockId: 'p2', startOffset: 12, endBlockId: 'p3' }
  // Only name and access differ from what is stored, so the document has nothing to change
  // (`noop`) although the configuration goes from version 2 to 3.
  const renamed = await write({ type: 'zones.set', baseZoneVersion: 2, zones: [zone(id, same, 'readonly')] })
  expect(renamed).toMatchObject({ noop: true, zoneConfiguration: { version: 3 } })
  controller.undo()
  // The first undo takes back the inserted text, the second the zones. A step for the renaming
  // would have left them in place here.
  controller.undo()
  expect(controller.getDocument().zones ?? []).toEqual([])
})

test('when the host refuses, the document stays as it was', async () => {
  const zones = storeOf('document')
  const { write, controller } = await openForAi(texts, { resourceOptions: { zones } })
  const set = (baseZoneVersion: number) =>
    write({ type: 'zones.set', baseZoneVersion, zones: [zone('a', { blockIds: ['p2'] })] })
  // The store is at version 1. This isn't the store's own message, so the outdated version is
  // reported before its refusal could be.
  await expect(set(4)).rejects.toThrow('read and preview again')
  zones.isFull = true
  await expect(set(1)).rejects.toThrow('No room left')
  expect(controller.getDocument().zones ?? []).toEqual([])
})

test('zones can be placed where nobody may write yet, and only by their own command', async () => {
  const zones = storeOf('document')
  const { write, controller } = await openForAi(texts, { resourceOptions: { zones } })
  controller.setReviewPolicy({ ranges: [] })
  const set = () =>
    write({ type: 'zones.set', baseZoneVersion: 1, zones: [zone('a', { blockIds: ['p2'] }, 'readonly')] })
  zones.isFull = true
  await expect(set()).rejects.toThrow('No room left')
  expect(controller.getDocument().zones ?? []).toEqual([])
  zones.isFull = false
  await set()
  const [stored] = controller.getDocument().zones!
  expect(stored).toMatchObject({ id: deriveZoneId('a'), blockIds: ['p2'] })

  const name = zoneBookmarkName(stored!.id)
  // The bookmark that carries a zone can't be removed by the general bookmark command.
  await expect(write({ type: 'bookmark.delete', name })).rejects.toMatchObject({ code: 'PermissionDenied' })
  // One undo is enough, so the denied deletion left no step of its own.
  controller.undo()
  expect(controller.getDocument().zones ?? []).toEqual([])
})

test('zones of the last version are found again', async () => {
  const rent = (when: string) => `The rent for the whole house with its garden is due ${when} on the first working day.`
  const before = await openForAi(['Terms', rent('monthly'), 'Signatures'])
  // Paragraphs are counted from 0 here, so 1 is the rent. In the new document a preamble comes
  // first, which makes it the third paragraph, p3.
  const load = async () => ({
    document: before.controller.getDocument(),
    zones: [{ id: 'rent', start: { paragraph: 1, offset: 0 }, end: { paragraph: 1, offset: rent('monthly').length } }],
  })
  const now = ['Preamble', 'Terms', rent('quarterly'), 'Signatures']
  const { read } = await openForAi(now, {
    resourceOptions: { zones: storeOf('host'), zoneReferences: { load } },
  })
  // The end follows the new wording: "quarterly" is two characters longer than "monthly".
  const suggestion = { startBlockId: 'p3', startOffset: 0, endBlockId: 'p3', endOffset: rent('quarterly').length }
  const [aligned] = (await read({ type: 'zones.reference.get' }))['zones']
  expect(aligned).toMatchObject({ zoneId: 'rent', status: 'changed', suggestion })
  const { candidates } = await read({ type: 'zones.match', zoneId: 'rent' })
  expect(candidates).toMatchObject([{ target: suggestion, source: 'alignment' }])
})

// The document is read-only in every row. Zones kept by the host can still be set by who may
// write, as that leaves the document alone; zones kept in the document can't.
test.each([
  ['host', 'readWrite', undefined],
  ['host', 'read', /read-only/],
  ['document', 'readWrite', /read-only/],
] as const)(
  'zones in storage of the %s, set in a document for reading by who may %s',
  async (storage, access, refusal) => {
    const store = storeOf(storage)
    const resourceOptions = { zones: store, access } as never
    const { write, read } = await openForAi(texts, { resourceOptions, isReadOnly: () => true })
    const set = write({ type: 'zones.set', zones: [zone('a', { blockIds: ['p1'] })], baseZoneVersion: 1 })
    if (refusal) await expect(set).rejects.toThrow(refusal)
    else expect((await set).zoneConfiguration.version).toBe(2)
    const offered = (await read({ type: 'manifest.get' })).commands.map(({ type }: any) => type)
    // The manifest has to agree with what the command really does, so that nothing is offered that
    // would be refused.
    expect(offered.includes('zones.set')).toBe(!refusal)
    await expect(write({ type: 'text.insert', at: { blockId: 'p1', offset: 0 }, text: 'x' })).rejects.toThrow(
      'read-only',
    )
  },
)
