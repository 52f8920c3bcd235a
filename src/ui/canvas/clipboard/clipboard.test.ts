/*
 * Runs the clipboard modules against small fakes: the registry that picks an adapter, the system
 * clipboard, files and pictures, and transfers of content. Copies go in as ClipboardContent,
 * pastes as read results or transfer payloads, and each test compares what comes out at the other
 * end. The browser's side is played by a replaced navigator and ClipboardItem, which are put back
 * after each test. The last test depends on the order of its calls: a copy is first written to the
 * data of an event, and only then can reads of the system clipboard find its formats.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ClipboardContent } from './clipboard-content'
import { dataTransferImages, writeClipboardContentToTransfer } from './event-data'
import { convertMetafileImages } from './payload-images'
import { createClipboardRegistry } from './registry'
import type { ClipboardAdapter } from './registry'
import { readSystemClipboard, writeSystemClipboard } from './system-clipboard'
import {
  clipboardContentFromTransfer,
  createElementTransferAdapter,
  createRegistryTransferAdapter,
  transferPayloadFromClipboardContent,
} from './transfer-adapters'

// Without this, a navigator or ClipboardItem replaced by one test would still be there in the
// next.
afterEach(() => vi.unstubAllGlobals())

/**
 * Tests that paste spread this and set another operation. The const keeps the literal types, which
 * a plain object would widen to string.
 */
const context = { editorKind: 'vsdx', operation: 'copy' } as const
/**
 * Each adapter declares a type of its own but copies under one that all share, with its id as the
 * payload, so a result shows who won. The capitals in that type must come out in lower case. Later
 * fields replace the defaults.
 */
const adapter = (id: string, fields: Partial<ClipboardAdapter> = {}): ClipboardAdapter => ({
  id,
  mimeTypes: [`a/${id}`],
  copy: () => ({ plainText: id, customFormats: [{ mime: 'A/Shared', payload: id }] }),
  ...fields,
})

test('the adapter with the highest priority wins, among equals the first', () => {
  const registry = createClipboardRegistry([adapter('one'), adapter('two')])
  const base = { plainText: 'own', html: '<b>own</b>', customMime: 'a/own', customPayload: '1' }
  const copied = (winner: string) => ({
    plainText: winner,
    html: '<b>own</b>',
    customFormats: [
      { mime: 'a/own', payload: '1' },
      { mime: 'a/shared', payload: winner },
    ],
  })
  // Of two adapters without a priority the first registered answers. Its text replaces that of the
  // base, whose HTML stays because the adapter gives none, and the base's single custom format
  // comes before the shared one.
  expect(registry.copy(context, base)).toEqual(copied('one'))
  const release = registry.register(adapter('three', { priority: 1 }))
  expect(registry.copy(context, base)).toEqual(copied('three'))
  release()
  registry.register(adapter('three'))
  // The first release freed the id, or registering "three" again would throw. This second call of
  // the same release must not touch the new registration, whose type is expected below.
  release()
  expect(registry.mimeTypes()).toEqual(['a/one', 'a/two', 'a/three'])
})

test.each([
  [' ', ['a/b'], 'Clipboard adapter id is required'],
  [' one ', ['a/b'], "Clipboard adapter 'one' is already registered"],
  ['One', [' '], "Clipboard adapter 'One' must declare a MIME type"],
])('refuses the adapter "%s" for %j', (id, mimeTypes, message) => {
  // Ids are trimmed before they are compared and before they are named in a message: " one "
  // collides with "one", and a blank one counts as missing. A blank MIME type counts as none
  // declared.
  expect(() => createClipboardRegistry([adapter('one')]).register(adapter(id, { mimeTypes }))).toThrow(message)
})

test('a paste goes to the adapters whose formats are there, until one takes it', async () => {
  const asked: string[] = []
  // The comma notes the id first and then answers whether the adapter takes the paste.
  const taker = (id: string, takes: boolean) => adapter(id, { paste: async () => (asked.push(id), takes) })
  const registry = createClipboardRegistry([taker('one', false), taker('two', true), taker('three', true)])
  const read = clipboardContentFromTransfer({ plainText: '', custom: { 'a/one': 'x', 'a/two': 'x', 'a/three': 'x' } })
  expect(await registry.paste(read, { ...context, operation: 'paste' })).toBe(true)
  // "three" is not asked although its format is there, as "two" has taken the paste.
  expect(asked).toEqual(['one', 'two'])
  // Plain text alone is no reason to paste here: none of these adapters declares text/plain.
  expect(registry.canPaste(clipboardContentFromTransfer({ plainText: 'x' }))).toBe(false)
})

