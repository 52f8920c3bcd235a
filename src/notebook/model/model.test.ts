/*
 * Checks the notebook model through its public index: what validation accepts and refuses, brush
 * plugins, geometry, the archive format with its undo states, and exchange with Xournal. Small
 * builders make strokes, pages and notebooks that are valid by default, and each case changes just
 * the property under test. Many cases come in pairs on both sides of a bound, so a moved limit
 * fails one of them. The file tests write an archive, cut or alter its bytes, and compare what
 * reading gives back with the original.
 */
import { describe, expect, test } from 'vitest'
import { gzipSync } from 'fflate'
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import {
  createNotebook,
  createNotebookPage,
  elementBounds,
  encodeNotebookHistory,
  expandGzip,
  exportXournal,
  getBrushPlugin,
  importXournal,
  joinParts,
  lassoSelect,
  type NotebookDocument,
  type NotebookElement,
  type NotebookPage,
  notebookTexts,
  NOTEBOOK_LIMITS,
  pageContentBounds,
  pointWidth,
  readNotebookArchive,
  registerBrushPlugin,
  SharedTexts,
  strokeHitTest,
  type StrokeElement,
  transformImageFrame,
  validateNotebook,
  writeNotebookArchive,
} from './index'

const PNG = 'data:image/png;base64,iVBORw0KGgo='

/**
 * Counts on through the whole run, so that strokes made without an id of their own don't clash on
 * a page.
 */
let ids = 0
/**
 * The changes are spread last and win over every default, the id and the points included.
 */
const stroke = (changes: Partial<StrokeElement> = {}, ...points: readonly (readonly [number, number])[]) =>
  ({
    id: `s${++ids}`,
    kind: 'stroke',
    tool: 'pen',
    color: '#222b40',
    width: 2,
    opacity: 1,
    pressure: false,
    points: (points.length ? points : [[10, 10] as const]).map(([x, y]) => ({ x, y, pressure: 0.5 })),
    ...changes,
  }) as StrokeElement

const page = (elements: readonly NotebookElement[] = [], changes: Partial<NotebookPage> = {}): NotebookPage => {
  const empty = createNotebookPage({ width: 600, height: 800 })
  return { ...empty, layers: [{ ...empty.layers[0]!, elements }], ...changes }
}

const notebook = (...pages: readonly NotebookPage[]): NotebookDocument => ({ ...createNotebook('Trip'), pages })

const box = { id: 'box', x: 0, y: 0, width: 10, height: 10 }
const shape = (id: string) => stroke({ id, shape: 'rectangle' })
const connector = (from: string, to: string) =>
  stroke({ connector: { from: { elementId: from, side: 'top' }, to: { elementId: to, side: 'left' } } })

describe('what a notebook may hold', () => {
  // These sit just inside the bounds that the refusals below cross: 9999 off the sheet against
  // 10001, a tape at 600 against 601, an angle of 180 against 181. The scene ends at 600.0005 on a
  // sheet 600 wide and passes, while one ending at 600.01 does not.
  test.each<[string, () => NotebookPage]>([
    ['ink off a sheet', () => page([stroke({}, [-9999, 0])])],
    ['ink far out on a board', () => page([stroke({}, [-5e8, 0])], { infinite: true })],
    ['a tape on the edge', () => page([], { tapes: [{ ...box, x: 600, angle: 0 }] })],
    ['a scene that ends a hair outside', () => page([], { scenes: [{ ...box, name: 'A', x: 500, width: 100.0005 }] })],
    ['a connector of two shapes', () => page([shape('a'), shape('b'), connector('a', 'b')])],
    ['brush settings in their bounds', () => page([stroke({ penStyle: 'reed', brushSettings: { angle: 180 } })])],
  ])('%s', (_, make) => {
    const document = notebook(make())
    // Identity is meant here: validation hands back the document it was given, not a copy.
    expect(validateNotebook(document)).toBe(document)
  })

  test.each<[string, () => NotebookPage]>([
    ['ink too far off a sheet', () => page([stroke({}, [-10001, 0])])],
    ['a tape beside the sheet', () => page([], { tapes: [{ ...box, x: 601, angle: 0 }] })],
    ['a scene beyond the edge', () => page([], { scenes: [{ ...box, name: 'A', x: 500, width: 100.01 }] })],
    ['an id twice', () => page([stroke({ id: 'box' })], { tapes: [{ ...box, angle: 0 }] })],
    ['a connector to itself', () => page([shape('a'), connector('a', 'a')])],
    ['a connector to a line', () => page([shape('a'), stroke({ id: 'b', shape: 'line' }), connector('a', 'b')])],
    ['settings without a brush', () => page([stroke({ brushSettings: {} })])],
    ['a generation to come', () => page([stroke({ penStyle: 'brush', brushVersion: 3 })])],
    ['a setting out of bounds', () => page([stroke({ penStyle: 'reed', brushSettings: { angle: 181 } })])],
    ['a picture from elsewhere', () => page([{ ...box, kind: 'image', src: 'https://example.org/a.png', opacity: 1 }])],
  ])('not %s', (_, make) => {
    // The full stop matters. toThrow accepts any message that contains the text, and the one for a
    // missing brush goes on with a colon instead, so it can't pass for one of these refusals.
    expect(() => validateNotebook(notebook(make()))).toThrow('Invalid or unsupported Vornhall notebook.')
  })

  test('names a missing brush', () => {
    expect(() => validateNotebook(notebook(page([stroke({ penStyle: 'ink:quill' })])))).toThrow(
      'Invalid or unsupported Vornhall notebook: missing brush plugin ink:quill.',
    )
  })
})

