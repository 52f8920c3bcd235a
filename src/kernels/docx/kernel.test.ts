/*
 * Tests the Word kernel from two sides: through its exports, with `host` in the part of the
 * embedding program, and directly through `WordKernel` and its operations. Cases build a small
 * package from XML or plain text, run commands on it and compare the document. Where a fact must
 * survive in the file, the kernel saves and a fresh one opens the result, so that nothing left in
 * memory can make the test pass.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { OpenXmlPackage } from '@/ooxml'
import type { DocxCommand, WordDocument } from '@/word/model'
import { body, ids, openDocument, range, run, texts } from './document.fixture'
import { readEnvelope, writeEnvelope } from './exports'
import { createKernel } from './index'
import { repairImport } from './package/import-repair'
import { createPackage } from './package/new-package'
import { restoreAuthorIdentity } from './package/own-facts'
import { WordKernel } from './word-kernel'

/**
 * Exports are seen as functions that return numbers; `compact_request_value` returns a value,
 * which `request` casts back.
 */
type Call = (...values: unknown[]) => number

/** Drives the exports as a host does. */
function host(imports = {}) {
  const exports = createKernel(imports) as Record<string, Call> & { memory: { buffer: ArrayBuffer } }
  const output = () => {
    // Asking may make the memory grow: its buffer comes last.
    const [offset, length] = [exports.compact_output_ptr!(), exports.compact_output_len!()]
    // The copy keeps this output as it is when a later call writes over the same memory.
    return new Uint8Array(exports.memory.buffer, offset, length).slice()
  }
  // Puts the bytes into the kernel's memory, calls with any numbers of `before` ahead of offset
  // and length, and frees the block. The output is read after that, so it must not lie in the
  // freed block.
  const call = (name: string, bytes: Uint8Array, ...before: number[]) => {
    const offset = exports.word_alloc!(bytes.length)
    new Uint8Array(exports.memory.buffer, offset, bytes.length).set(bytes)
    const status = exports[name]!(...before, offset, bytes.length)
    exports.word_dealloc!(offset, bytes.length)
    return { status, output: output() }
  }
  const request = (record: object) => exports.compact_request_value!(record) as unknown as Record<string, unknown>
  return { exports, call, request, output }
}

const text = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

test('a host opens, asks and saves through the exports', () => {
  const { exports, call, request, output } = host()
  // The number is the `version` that `createKernel` is defined with.
  expect(exports.compact_abi_version!()).toBe(2)
  expect(call('compact_open', createPackage({ body: body('One', 'two') }))).toMatchObject({ status: 0 })
  // Two paragraphs make a total of 2, though nothing has been edited yet.
  expect(request({ op: 'projection' })).toMatchObject({ total: 2, pageSize: 256, hasPictures: false })
  // Counting starts at 0, so `from` 1 with `limit` 1 gives just the second paragraph.
  expect(
    JSON.parse(text(call('compact_request', new TextEncoder().encode('{"op":"view","from":1,"limit":1}')).output)),
  ).toMatchObject({
    blocks: [{ children: [{ text: 'two' }] }],
  })
  // `commit` is a known operation without a transaction to work on, so its error is part of the
  // answer. An unknown name fails the call itself: the value is null and the sentence stands in
  // the output.
  expect(request({ op: 'commit' })).toMatchObject({ error: { code: 'InvalidState' } })
  expect(request({ op: 'nonsense' })).toBeNull()
  expect(text(output())).toBe('Unknown request: nonsense.')
  expect(exports.compact_save_with_receipt!()).toBe(0)
  // The envelope holds the identities of comments, none here, and the package, which must open by
  // itself.
  const { header, payload } = readEnvelope(output())
  expect(header).toEqual([])
  const again = new WordKernel()
  again.open(payload)
  expect(texts(again)).toEqual(['One', 'two'])
})

test('broken files are refused with a sentence, and the document before stays open', () => {
  const { call, request } = host()
  call('compact_open', createPackage({ body: body('One') }))
  // Three bytes can't be a ZIP archive. Status 1 stands for failure, and the output then holds the
  // sentence instead of a result.
  const { status, output } = call('compact_open', new Uint8Array([1, 2, 3]))
  expect([status, text(output)]).toEqual([1, expect.stringMatching(/archive/i)])
  // A failed opening must not have replaced the document: the one paragraph from before is still
  // there.
  expect(request({ op: 'projection' })).toMatchObject({ total: 1 })
})

