/*
 * Checks how replies from scripts change a copy of a form, or make the preview fail. A real form
 * is built once, a small substitute for the renderer's document serves its bytes, and the executor
 * is a function that returns a fixed reply, so no script runs. `after` loads the resulting file
 * again and reads the text field back from it.
 */
import { PDFDocument } from '@cantoo/pdf-lib'
import type { PDFDocumentProxy } from 'pdfjs-dist'
import { expect, test } from 'vitest'
import type { PdfScriptReply, PdfScriptUpdate } from './messages'
import { prepareScriptedPdfPreview } from './preview'

async function formWithText() {
  const document = await PDFDocument.create()
  const page = document.addPage([400, 300])
  const [text, box] = [document.getForm().createTextField('text'), document.getForm().createCheckBox('box')]
  text.addToPage(page, { x: 10, y: 20, width: 100, height: 20 })
  box.addToPage(page, { x: 10, y: 60, width: 20, height: 20 })
  // The same form of id as in `applyUpdates`: object 7 becomes `7R`, as new objects have
  // generation 0.
  const idOf = (field: typeof text | typeof box) =>
    `${document.context.getObjectRef(field.acroField.getWidgets()[0]!.dict)!.objectNumber}R`
  return { text: idOf(text), box: idOf(box), bytes: await document.save() }
}

/** The renderer's document, as far as it is read; its pages aren't turned. */
function rendered(bytes: Uint8Array, actions: ReadonlyMap<string, string> | null): PDFDocumentProxy {
  // With places left as they are, rectangles in updates are plain page points.
  const same = (x: number, y: number) => [x, y]
  const viewport = { convertToViewportPoint: same, convertToPdfPoint: same }
  return {
    getData: async () => bytes,
    getJSActions: async () => actions,
    getPage: async () => ({ getViewport: () => viewport }),
    getFieldObjects: async () => new Map([['text', [{ page: 0, rect: [10, 20, 110, 40] }]]]),
    getCalculationOrderIds: async () => null,
    getMetadata: async () => ({ info: { Title: 'Form' } }),
  } as unknown as PDFDocumentProxy
}

const form = await formWithText()
const scripts = new Map([['Open', 'script']])

async function after(reply: PdfScriptReply) {
  const bytes = await prepareScriptedPdfPreview(rendered(form.bytes, scripts), async () => reply)
  const field = (await PDFDocument.load(bytes)).getForm().getTextField('text')
  const [widget] = field.acroField.getWidgets()
  return {
    value: field.getText(),
    locked: field.isReadOnly(),
    flags: widget!.getFlags(),
    place: widget!.getRectangle(),
  }
}

// Flags add up: 2 hides, 4 prints, 32 keeps off the screen. Hiding clears 4, but `print` comes
// last and sets it again, which gives 6. The rectangle names its corners in reverse: x is the
// smaller of 30 and 10, the width 20, y 50 and the height 40.
test.each<[PdfScriptUpdate, object]>([
  [{ value: 'Grüße' }, { value: 'Grüße' }],
  [{ value: null }, { value: '' }],
  [{ readonly: true }, { locked: true }],
  [{ display: 3 }, { flags: 32 | 4 }],
  [{ display: 2 }, { flags: 0 }],
  [{ hidden: true, print: true }, { flags: 2 | 4 }],
  [{ rect: [30, 90, 10, 50] }, { place: { x: 10, y: 50, width: 20, height: 40 } }],
])('a script that changes %o', async (update, shown) => {
  // `getText` gives undefined for a field without a value, which counts as empty text here.
  const { value = '', ...rest } = await after({ updates: [{ id: form.text, ...update }] })
  expect({ value, ...rest }).toMatchObject(shown)
})

// The messages are matched as parts of the whole. A command is quoted by its value, or by its name
// if it has none. In the case with two fields, the first is already changed when the second fails,
// yet no file comes out.
test.each<[string, () => PdfScriptReply]>([
  ['Script failed', () => ({ error: 'Script failed' })],
  ['Invalid script updates', () => ({})],
  [
    'could not complete: No rights; close-request',
    () => ({ updates: [{ command: 'error', value: 'No rights' }, { command: 'close-request' }] }),
  ],
  ['Script referenced unknown widget', () => ({ updates: [{ id: form.text, siblings: ['999R'], hidden: true }] })],
  ['Invalid script display mode', () => ({ updates: [{ id: form.text, display: 4 }] })],
  ['Invalid script rectangle', () => ({ updates: [{ id: form.text, rect: [1, 2, 3, Number.NaN] }] })],
  [
    'require a text field',
    () => ({
      updates: [
        { id: form.text, value: 'x' },
        { id: form.box, value: 'x' },
      ],
    }),
  ],
  ['Unsupported script field update: page', () => ({ updates: [{ id: form.text, page: 2 } as PdfScriptUpdate] })],
])('refuses the whole preview: %s', async (message, reply) => {
  await expect(after(reply())).rejects.toThrow(message)
})

test('documents without scripts of their own start none', async () => {
  const refuse = () => Promise.reject(new Error('started'))
  expect(await prepareScriptedPdfPreview(rendered(form.bytes, null), refuse)).toEqual(form.bytes)
})