test('plugins add brushes under a name of their own', () => {
  // The registration outlasts this test, so the id must differ from ink:quill, which the test
  // above expects to be missing.
  const plugin = { ...getBrushPlugin('fountain')!, id: 'ink:quill2' }
  expect(() => registerBrushPlugin({ ...plugin, id: 'quill' })).toThrow('Invalid or duplicate brush plugin ID: quill')
  registerBrushPlugin(plugin)
  expect(() => registerBrushPlugin(plugin)).toThrow('Invalid or duplicate')
  expect(() => registerBrushPlugin({ ...plugin, id: 'ink:wide', pressureFactor: (p) => 0.5 + 2 * p })).toThrow(
    'Invalid brush pressure response',
  )
  const pressed = { x: 0, y: 0, pressure: 1 }
  // The base width is 2, so full pressure multiplies it by 1.4 for the fountain pen and 1.7 for
  // the highlighter, and leaves the ballpoint as it is.
  expect(pointWidth(stroke({ pressure: true, penStyle: 'fountain' }), pressed)).toBeCloseTo(2.8)
  expect(pointWidth(stroke({ pressure: true, penStyle: 'ballpoint' }), pressed)).toBe(2)
  expect(pointWidth(stroke({ pressure: true, tool: 'highlighter' }), pressed)).toBeCloseTo(3.4)
})

describe('geometry', () => {
  test('bounds', () => {
    const text = { id: 't', kind: 'text', color: '#000000', x: 0, y: 0, size: 10, text: 'ab\ncd' } as const
    expect(elementBounds(text)).toMatchObject({ x: 0, y: 0, height: 27 })
    // Drawn 21 and 80 wide.
    expect(elementBounds({ ...text, text: 'Little' }).width).toBeCloseTo(21, -1)
    // Eight full-width characters at size 10 need 80. The estimate may be larger but not smaller,
    // whereas the Latin word above may be off by up to 5 either way, as a precision of -1 allows.
    expect(elementBounds({ ...text, text: '熱機関の効率とは' }).width).toBeGreaterThanOrEqual(80)
    expect(pageContentBounds(page([stroke({}, [100, 100])], { infinite: true }))).toMatchObject({ x: 71, width: 72 })
  })
  test('a lasso takes a line that only crosses it', () => {
    const line = stroke({}, [0, 0], [100, 0])
    // The corners run (40, -10), (40, 10), (60, 10), (60, -10): a square around the middle of the
    // line, with both of its ends outside. A test of the end points alone would miss it. The first
    // two corners enclose no area and select nothing.
    const corners = [40, 60].flatMap((x) => [
      { x, y: x - 50 },
      { x, y: 50 - x },
    ])
    expect(lassoSelect([line], corners)).toEqual([line.id])
    expect(lassoSelect([line], corners.slice(0, 2))).toEqual([])
  })
  test('erased ink is not hit', () => {
    // The erasure is 10 wide around x 50 and so reaches 5 to each side: 46 is 4 away and gone, 56
    // is 6 away and still ink.
    const line = stroke({ erasures: [{ width: 10, points: [{ x: 50, y: 0 }] }] }, [0, 0], [100, 0])
    expect([46, 56].map((x) => strokeHitTest(line, { x, y: 0 }, 1))).toEqual([false, true])
  })
  test('a picture keeps a size that can be grasped', () => {
    const image = { id: 'i', kind: 'image', src: PNG, x: 0, y: 0, width: 100, height: 50, opacity: 1 } as const
    // A factor of 0.01 would give 1 by 0.5. The result stops at 24 by 12, which keeps the
    // proportion of 2 to 1.
    expect(transformImageFrame(image, { x: 0, y: 0 }, 0.01, 0)).toMatchObject({ width: 24, height: 12 })
  })
})