test('cells and gaps span no more columns than a table can have', () => {
  // Gives a cell with an empty paragraph, so that only the width under test is out of the
  // ordinary.
  const cell = (properties = '') => `<w:tc><w:tcPr>${properties}</w:tcPr><w:p/></w:tc>`
  const wide = '<w:gridSpan w:val="2000000000"/>'
  const gap = '<w:trPr><w:gridBefore w:val="2000000000"/></w:trPr>'
  const kernel = openDocument(`<w:tbl><w:tr>${cell(wide)}${cell()}</w:tr><w:tr>${gap}${cell()}</w:tr></w:tbl><w:p/>`)
  const [table] = kernel.document.blocks
  // If the first block weren't a table, `spans` would be false and the comparison would fail.
  const spans = table?.type === 'table' && table.rows.map(({ gridBefore, cells }) => [gridBefore, cells[0]!.columnSpan])
  // Both values of two thousand million are cut to 63. What the file leaves out stays undefined
  // instead of becoming 0 or 1.
  expect(spans).toEqual([
    [undefined, 63],
    [63, undefined],
  ])
})

test('a live base carries the state on, and edits after it are saved into the first package', () => {
  const one = openDocument(body('One', 'two'))
  run(one, { type: 'text.insert', at: { blockId: ids(one)[0]!, offset: 3 }, text: '!' })
  const other = new WordKernel()
  // This kernel never opens the package itself; all it knows comes from the live base.
  other.restoreLiveBase(one.exportLiveBase())
  expect(other.document).toEqual(one.document)
  // The same edit is made in both, each with its own identifiers, which are equal because the
  // documents are.
  for (const kernel of [one, other]) {
    run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[1]!, offset: 0 }, text: '¿' })
  }
  // Compares the saved bytes, so saving the same state must give the same package.
  expect(other.save()).toEqual(one.save())
  const saved = new WordKernel()
  saved.open(other.save())
  expect(texts(saved)).toEqual(['One!', '¿two'])
})

test('a held transaction can be amended and taken back', () => {
  const kernel = openDocument(body('One'))
  const { document } = kernel
  const insert = (text: string): DocxCommand => ({
    type: 'text.insert',
    at: { blockId: ids(kernel)[0]!, offset: 0 },
    text,
  })
  // `hold` leaves the transaction open; without it there would be nothing to amend or abort.
  run(kernel, insert('a'), { hold: true })
  // The delta names one block, the paragraph that changed. As the insertion is again at offset 0,
  // “b” lands before “a”.
  expect(kernel.operations.amend!({ commands: [insert('b')], projectionDelta: true })).toMatchObject({ blocks: [{}] })
  // The amendment belongs to the held transaction, so the revision is 1 and not 2.
  expect([texts(kernel), kernel.document.revision]).toEqual([['baOne'], 1])
  kernel.operations.abort!({})
  // `toBe` asks for the very same object: aborting goes back to the earlier document and doesn't
  // build an equal one.
  expect(kernel.document).toBe(document)
})

test('transactions replayed on a document without an instance end in the same document', () => {
  const kernel = openDocument(body('One', 'two'))
  // Kept before the edits, since the replay has to start from the same state.
  const start = kernel.document
  const commands: DocxCommand[] = [
    { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 1 }, text: 'x\ny' },
    { type: 'text.delete', range: range(kernel, 0, 2, 1, 1) },
  ]
  const timestamp = 1_700_000_000_000
  // The intents that come back are handed to the replay together with the same time, so that
  // nothing in the result hangs on the moment of the run.
  const { intents } = run(kernel, commands, { timestamp, intents: [{ tracked: true }, { tracked: true }] })
  const answer = kernel.operations.detachedReplay!({
    action: 'execute',
    model: start,
    transactions: [{ commands, intents, timestamp, actor: 'Ann' }],
  }) as { model: WordDocument }
  expect(answer.model).toEqual(kernel.document)
})