/** A clipboard that takes items with at most these types, and records what it was offered. */
function stubClipboard(accepted: readonly string[] | undefined, fields: object = {}) {
  const offered: string[][] = []
  const texts: string[] = []
  vi.stubGlobal(
    'ClipboardItem',
    class {
      /**
       * The formats stay readable on the item, so the fake write below can see their types.
       */
      constructor(readonly formats: object) {}
    },
  )
  // Notes the offer before it decides, so refused offers are recorded, too. One type that isn't
  // accepted refuses the whole item.
  const write = async ([item]: [{ formats: object }]) => {
    const types = Object.keys(item.formats)
    offered.push(types)
    if (types.some((type) => !accepted?.includes(type))) throw new DOMException('', 'NotAllowedError')
  }
  const writeText = async (text: string) => void texts.push(text)
  // With no accepted types given there is no write at all, which differs from an empty list, where
  // write exists and refuses everything. Further fields come last and can replace both functions.
  vi.stubGlobal('navigator', { clipboard: { write: accepted && write, writeText, ...fields } })
  return { offered, texts }
}

test('what the system refuses is offered again with less', async () => {
  const base = ['text/plain', 'text/html']
  const content: ClipboardContent = {
    plainText: 'a',
    html: '',
    customFormats: [{ mime: 'a/own', payload: '{}' }],
    binaryFormats: [{ mime: 'image/png', data: new Blob(['x']) }],
  }
  // Custom formats are offered under the prefix "web ", the picture under its own type. An empty
  // HTML text is offered all the same.
  const full = [...base, 'web a/own', 'image/png']
  let clipboard = stubClipboard([...base, 'image/png'])
  expect(await writeSystemClipboard(content)).toBe(true)
  // The first offer fails because of "web a/own"; the second leaves out just that and still has
  // the picture.
  expect(clipboard.offered).toEqual([full, [...base, 'image/png']])

  clipboard = stubClipboard([])
  expect(await writeSystemClipboard(content)).toBe(true)
  // Where even the smallest item is refused, the third failure leads to writeText, which gets the
  // plain text only.
  expect([clipboard.offered.length, clipboard.texts]).toEqual([3, ['a']])

  clipboard = stubClipboard([])
  expect(await writeSystemClipboard({ plainText: 'b' })).toBe(true)
  // With nothing to leave out, the same item isn't offered a second time.
  expect(clipboard.offered).toEqual([['text/plain']])

  vi.stubGlobal('navigator', {})
  expect(await writeSystemClipboard(content)).toBe(false)
})

test('long texts, which are encoded in parts, arrive whole', async () => {
  // The emoji takes two code units, at 2^20 - 1 and 2^20. A cut after exactly 2^20 units would
  // part them, and each half would be encoded as a replacement character.
  const plainText = `${'a'.repeat(2 ** 20 - 1)}😀${'b'.repeat(2 ** 20)}`
  let written = ''
  const write = async ([{ formats }]: [{ formats: Record<string, Promise<Blob>> }]) => {
    // The item holds promises of blobs, so the text has to be awaited twice: for the blob and for
    // its content.
    written = await (await formats['text/plain']!).text()
  }
  stubClipboard([], { write })
  expect(await writeSystemClipboard({ plainText })).toBe(true)
  // Comparing first keeps a failure short: it reports false instead of two texts of over two
  // million characters.
  expect(written === plainText).toBe(true)
})

const item = (formats: Record<string, string>) => ({
  types: Object.keys(formats),
  // Blobs of "web " formats come without a type here, so a reader has to go by the type it asked
  // for.
  getType: async (type: string) => new Blob([formats[type]!], { type: type.startsWith('web ') ? '' : type }),
})

