/*
 * Takes content through capture and insert with an in-memory store: capture answers with a handle,
 * and insert uses that handle to bring the payload to the adapter. Both steps need the same store,
 * so a test that does both passes one `run` object to each. The adapter's `insert` is a spy.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryAiHost } from './resources/memory-host'
import {
  AI_TRANSFER_MAX_BYTES,
  aiTransferInsertSchema,
  aiTransferRepresentations,
  runAiTransferCapture,
  runAiTransferInsert,
  type AiContentTransferStore,
  type TransferPayload,
} from './transfer'

/**
 * Offers `text/html` twice, as `html` and as a custom entry, though it is to be listed once.
 */
const rich: TransferPayload = {
  plainText: 'ab',
  html: '<b>',
  custom: { 'text/html': 'x', 'application/x-demo': 'y' },
  binary: [{ mime: 'image/png', blob: new Blob(['123']) }],
}

function transfer(payload: TransferPayload, accept: string[], store: Partial<AiContentTransferStore> = {}) {
  const insert = vi.fn(() => ({ inserted: true }))
  const own = createMemoryAiHost().servicesFor('a').aiContentTransfer
  const adapter = { capture: () => ({ payload, summary: { shapes: 1 } }), accept: () => accept, insert }
  // Entries of `store` win over the in-memory ones, so a test can replace a single method.
  return { insert, editorKind: 'demo', commandIndex: 0, adapter, store: { ...own, ...store } }
}

it('lists what a payload offers, once each', () => {
  expect(aiTransferRepresentations(rich)).toEqual(['text/html', 'application/x-demo', 'image/png', 'text/plain'])
  expect(aiTransferRepresentations({ plainText: '', html: '' })).toEqual(['text/plain'])
  expect(aiTransferInsertSchema({ page: true }, ['page']).required).toEqual(['type', 'handle', 'page'])
})

it('carries content to where it fits best', async () => {
  const run = transfer(rich, ['image/png', 'text/plain'])
  const captured = await runAiTransferCapture(run, {}, 3)
  // The size is 2 for the text, 3 for the html, 1 for each custom value and 3 for the blob.
  expect(captured).toMatchObject({ editorKind: 'demo', size: 10, sourceRevision: 3, summary: { shapes: 1 } })
  const result = await runAiTransferInsert(run, {}, captured.handle, { x: 1 })
  expect(result).toEqual({ inserted: true, representation: 'image/png' })
  expect(run.insert).toHaveBeenCalledWith(rich, { x: 1 })
  await expect(runAiTransferInsert(run, {}, 'transfer-invented', {})).rejects.toThrow('Capture the content again.')
})

it('says when nothing fits', async () => {
  const run = transfer({ plainText: 'a' }, ['text/html'])
  const { handle } = await runAiTransferCapture(run, {}, 0)
  const reason = 'This editor accepts text/html; the captured content offers text/plain.'
  // A mismatch is an answer with a reason, while the unknown handle above is an error.
  expect(await runAiTransferInsert(run, {}, handle, {})).toEqual({ inserted: false, reason })
  expect(run.insert).not.toHaveBeenCalled()
})

it('refuses too much content, and a store without handles', async () => {
  // An object with just a `size` plays the blob, so the limit is reached without allocating the
  // bytes.
  const sized = (size: number) => ({ plainText: '', binary: [{ mime: 'a/b', blob: { size } as Blob }] })
  await runAiTransferCapture(transfer(sized(AI_TRANSFER_MAX_BYTES), []), {}, 0)
  await expect(runAiTransferCapture(transfer(sized(AI_TRANSFER_MAX_BYTES + 1), []), {}, 0)).rejects.toMatchObject({
    code: 'LimitExceeded',
    details: { size: AI_TRANSFER_MAX_BYTES + 1 },
  })
  const forgetful = transfer(rich, [], { put: async () => ({ handle: '' }) })
  await expect(runAiTransferCapture(forgetful, {}, 0)).rejects.toMatchObject({ code: 'NotSupported' })
})
