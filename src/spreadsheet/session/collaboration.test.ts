/*
 * Drives co-authored workbook sessions from batch to saved package and checks that equal batches
 * give equal bytes, that own edits need a hook, and that pictures named by asset get their bytes
 * on saving. Batches go straight into `applyCollaboration`, or through `session.apply` once a hook
 * is attached. The helpers fix sender and time, so batches differ by id and intents alone.
 */
import { expect, test } from 'vitest'
import { decodeBase64 } from '@/ooxml'
import type { CollaborationBatch } from './collaboration'
import { drawingAssets } from './drawing-assets'
import { createDefaultWorkbookState } from './model'
import { newKernel } from './session.fixture'
import { XlsxKernelSession } from './session'

const ASSET = `sha256-${'ab'.repeat(32)}`
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * The default is made anew for each call, so two sessions start from one state object only when a
 * test passes it in.
 */
const shared = (state = createDefaultWorkbookState('Shared')) =>
  XlsxKernelSession.fromWorkbook(newKernel(), state, { collaboration: true })

/**
 * `batchToken` hashes `participantId` and `id`; with the participant fixed at 'p', batches need
 * different ids to get different tokens.
 */
const batch = (id: string, ...intents: CollaborationBatch['intents']): CollaborationBatch => ({
  id,
  participantId: 'p',
  timestamp: 1_767_225_600_000,
  actorId: 'a',
  actorName: 'Ann',
  intents,
})

/**
 * Where a test spreads this and gives its own `cell`, the whole cell is replaced: the content
 * passed here is dropped, not merged with the formula.
 */
const value = (address: string, content: unknown) =>
  ({ type: 'cell.set', sheet: 'sheet-1', address, cell: { value: content } }) as CollaborationBatch['intents'][number]

test('the same batches give the same bytes on every machine', async () => {
  const state = createDefaultWorkbookState('Shared')
  const all = [shared(state), shared(state)]
  const saved = all.map((session) => {
    session.applyCollaboration(batch('1', value('A1', 2), { type: 'sheet.add', sheetId: 7 }))
    // RAND makes the byte comparison strict: the sessions must draw the same random number, or
    // their saved values differ.
    session.applyCollaboration(batch('2', { ...value('B1', 0), cell: { formula: '=A1*RAND()' } }))
    return new Uint8Array(session.exportCollaborationXlsx(1_767_225_600_000))
  })
  expect(saved[0]).toEqual(saved[1])
  // Revisions count batches, not intents: the first batch holds two intents, yet two batches give
  // revision 2.
  expect(all[0]!.getRevision()).toBe(2)

  // Who joins later goes on from the state of the others.
  const root = new Uint8Array(shared(state).exportCollaborationXlsx(0))
  const joined = XlsxKernelSession.open(newKernel(), root, {
    collaboration: true,
    collaborationState: all[0]!.exportCollaborationState(),
  })
  // The root package was exported before any batch, so this value and the added sheet can come
  // only from `collaborationState`.
  expect(joined.view.getCellValue('sheet-1', 'A1')).toBe(2)
  expect(joined.view.getWorksheet('sheet-7')?.name).toBe('Sheet2')
})

test('before the first change, shared workbooks show the dates of the day when they were saved', async () => {
  const state = createDefaultWorkbookState('Shared')
  const session = XlsxKernelSession.fromWorkbook(newKernel(), state)
  session.apply({ actions: [{ ...value('A1', 0), cell: { formula: '=YEAR(TODAY())' } }] as never })
  const saved = new Uint8Array(await session.exportXlsx())
  const opened = XlsxKernelSession.open(newKernel(), saved, { collaboration: true })
  // Recalculating on opening under `SHARED_CLOCK`, whose time is 0, would give 1970, so the
  // present year shows that the saved value was kept.
  expect(opened.view.getCellValue('sheet-1', 'A1')).toBe(new Date().getUTCFullYear())
})

test('own edits go through the hook, and the order of batches can be mended', () => {
  const session = shared()
  const edit = () => session.apply({ actions: [value('A1', 1)] as never })
  expect(edit).toThrow('Connect XLSX collaboration before editing')
  const detach = session.attachCollaboration({
    apply: ({ actions }) => session.applyCollaboration(batch('own', ...actions)).result,
    dispose() {},
  })
  const checkpoint = session.checkpoint()
  edit()
  expect(session.getSnapshot().history.canUndo).toBe(false)
  const revision = session.getRevision()
  session.restoreCheckpoint(checkpoint)
  // Restoring is itself a change: A1 is empty again, but the revision goes one up instead of back
  // to that of the checkpoint.
  expect([session.view.getCellValue('sheet-1', 'A1'), session.getRevision()]).toEqual([null, revision + 1])
  // With `true` as second argument the batch is tried without being kept, so A1 stays null.
  session.applyCollaboration(batch('dry', value('A1', 5)), true)
  expect(session.view.getCellValue('sheet-1', 'A1')).toBeNull()
  expect(() => session.replaceWorkbook(createDefaultWorkbookState('x'))).toThrow('not supported while co-authoring')
  detach()
  expect(edit).toThrow('Connect')
})

test('pictures travel by their name, and are saved with their bytes', async () => {
  const session = shared()
  const options = { contentType: 'image/png' }
  const picture = { type: 'drawing.image.add', sheet: 'sheet-1', assetRef: ASSET, options } as const
  expect(() => session.applyCollaboration(batch('x', { ...picture, data: 'data:,' }))).toThrow(
    'intents[0].assetRef and data cannot both be present',
  )
  session.applyCollaboration(batch('1', picture))
  const { drawings } = session.getSnapshot().workbook.worksheets[0]!
  expect(drawings[0]!.data).toBe(`data:image/png;asset=${ASSET},`)
  // Nothing holds or tracks the asset yet, so waiting fails with its id instead of hanging.
  await expect(session.awaitCollaborationAssets()).rejects.toThrow(ASSET)
  let arrive = () => {}
  // The promise's executor runs at once, so `arrive` is the real resolver by the next line. Saving
  // then starts while the bytes are still absent, and they must be held before `arrive` is called,
  // since that ends the wait.
  drawingAssets.track(new Promise<void>((resolve) => (arrive = resolve)), ASSET)
  const saving = session.exportXlsx()
  session.holdAsset(ASSET, 'image/png', decodeBase64(PIXEL))
  arrive()
  const reopened = XlsxKernelSession.open(newKernel(), new Uint8Array(await saving))
  expect(reopened.getSnapshot().workbook.worksheets[0]!.drawings[0]!.data).toBe(`data:image/png;base64,${PIXEL}`)
  session.dispose()
  // The session's hold on the bytes ends with the session; a hold left behind would keep them in
  // the application-wide store.
  expect(drawingAssets.held(ASSET)).toBeUndefined()
})