test('the system clipboard is read with the formats asked for', async () => {
  const items = [
    item({ 'text/plain': 'a', 'web a/own': '1', 'image/x-emf': 'm', 'image/png': 'p' }),
    item({ 'text/plain': 'b', 'a/own': '2', 'a/other': '3' }),
  ]
  stubClipboard(undefined, { read: async () => items })
  const { images, ...texts } = await readSystemClipboard(['A/Own'])
  // The first item that has a format wins: "a" over "b", and "1" over the "2" that stands under
  // the unprefixed name. The key is spelled as in the request, and a/other, which nobody asked
  // for, is missing.
  expect(texts).toEqual({ plainText: 'a', html: '', custom: { 'A/Own': '1' }, readStatus: 'success' })
  expect(images.map(({ type }) => type)).toEqual(['image/png'])
})

/**
 * The name NotAllowedError makes the status "denied"; the plain error below makes it "failed". A
 * refusal to read items stays the status even if reading text then breaks in another way.
 */
const denied = async () => Promise.reject(new DOMException('', 'NotAllowedError'))
const broken = async () => Promise.reject(new Error('broken'))
test.each([
  ['without a clipboard', undefined, 'unavailable', ''],
  ['that reads text only', { readText: async () => 'a' }, 'unavailable', 'a'],
  ['that refuses text', { readText: denied }, 'denied', ''],
  ['that refuses items', { read: denied, readText: broken }, 'denied', ''],
  ['whose items break', { read: broken, readText: async () => 'a' }, 'failed', 'a'],
])('a platform %s', async (_, clipboard, readStatus, plainText) => {
  vi.stubGlobal('navigator', { clipboard })
  // Text may arrive although the status is no success, as readText is tried where items can't be
  // read.
  expect(await readSystemClipboard()).toMatchObject({ readStatus, plainText, images: [] })
})

test.each([
  ['gull.png', 'image/png', ['image/png']],
  ['IMG_1.HEIC', '', ['image/heic']],
  ['IMG_2.heif', '', ['image/heif']],
  ['logo.EMF', '', ['image/emf']],
  ['notes', '', []],
  ['heic.txt', 'text/plain', []],
])('the pasted or dropped file %s of type "%s" gives %j', (name, type, types) => {
  const data = { files: [new File(['a'], name, { type })] } as unknown as DataTransfer
  // Files without a type get one from their extension, in whatever case it is written. A type that
  // is given decides, so "heic.txt" is no picture.
  expect(dataTransferImages(data).map((file) => file.type)).toEqual(types)
})

test('metafiles become PNG files, what cannot be drawn is left out', async () => {
  const png = new Blob(['png'], { type: 'image/png' })
  const emf = (content: string) => new Blob([content], { type: 'image/x-emf' })
  // The loader answers with the converter, and both are asynchronous. Loading counts once for the
  // three metafiles below, one of which fails without stopping the others.
  const load = vi.fn(async () => async (file: Blob) => {
    if ((await file.text()) === 'damaged') throw new Error('damaged')
    return { blob: png }
  })
  const pdf = new Blob(['pdf'], { type: 'application/pdf' })
  expect(await convertMetafileImages([emf('a'), png, pdf, emf('damaged'), emf('b')], load)).toEqual([png, png, png])
  expect(load).toHaveBeenCalledOnce()
  // At most 100 pictures are kept, here of 150.
  expect(await convertMetafileImages(Array.from({ length: 150 }, () => png))).toHaveLength(100)
})

test('a transfer carries the formats of a copy, the later of two with one type', async () => {
  const formats = { plainText: 'a', html: '', customMime: 'a/b', customPayload: '1' }
  const payload = { plainText: 'a', custom: { 'a/b': '2' } }
  // The single format counts as the first of the list, so "2" replaces "1" under the same type.
  // The empty HTML is not carried along.
  const content = { ...formats, customFormats: [{ mime: 'a/b', payload: '2' }] }
  expect(await transferPayloadFromClipboardContent(content)).toEqual(payload)
})

test('a paste sees every file of a transfer, whatever it is', () => {
  const binary = [{ mime: 'application/pdf', blob: new Blob(['pdf']) }]
  const { images, ...texts } = clipboardContentFromTransfer({ plainText: 'a', binary })
  // Nothing is sorted out by type at this step: a PDF stands among the images as well.
  expect(images.map(({ type }) => type)).toEqual(['application/pdf'])
  expect(texts).toEqual({ plainText: 'a', html: '', custom: {}, readStatus: 'success' })
})