describe('files', () => {
  const image = { id: 'i', kind: 'image', src: PNG, x: 0, y: 0, width: 100, height: 50, opacity: 1 } as const
  const now = notebook(page([stroke(), image]), page())
  // The past state shares its second page with the current one by identity, but has a first page
  // of its own with the same picture under another id. Reading back must restore both.
  const before = { ...now, pages: [page([stroke(), { ...image, id: 'j' }]), now.pages[1]!] }
  const history = { past: [before], future: [{ ...now, title: 'Later' }] }

  test('a notebook comes back with its undo states, and equal ones give equal files', () => {
    const bytes = writeNotebookArchive(notebookTexts(now, history))
    expect(readNotebookArchive(bytes)).toEqual({ document: now, history })
    expect(writeNotebookArchive(notebookTexts(now, history))).toEqual(bytes)
    const entries = readZip(bytes)
    expect([...entries.keys()]).toEqual(['mimetype', 'notebook.json', 'history.json'])
    // A ZIP entry starts with a header of 30 bytes and its name, here 8, so the text begins at 38
    // and its 35 bytes end at 73. This holds only while mimetype comes first, uncompressed and
    // without extra fields.
    expect(new TextDecoder().decode(bytes.subarray(38, 73))).toBe('application/vnd.vornix.notebook+zip')
    expect(new TextDecoder().decode(entries.get('history.json')!.bytes())).not.toContain('data:image')
  })
  test('the oldest states go first when there is little room', () => {
    // The states differ in their titles alone, 100 characters each, so the first digit tells which
    // ones were kept. The newest must survive at 1500, and at 127 there is room for none.
    const states = Array.from({ length: 9 }, (_, index) => ({ ...now, title: `${index}`.repeat(100) }))
    const record = JSON.parse(
      joinParts(encodeNotebookHistory(now, { past: states, future: [] }, new SharedTexts(), 1500)!, []),
    )
    expect(record.past.at(-1).title[0]).toBe('8')
    expect(record.past.length).toBeLessThan(9)
    expect(encodeNotebookHistory(now, { past: states, future: [] }, new SharedTexts(), 127)).toBeUndefined()
  })
  test('bad undo states cost the notebook only where they are asked for', () => {
    const texts = { ...notebookTexts(now), history: ['{"format":"vornhall-note-history","version":2}'] }
    const bytes = writeNotebookArchive(texts)
    expect(() => readNotebookArchive(bytes)).toThrow('Invalid or unsupported notebook undo/redo history.')
    // toEqual ignores keys that are undefined but would fail on a history or a damage flag that is
    // set.
    expect(readNotebookArchive(bytes, undefined, { dropsBadHistory: true })).toEqual({ document: now })
  })
  test('one that was cut off or has a wrong byte gives what is whole, and says so', () => {
    // 97 and 801 have no common factor, so y differs for each of the 300 strokes; for stroke 10 it
    // is 970 % 801 = 169.
    const strokes = Array.from({ length: 300 }, (_, at) => stroke({ id: `s${at}` }, [at, 0], [5, (at * 97) % 801]))
    const tape = { id: 't', x: 5, y: 5, width: 9, height: 9, angle: 0 }
    // Colour and tapes must survive damage among the strokes. That fits pageParts, which writes a
    // page's own fields ahead of its layers and the background last.
    const first = { ...page(strokes), color: '#123456', tapes: [tape], background: { ...image, id: 'b' } }
    const whole = { ...notebook(first, page([image])), title: 'A "lecture"' }
    const bytes = writeNotebookArchive(notebookTexts(whole, { past: [now], future: [] }))
    const read = (damaged: Uint8Array) => readNotebookArchive(damaged, undefined, { dropsBadHistory: true })
    // Only the undo states and the list of entries are lost.
    expect(read(bytes.subarray(0, bytes.length - 300))).toEqual({ document: whole })
    const packed = readZip(bytes).get('notebook.json')!.pack().chunks[0]!.length
    for (let at = 0.3; at < 0.95; at += 0.1) {
      // At least 116 bytes come before the packed text: 73 for the first entry, then a header of
      // 30 and a name of 13. Starting from 120 puts the damage inside the text, at about 30 to 90
      // percent of it.
      const place = Math.floor(120 + packed * at)
      const wrong = bytes.slice()
      // Flipping one bit changes the byte whatever its value was, and the slice above keeps the
      // original whole for the next round.
      wrong[place]! ^= 4
      for (const damaged of [bytes.subarray(0, place), wrong]) {
        const { document, isDamaged } = read(damaged)
        const [{ color, tapes, layers }] = document.pages as [NotebookPage]
        expect([isDamaged, document.title, color, tapes]).toEqual([true, whole.title, '#123456', [tape]])
        // Damage at 0.3 must leave more than 63 of the 300 strokes. The factor 0.7 gives slack,
        // because a place in packed data doesn't match the same share of the text exactly.
        expect(layers[0]!.elements.length).toBeGreaterThan(300 * at * 0.7)
      }
    }
  })
  test('one that lost its beginning is as it was before the last change, by its undo states', () => {
    const strokes = Array.from({ length: 40 }, (_, at) => stroke({ id: `s${at}` }, [at, 0], [5, (at * 97) % 801]))
    const before = notebook(page(strokes.slice(1)))
    const bytes = writeNotebookArchive(notebookTexts(notebook(page(strokes)), { past: [before], future: [] }))
    const [packed] = readZip(bytes).get('notebook.json')!.pack().chunks
    // The first place is the start of the packed notebook, the second lies within the mimetype
    // text. The offset works because the packed chunk is a view into the archive's own buffer. The
    // undo state has 39 strokes and the current one 40, so 39 is the least that may come back.
    for (const at of [packed!.byteOffset - bytes.byteOffset, 40]) {
      const { document } = readNotebookArchive(bytes.slice().fill(0x55, at, at + 8))
      expect(document.pages[0]!.layers[0]!.elements.length).toBeGreaterThanOrEqual(39)
    }
  })
  test.each<[string, Record<string, string>, string]>([
    ['another type', { mimetype: 'text/plain', 'notebook.json': '{}' }, 'This is not a Vornhall notebook archive.'],
    [
      'too many entries',
      Object.fromEntries(Array.from({ length: 21 }, (_, i) => [`${i}`, ''])),
      'Invalid or oversized',
    ],
  ])('refuses %s', (_, parts, message) => {
    const entries = Object.entries(parts).map(([name, text]) => createZipEntry(name, new TextEncoder().encode(text)))
    expect(() => readNotebookArchive(writeZip(entries))).toThrow(message)
  })
})

