/*
 * Checks the text runs of vector pictures, from finding them through editing them in a session to
 * making diagram shapes of them. The pictures are built by hand from single commands, so no file
 * has to be parsed. Bounds of 200 by 100 on a size of 400 by 200 make each unit two pixels, and
 * the expected frames rest on that factor.
 */
import { expect, it } from 'vitest'
import type { MetafileDocument, MetafileRecord } from '@/graphics/metafile'
import { diagramFileName, metafileTextRunToShape } from './diagram'
import { metafilePreviewDpi, metafileRasterSize, setMetafileTextRun, type MetafileSession } from './session'
import { estimateWidth, findTextRuns, type MetafileTextFrame } from './text-runs'

const bounds = { left: 0, top: 0, right: 200, bottom: 100 }
const record = (command: MetafileRecord['command']): MetafileRecord => ({
  type: 0,
  name: '',
  offset: 0,
  size: 0,
  command,
})
const picture = (...commands: MetafileRecord['command'][]): MetafileDocument => ({
  format: 'wmf',
  bounds,
  size: { width: 400, height: 200 },
  records: commands.map(record),
  warnings: [],
  header: {
    placeable: true,
    fileType: 1,
    version: 3,
    declaredBytes: 0,
    objectCount: 0,
    maxRecordBytes: 0,
    unitsPerInch: 96,
  },
})
/**
 * One advance for each of the five letters, 25 units in all.
 */
const text = { kind: 'text', point: { x: 10, y: 20 }, text: 'Wi-Fi', options: 0, dx: [5, 5, 5, 5, 5] } as const
const open = (document: MetafileDocument): MetafileSession => ({
  document,
  original: document,
  format: 'wmf',
  intrinsicDpi: { width: 96, height: 96 },
  sourceSize: document.size,
  textRuns: findTextRuns(document).map((run) => ({ ...run, sourceText: run.text })),
})

it('frames a text where the picture draws it', () => {
  // The color command is record 0, so the text gets the id 1.
  const [run] = findTextRuns(picture({ kind: 'set-text-color', color: 'rgb(1, 2, 3)' }, text))
  expect(run).toMatchObject({ id: '1', kind: 'gdi-text', text: 'Wi-Fi' })
  // Two pixels for each unit of the file.
  expect(run!.frame).toMatchObject({ left: 20, top: 40, width: 50, fontSize: 24, color: 'rgb(1, 2, 3)', rotation: 0 })
})

it('takes a state back with the saved one', () => {
  const [run] = findTextRuns(
    picture({ kind: 'save' }, { kind: 'set-text-align', align: 6 }, { kind: 'restore', relative: -1 }, text),
  )
  expect(run!.frame.textAlign).toBe('left')
})

it('gives a text that comes back its spacing again', () => {
  const session = open(picture(text))
  const changed = setMetafileTextRun(session, '0', 'WLAN')
  // The advances belong to the letters of the old text, so another text goes without them.
  expect(changed.document.records[0]!.command).toEqual({ ...text, text: 'WLAN', dx: undefined })
  expect(changed.textRuns[0]).toMatchObject({ text: 'WLAN', sourceText: 'Wi-Fi' })
  // Compared by identity: the original command itself comes back, not one rebuilt to look like it.
  expect(setMetafileTextRun(changed, '0', 'Wi-Fi').document.records[0]!.command).toBe(text)
  expect(setMetafileTextRun(session, '7', 'none')).toBe(session)
})

it('estimates widths and sizes', () => {
  // W 0.9, i 0.3, hyphen 0.56, F 0.65 and i 0.3 make 2.71, times 20 is 54.2.
  expect(estimateWidth('Wi-Fi', 20)).toBeCloseTo(54.2)
  expect([100, 150, 900].map(metafilePreviewDpi)).toEqual([300, 600, 1200])
  const huge = { ...open(picture()), sourceSize: { width: 20_000, height: 20_000 } }
  // Both sides shrink alike, to about 40 million pixels in all.
  expect(metafileRasterSize(huge)).toEqual({ width: 6325, height: 6325 })
})

it('makes shapes of a drawing that show the texts where the picture does', () => {
  const [run] = open(picture(text)).textRuns
  const frame = { ...run!.frame, left: 10, top: 20, width: 100, height: 15, fontSize: 12, rotation: 0 } as const
  const shape = (changes: Partial<MetafileTextFrame>) =>
    metafileTextRunToShape({ ...run!, frame: { ...frame, ...changes } }, 0)
  expect(shape({ textAlign: 'left' })).toMatchObject({ x: 10, y: 20, width: 106, height: 15, text: 'Wi-Fi' })
  // The shape is 6 wider than the frame. Left-aligned text keeps its x, centered text moves back
  // by 3 and right-aligned text by 6, so the letters stay in place. 12 pixels are 9 points.
  expect(shape({ textAlign: 'center' })).toMatchObject({ x: 7, width: 106, textFormat: { fontSizePt: 9 } })
  expect(shape({ textAlign: 'right' })).toMatchObject({ x: 4, width: 106 })
  // Turned about its corner, the middle lies below that.
  const turned = shape({ textAlign: 'left', rotation: 90 })
  // The middle lies 53 along and 7.5 down from the corner (10, 20). Turned by 90 degrees that
  // becomes -7.5 and 53, hence 2.5 and 73.
  expect([turned.x + turned.width / 2, turned.y + turned.height / 2]).toEqual(
    [2.5, 73].map((at) => expect.closeTo(at, 6)),
  )
  // A name that is nothing but an extension leaves no stem, so a default takes its place.
  expect(['Plan.WMF', '.emf'].map(diagramFileName)).toEqual(['Plan.vsdx', 'Drawing.vsdx'])
})