test('a transfer through a registry', async () => {
  const registry = createClipboardRegistry([adapter('one', { paste: async () => true })])
  const transfer = createRegistryTransferAdapter({
    registry,
    accept: () => ['a/one', 'text/plain'],
    capture: async () => ({ context, base: { plainText: 'own' } }),
    pasteContext: () => ({ ...context, operation: 'paste' }),
  })
  // The adapter's answer is laid over the captured base, so "one" replaces "own" and the shared
  // type is in lower case.
  expect((await transfer.capture()).payload).toEqual({ plainText: 'one', custom: { 'a/shared': 'one' } })
  expect(await transfer.insert({ plainText: '', custom: { 'a/one': 'x' } }, {})).toEqual({
    inserted: true,
    representation: 'a/one',
  })
  // The transfer accepts plain text, but no adapter of the registry does. The outcome names the
  // format that was tried together with the reason.
  expect(await transfer.insert({ plainText: 'a' }, {})).toEqual({
    inserted: false,
    representation: 'text/plain',
    reason: 'The editor declined the transferred content at this location.',
  })
})

test.each([
  ['adds elements', { adds: ['b', 'c'] }, { inserted: true, createdIds: ['b', 'c'], representation: 'text/plain' }],
  ['adds nothing', {}, { inserted: false, reason: 'declined' }],
  ['answers ids', { answer: ['z'] }, { inserted: true, createdIds: ['z'], representation: 'text/plain' }],
  ['answers a refusal', { answer: { inserted: false, page: 1 } }, { inserted: false, page: 1, reason: 'declined' }],
  ['comes too late', { adds: ['b'], retires: true }, { inserted: false, reason: 'retired' }],
  ['fails too late', { fails: true, retires: true }, { inserted: false, reason: 'retired' }],
  ['is forbidden', { readOnly: true }, { inserted: false, reason: 'readOnly' }],
])('a transfer whose paste %s', async (_, does, outcome) => {
  const { adds = [], answer, retires, fails, readOnly } = does as Record<string, never>
  const ids = ['a']
  // The paste ends the operation through isLive; place shows whether focus was moved and then put
  // back.
  let [isLive, place] = [true, 'here']
  const transfer = createElementTransferAdapter({
    accept: () => ['text/plain'],
    capture: () => undefined,
    readOnly: () => !!readOnly,
    captureOperation: () => () => isLive,
    keepPlace: () => () => (place = 'here'),
    focus: () => (place = 'there'),
    elementIds: () => ids,
    async paste() {
      // The ids grow in the very array that elementIds returns, so the ids from before must be
      // copied to tell what is new: "a" before and "a", "b", "c" after give "b" and "c".
      ids.push(...(adds as string[]))
      // Comes before the error, so that a paste which fails too late reports "retired" and not the
      // error.
      isLive = !retires
      if (fails) throw new Error('broken')
      return answer
    },
    messages: { readOnly: 'readOnly', retired: 'retired', declined: 'declined' },
  })
  await expect(transfer.capture()).rejects.toThrow('Nothing is selected to capture.')
  expect(await transfer.insert({ plainText: 'x' }, {})).toEqual(outcome)
  // The place is the old one after every outcome, also after an error.
  expect(place).toBe('here')
})

test('commands that paste get the formats that a copy by keys left with the browser', async () => {
  const html = '<div data-drawing="1"><p>Quay</p></div>'
  const content = { plainText: 'Quay', html, customFormats: [{ mime: 'a/shapes', payload: '[1]' }] }
  const data = { setData() {} } as unknown as DataTransfer
  // The fake setData drops what it gets, so the shapes read later can't have come through the
  // event's data.
  writeClipboardContentToTransfer(data, content)
  const onSystem = (text: string, markup: string) => {
    const texts: Record<string, string> = { 'text/plain': text, 'text/html': markup }
    const item = { types: Object.keys(texts), getType: async (type: string) => new Blob([texts[type]!]) }
    vi.stubGlobal('navigator', { clipboard: { read: async () => [item] } })
    return readSystemClipboard(['a/shapes'])
  }
  // The system lists texts only, with a tag put before the markup. The copy is still known by
  // them, and its shapes are handed out.
  expect((await onSystem('Quay', `<meta>${html}`)).custom).toEqual({ 'a/shapes': '[1]' })
  // Equal plain text is not enough: with other markup this is another copy, which must not get the
  // shapes of the earlier one.
  expect((await onSystem('Quay', '<p>Quay</p>')).custom).toEqual({})
})