test('zones follow their text', () => {
  const zone = '12345678-1234-1234-1234-123456789abc'
  // A zone is a bookmark whose name is made of the prefix and the identifier without its hyphens.
  const name = `_zone_${zone.replaceAll('-', '')}`
  const kernel = openDocument(body('before', 'in', 'middle', 'end', 'after'))
  run(kernel, { type: 'bookmark.add', range: range(kernel, 1, 0, 3, 3), name })
  // The comma skips “before”, which lies outside the zone.
  const [, first, middle, last] = ids(kernel)
  const zones = [{ id: zone, blockIds: [first!, middle!, last!] }]
  // The zone is added to the earlier model by hand, as the opened file had no such bookmark.
  const before = { ...kernel.document, zones }
  const command: DocxCommand = { type: 'paragraph.delete', blockIds: [last!] }
  run(kernel, command)
  const { document: model } = kernel
  // The deleted paragraph held the end of the zone, so the zone shrinks to two blocks, and the
  // middle one is returned as changed.
  const kept = kernel.operations.zones!({ action: 'maintain', sparse: true, before, model, commands: [command] })
  expect(kept).toMatchObject({ zones: [{ id: zone, blockIds: [first, middle] }], blocks: [{ id: middle }] })
})

test('zones of files keep their ends by themselves', () => {
  const zone = '12345678-1234-1234-1234-123456789abc'
  const name = `_zone_${zone.replaceAll('-', '')}`
  // Start and end share the id 7, which pairs them across paragraphs.
  const mark = (kind: string) => `<w:bookmark${kind} w:id="7" w:name="${name}"/>`
  const kernel = openDocument(
    `${body('before')}<w:p>${mark('Start')}<w:r><w:t>in</w:t></w:r></w:p>${body('middle')}<w:p><w:r><w:t>end</w:t></w:r>${mark('End')}</w:p>${body('after')}`,
  )
  const [, first, middle, last] = ids(kernel)
  // The zone is found from the bookmark alone, and its identifier has its hyphens again.
  expect(kernel.document.zones).toEqual([{ id: zone, blockIds: [first, middle, last] }])
  const before = kernel.document
  const command: DocxCommand = { type: 'paragraph.delete', blockIds: [last!] }
  run(kernel, command)
  const kept = kernel.operations.zones!({
    action: 'maintain',
    sparse: true,
    before,
    model: kernel.document,
    commands: [command],
  })
  // The zone shrinks as in the test before, but here no block has to be returned for it.
  expect(kept).toMatchObject({ zones: [{ id: zone, blockIds: [first, middle] }], blocks: [] })
})

test('zones of the host become those of the document', () => {
  const id = '12345678-1234-1234-1234-123456789abc'
  const bytes = createPackage({ body: body('one', 'two', 'three') })
  const kernel = new WordKernel()
  kernel.open(bytes)
  const zone = { id, blockIds: ids(kernel).slice(0, 2) }
  // The first opening is needed to learn the block identifiers, the second to apply the configured
  // zones. Of the two zones given, only the first turns up in the document.
  kernel.operations.configure!({ options: { zones: [zone, { id: 'other', blockIds: ids(kernel) }] } })
  kernel.open(bytes)
  expect(kernel.document.zones).toEqual([zone])
  const again = new WordKernel()
  again.open(kernel.save())
  // Read from the saved file by a kernel without any configuration, so the zone was written into
  // it.
  expect(again.document.zones).toEqual([zone])
})

test('an export leaves out notes that nothing refers to', () => {
  const kernel = openDocument(body('one'))
  const at = { blockId: ids(kernel)[0]!, offset: 1 }
  run(kernel, { type: 'footnote.add', at, text: 'kept' })
  const { document } = kernel
  // Adds a footnote to the model without a reference in the text, next to one that has a
  // reference.
  kernel.openModel({ ...document, footnotes: [...document.footnotes, { id: 'lost', text: 'lost' }] })
  kernel.operations.prepareDetachedExport!({})
  expect(kernel.document.footnotes.map(({ text }) => text)).toEqual(['kept'])
})

