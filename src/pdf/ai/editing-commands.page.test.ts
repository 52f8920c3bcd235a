/*
 * Drives the editing commands through the public AI interface, against a small form made afresh
 * for each test. The helper open plays the host: it holds bytes, redaction draft and revision, and
 * its commit adds one to the revision. The tests therefore use the revision as a count of the
 * writes that took effect, while refused commands and lists leave it unchanged.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import { expect, test } from 'vitest'
import type { AiCommandInput } from '@/core/ai'
import type { PdfViewerDocument } from '../document/open-document'
import type { PdfRedactionCandidate } from '../editing/records'
import { createPdfAiApi } from './api'

async function formFile() {
  const document = await PDFDocument.create()
  const page = document.addPage([400, 300])
  document.addPage([400, 300])
  // The height counts from the bottom edge, so the baseline lies 50 points below the top of the
  // 300-point page. That is inside the place used below, which covers 30 to 60 points down and 40
  // to 240 across.
  page.drawText('Secret', { x: 40, y: 250 })
  document.getForm().createTextField('city').addToPage(page, { x: 10, y: 20, width: 100, height: 20 })
  return document.save()
}

/** An open document of two pages, and what was done to it. */
async function open({ readonly = false, isPersonWriting = (): boolean => false } = {}) {
  const held = { bytes: await formFile(), redactions: [] as readonly PdfRedactionCandidate[], revision: 0 }
  const ai = createPdfAiApi({ documentId: 'form', pageCount: 2 } as PdfViewerDocument, {
    editing: {
      getState: () => ({ revision: held.revision, readonly }),
      isPersonWriting,
      getRedactions: () => held.redactions,
      getBytes: async () => held.bytes.slice(),
      async commit(change) {
        Object.assign(held, change, { revision: held.revision + 1 })
      },
    },
  })
  // Without a base revision the current one is used; a test passes its own number to look
  // outdated.
  const run = async (command: AiCommandInput, baseRevision: unknown = held.revision) =>
    ((await ai.execute(command, { baseRevision })) as { readonly values: readonly any[] }).values[0]
  return { held, ai, run }
}
const place = { x: 0.1, y: 0.1, width: 0.5, height: 0.1 }

test('the pages stay as they are while somebody writes on them', async () => {
  let isWriting = true
  // The function reads the variable anew at each call, so the test can let the person stop writing
  // halfway through.
  const { held, run } = await open({ isPersonWriting: () => isWriting })
  const note = { type: 'annotations.add', pageNumber: 1, annotationType: 'Text', contents: 'Check', rect: place }
  await expect(run(note)).rejects.toMatchObject({ details: { reason: 'PersonIsWriting' } })
  // A proposal changes the draft and not the file, so it goes through while the person is still
  // writing.
  await run({ type: 'redactions.create', pageNumber: 1, rects: [place] })
  isWriting = false
  await run(note)
  // The proposal and the second try at the note count; the refused first try doesn't.
  expect(held.revision).toBe(2)
})

test('fields are filled in and comments written, each as a revision', async () => {
  const { held, run } = await open()
  await run({ type: 'form.fill', fields: [{ name: 'city', value: 'Rome' }] })
  expect((await run({ type: 'form.fields.list', pageNumber: 1 })).items).toMatchObject([
    { name: 'city', value: 'Rome' },
  ])
  const note = { pageNumber: 2, annotationType: 'Text', contents: 'Look here', rect: place }
  await run({ type: 'annotations.add', ...note })
  const { items } = await run({ type: 'annotations.list', pageNumber: 2 })
  // The command named no author, so the default one has to appear.
  expect(items).toMatchObject([{ type: 'Text', contents: 'Look here', author: 'AI Assistant' }])
  await run({ type: 'annotations.remove', id: items[0].id })
  expect(await run({ type: 'annotations.list' })).toMatchObject({ total: 0, hasMore: false })
  // Filling, adding and removing make three revisions, and the lists in between make none.
  expect(held.revision).toBe(3)
})

test('only approved regions are made unreadable', async () => {
  const { held, run } = await open()
  const { redaction } = await run({ type: 'redactions.create', pageNumber: 1, rects: [place] })
  const ids = [redaction.id]
  await expect(run({ type: 'redactions.apply', ids })).rejects.toThrow('Only explicitly approved')
  await run({ type: 'redactions.approve', ids })
  // The update takes back the approval given just before, so the region has to be approved a
  // second time before it can be applied.
  await run({ type: 'redactions.update', id: redaction.id, text: 'Secret' })
  expect(held.redactions).toMatchObject([{ status: 'pending', text: 'Secret' }])
  await run({ type: 'redactions.approve', ids })
  const before = held.bytes
  expect(await run({ type: 'redactions.apply', ids })).toEqual({ applied: ids })
  // The draft is empty and the bytes are a different array, which shows that both parts of the
  // change were committed.
  expect([held.redactions, held.bytes === before]).toEqual([[], false])
})

// Each row holds a part of the expected message, the command and, if needed, a base revision. In
// the second row 0.6 + 0.5 = 1.1 reaches past the right edge; in the fourth, 7 is not the current
// revision 0.
test.each<[string, AiCommandInput, unknown?]>([
  ['Page must be between 1 and 2', { type: 'annotations.list', pageNumber: 3 }],
  ['inside the page', { type: 'redactions.create', pageNumber: 1, rects: [{ ...place, x: 0.6 }] }],
  ['Unknown redaction candidate', { type: 'redactions.reject', ids: ['x'] }],
  ['revision', { type: 'form.fill', fields: [{ name: 'city', value: 'Rome' }] }, 7],
  ['no field', { type: 'form.fill', fields: [{ name: 'town', value: 'Rome' }] }],
])('refuses what is wrong: %s', async (message, command, baseRevision) => {
  const { held, run } = await open()
  await expect(run(command, baseRevision)).rejects.toThrow(message)
  expect(held.revision).toBe(0)
})

test('a document that is only read offers no writes', async () => {
  const { ai, run } = await open({ readonly: true })
  expect(ai.getManifest().commands.some(({ effect }) => effect === 'write')).toBe(false)
  // The refusal has to come from the read-only state, before anyone looks for the unknown id.
  await expect(run({ type: 'annotations.remove', id: 'x' })).rejects.toMatchObject({ code: 'ReadOnly' })
})