describe('Xournal', () => {
  const xournal = (layer: string, background = 'type="solid" color="#ffffffff" style="graph"') =>
    new TextEncoder().encode(
      `<xournal><page width="600" height="800"><background ${background}/><layer>${layer}</layer></page></xournal>`,
    )
  const ink = (attributes: string, content = '0 0 5 5 9 1') => `<stroke ${attributes}>${content}</stroke>`

  test('a file that was cut off or has a wrong bit gives its pages and strokes up to there, and says so', () => {
    const layer = Array.from({ length: 400 }, (_, at) =>
      ink('tool="pen" color="black" width="1"', `${at} 0 5 ${(at * 97) % 801}`),
    )
    const text = xournal(layer.join(''))
    const packed = gzipSync(text)
    // A stroke takes about 63 bytes, so cutting 9000 from the text costs some 140 of the 400 and
    // leaves far more than the 100 asked for below.
    for (const cut of [text.slice(0, -9000), packed.slice(0, packed.length * 0.6)]) {
      const { document, isDamaged } = readNotebookArchive(cut, 'A.xopp')
      const strokes = document.pages[0]!.layers[0]!.elements
      expect(isDamaged).toBe(true)
      expect(strokes.length).toBeGreaterThan(100)
      // Stroke n starts at x = n, so this shows that none before the last is missing and that the
      // last one is whole, with both of its points.
      expect(strokes.at(-1)).toMatchObject({
        points: [{ x: strokes.length - 1 }, { y: ((strokes.length - 1) * 97) % 801 }],
      })
    }
    expect(readNotebookArchive(packed).isDamaged).toBe(false)
    for (let at = 0.3; at < 0.95; at += 0.1) {
      const wrong = packed.slice()
      wrong[Math.floor(packed.length * at)]! ^= 4
      const { document, isDamaged } = readNotebookArchive(wrong)
      expect([isDamaged, document.pages[0]!.layers[0]!.elements.length > 400 * at * 0.8]).toEqual([true, true])
    }
  })
  test('strokes, texts and widths come and go', () => {
    // The first of the three widths is the stroke's own; the other two belong to the segments
    // between its three points. The first point takes the width of the first segment, which gives
    // 1, 1, 3.
    const bytes = xournal(
      `${ink('tool="pen" color="#ff000080" width="2 1 3"')}${ink('tool="highlighter" color="yellow" width="8"')}` +
        '<text font="Sans" size="12" x="1" y="2" color="black">a &lt; b\nc</text>',
    )
    const first = importXournal(gzipSync(bytes), 'A')
    const [pen, marker, text] = first.pages[0]!.layers[0]!.elements
    expect(pen).toMatchObject({ color: '#ff0000', width: 2, points: [{ width: 1 }, { width: 1 }, { width: 3 }] })
    expect(marker).toMatchObject({ color: '#ffff00', opacity: 0.5 })
    expect(text).toMatchObject({ text: 'a < b\nc' })
    // Ids are blanked because they may differ from one import to the next; everything else has to
    // survive the round trip.
    const withoutIds = (value: unknown) => JSON.parse(JSON.stringify(value, (key, item) => (key === 'id' ? 0 : item)))
    expect(withoutIds(importXournal(exportXournal(first), 'A'))).toEqual(withoutIds(first))
  })
  // Import refuses what it can't represent instead of dropping it. Widths of "1 2" fail because
  // three points have two segments and only one width is left for them. A stroke without a width
  // gets as far as the notebook's own validation, whose message appears here.
  test.each([
    [xournal(ink('tool="eraser"')), 'Unsupported Xournal content: stroke.'],
    [xournal(ink('tool="pen" color="black" width="1" fill="9"')), 'Unsupported Xournal stroke attribute: fill.'],
    [xournal(ink('tool="pen" color="black" width="1 2"')), 'Invalid Xournal stroke coordinates or widths.'],
    [xournal(ink('tool="pen" color="black"')), 'Invalid or unsupported Vornhall notebook.'],
    [xournal('', 'type="pdf"'), 'Open the original in Xournal++'],
    [new TextEncoder().encode('<!DOCTYPE a><xournal/>'), 'Unsupported notebook XML.'],
    [new TextEncoder().encode('<xournal><page>'), 'Invalid notebook XML: '],
  ])('stops at what it would lose: %#', (bytes, message) => {
    expect(() => importXournal(bytes)).toThrow(message)
  })
  test.each<[Partial<NotebookPage>, NotebookElement[], string]>([
    [{}, [stroke({ cutouts: [[0, 1, 2, 3].map((x) => ({ x, y: 0 }))] })], 'masking tape'],
    [{}, [stroke({ penStyle: 'crayon' })], 'this brush plugin'],
    [{ bookmarked: true }, [], 'embedded photos'],
    [{ infinite: true }, [stroke({}, [0, 0], [6000, 0])], 'This board is too large'],
  ])('says what an export would lose: %#', (changes, elements, message) => {
    expect(() => exportXournal(notebook(page(elements, changes)))).toThrow(message)
  })
  test('a small file that expands without end stops', () => {
    // Zeros shrink to about a thousandth, so the input is small while its expanded size is a
    // single byte over the limit.
    const bomb = gzipSync(new Uint8Array(NOTEBOOK_LIMITS.bytes + 1))
    expect(() => expandGzip(bomb)).toThrow('Expanded notebook exceeds the 64 MB editing limit.')
  })
})