test('a zone is replaced as a suggestion, unless its text has changed', () => {
  const zoneId = '12345678-1234-1234-1234-123456789abc'
  const mark = (kind: string) => `<w:bookmark${kind} w:id="7" w:name="_zone_${zoneId.replaceAll('-', '')}"/>`
  // The zone covers “old” in “a old b”, which is offsets 2 to 5.
  const content = `<w:p><w:r><w:t xml:space="preserve">a </w:t></w:r>${mark('Start')}<w:r><w:t>old</w:t></w:r>${mark('End')}<w:r><w:t xml:space="preserve"> b</w:t></w:r></w:p>`
  const kernel = openDocument(content)
  const suggest = (originalText: string): DocxCommand => ({
    type: 'revision.suggestReplace',
    zoneId,
    originalText,
    content: 'new',
  })
  // The refused command must leave the text alone, as the next one still expects “old”.
  expect(() => run(kernel, suggest('other'))).toThrow('The text of the zone has changed.')
  run(kernel, suggest('old'))
  // Each decision is made in a new kernel on the saved suggestion, so accepting doesn't get in the
  // way of rejecting.
  const decide = (type: 'revision.accept' | 'revision.reject') => {
    const again = new WordKernel()
    again.open(kernel.save())
    run(again, { type })
    return [texts(again), again.document.zones?.map(({ start, end }) => [start?.offset, end?.offset])]
  }
  // “new” is as long as “old”, so the zone runs from 2 to 5 either way.
  expect(decide('revision.accept')).toEqual([['a new b'], [[2, 5]]])
  expect(decide('revision.reject')).toEqual([['a old b'], [[2, 5]]])
})

test('paragraphs take the identifiers of all participants, also in earlier states', () => {
  const kernel = openDocument(body('one', 'two'))
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, text: 'x' })
  const [first, second] = ids(kernel)
  const { revision } = kernel.document
  // The identifier is given in small letters, but the block's own is expected in capitals.
  const command: DocxCommand = { type: 'paragraph.assignParaIds', previousBlockIds: [first!], paraIds: ['0000abcd'] }
  // The same command is refused as a local edit and accepted with `remote` below.
  expect(() => run(kernel, command)).toThrow('Only another participant')
  const selection = range(kernel, 0, 1, 1, 1)
  const { receipt } = run(kernel, command, { remote: true, selection })
  const next = 'word-paragraph-0000ABCD'
  // The receipt maps old identifiers to new ones and carries the selection over, so the host can
  // follow without searching.
  expect(receipt).toMatchObject({ rekeyed: { [first!]: next }, selection: { anchor: { blockId: next } } })
  // Renaming counts as no edit: the revision stays what it was.
  expect([ids(kernel), kernel.document.revision]).toEqual([[next, second], revision])
  // Undoing removes the “x” but not the new identifier, so the earlier state must have been
  // renamed too.
  kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  expect([ids(kernel), texts(kernel)]).toEqual([
    [next, second],
    ['one', 'two'],
  ])
  const again = new WordKernel()
  again.open(kernel.save())
  expect(ids(again)).toEqual([next, second])
})

test('requests with bytes answer with bytes', () => {
  const { call } = host()
  // The cell has no paragraph, which a cell of a Word document must have.
  const damaged = createPackage({ body: '<w:tbl><w:tr><w:tc/></w:tr></w:tbl><w:p/>' })
  const ask = (header: object, payload: Uint8Array) =>
    readEnvelope(call('compact_binary', writeEnvelope({ header, payload })).output)
  const repaired = ask({ op: 'repairImport' }, damaged)
  expect(repaired.header).toMatchObject({ repairsApplied: [{ code: 'emptyCell' }] })
  // Repairing what was just repaired finds nothing more to do.
  expect(ask({ op: 'repairImport' }, repaired.payload).header).toEqual({ repairsApplied: [] })
})

test('another office document under the name of a Word document is no damaged one', () => {
  // A presentation is a sound Open XML package too, so it must be told apart by its content and
  // not by a failure to read it.
  const presentation = new Uint8Array(Deck.create().kernel.save())
  expect(() => new WordKernel().open(presentation)).toThrow(expect.objectContaining({ code: 'foreign' }))
})

const cell = (content: string) => `<w:tbl><w:tr><w:tc>${content}</w:tc></w:tr></w:tbl><w:p/>`

// Each row has the repair that is expected and the body that needs it. The last row is sound: its
// range is closed, its color is `auto` and its cell has a paragraph, so nothing may be touched.
test.each([
  ['emptyCell', cell('')],
  ['emptyCell', cell('<w:tcPr><w:tcW w:w="5"/></w:tcPr>')],
  ['missingNote', '<w:p><w:r><w:footnoteReference w:id="7"/></w:r></w:p>'],
  ['unopenedRange', '<w:p><w:bookmarkEnd w:id="7"/></w:p>'],
  ['unclosedRange', '<w:p><w:bookmarkStart w:id="7" w:name="here"/></w:p>'],
  ['invalidColor', '<w:p><w:r><w:rPr><w:color w:themeColor="text1" w:val="red"/></w:rPr></w:r></w:p>'],
  [
    undefined,
    `<w:p><w:bookmarkStart w:id="7" w:name="here"/><w:r><w:rPr><w:color w:val="auto"/></w:rPr></w:r><w:bookmarkEnd w:id="7"/></w:p>${cell('<w:p/>')}`,
  ],
])('opening mends %s', (code, content) => {
  const { repairsApplied, bytes } = repairImport(createPackage({ body: content }), true)
  // The whole list is compared, so a second, needless repair would fail the test as well.
  expect(repairsApplied.map((repair) => repair.code)).toEqual(code ? [code] : [])
  expect(repairImport(bytes, true).repairsApplied).toEqual([])
})

test('facts without a place in the format come back, and people by their ids', () => {
  const kernel = openDocument(body('One', '<w:tbl><w:tr><w:tc><w:p/></w:tc></w:tr></w:tbl>', 'two'))
  const date = '2026-01-02T03:04:05.000Z'
  const identities = [{ actorId: 'ann-id', names: [{ name: 'Ann', since: 0 }] }]
  // The identities tie the actor `ann-id` to the name Ann, which is what the saved file shows.
  kernel.operations.openModelPackage!({ model: { ...kernel.document, authorIdentities: identities } })
  const table = kernel.document.blocks[1]!
  // One transaction with three commands; only the last, the inserted “!”, is tracked.
  run(
    kernel,
    [
      { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?', externalId: 'x-1' },
      { type: 'table.format', tableId: table.id, format: { clientKey: 'prices' } },
      { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, text: '!' },
    ],
    { actor: 'ann-id', date, intents: [{ tracked: false }, { tracked: false }, { tracked: true }] },
  )
  // A change is known by the time of its first part only.
  const later = { actor: 'ann-id', date: date.replace('05.000', '09.000'), intents: [{ tracked: true }] }
  // Typed four seconds later and right behind the “!”.
  run(kernel, [{ type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 4 }, text: '?' }], later)
  const again = new WordKernel()
  const saved = kernel.save()
  again.open(saved)
  // An ordinary opening gives the name as author, while the external id and the client key are
  // still there.
  expect(again.document.comments).toMatchObject([{ author: 'Ann', externalId: 'x-1' }])
  expect(again.document.blocks[1]).toMatchObject({ clientKey: 'prices' })
  const restored = restoreAuthorIdentity(saved)
  // Restoring changes the package and gives back the same identities that were put in.
  expect(restored).toMatchObject({ changed: true, identities })
  again.open(restored.bytes)
  expect([again.document.comments[0]!.author, again.document.revisions[0]!.author]).toEqual(['ann-id', 'ann-id'])
  // What is copied from then on has the name again, too.
  again.operations.openModelPackage!({ model: { ...again.document, authorIdentities: identities } })
  run(again, [{ type: 'text.insert', at: { blockId: ids(again)[2]!, offset: 0 }, text: 'And ' }], { intents: [] })
  // Gathers the distinct authors of text and comments; one entry means that both parts agree.
  const authorsIn = (bytes: Uint8Array) => {
    const file = new OpenXmlPackage(bytes)
    const found = ['document', 'comments'].flatMap((part) => file.load(`word/${part}.xml`)!.match(/author="[^"]*"/g))
    return [...new Set(found)]
  }
  // The restored package has only the id, and saving with the identities known writes only the
  // name.
  expect([restored.bytes, again.save()].map(authorsIn)).toEqual([['author="ann-id"'], ['author="Ann"']])
})
