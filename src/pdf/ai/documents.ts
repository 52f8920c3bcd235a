/*
 * Runs the PDF editing commands against a real file held in memory and reads the file again to see
 * that the changes arrived. connect stands in for an application that has the document open:
 * commands go through the command service, and commit puts their result into the shared held
 * record. changeEverything takes one command after another, since each starts from the bytes and
 * the revision that the one before left behind. At the end it compares the commands it ran with
 * the manifest, so a new writing command fails the check until it is tried here.
 */
import { type AiCommandInput, AiCommandService } from '@/core/ai'
import type { DocumentKind } from '../../../tools/documents/kind'
import type { PdfViewerDocument } from '../document/open-document'
import { readPdfEditingSnapshot } from '../editing/operations'
import type { PdfRedactionCandidate } from '../editing/records'
import { loadPdfKernel, PdfKernelDocument } from '../kernel/kernel-document'
import { createPdfEditingCommands } from './editing-commands'
import { pdfAiError } from './paging'

interface Held {
  bytes: Uint8Array
  redactions: readonly PdfRedactionCandidate[]
  revision: number
}

/** An open PDF with what a connected application may do to it. */
function connect(bytes: Uint8Array, pageCount: number, password: string | undefined) {
  const held: Held = { bytes, redactions: [], revision: 0 }
  const tried = new Set<string>()
  // createPdfEditingCommands reads just these two properties of the document, which is why the
  // cast is enough.
  const document = { pageCount, ...(password !== undefined && { password }) } as PdfViewerDocument
  const { commands, write } = createPdfEditingCommands(document, {
    getState: () => ({ revision: held.revision, readonly: false }),
    getRedactions: () => held.redactions,
    // A copy is handed out, so that work on the buffer can't alter the held file before a commit.
    getBytes: async () => held.bytes.slice(),
    async commit(change) {
      // Parts that the change leaves out keep their value: a change with nothing but redactions
      // leaves the bytes alone, yet still counts as a revision.
      Object.assign(held, change, { revision: held.revision + 1 })
    },
  })
  const service = new AiCommandService({
    version: 3,
    label: 'PDF',
    editorKind: 'pdf',
    readingStrategy: '',
    commands,
    limits: { maxCommands: 1 },
    error: pdfAiError,
    isReadOnly: () => false,
    getRevision: () => held.revision,
    getContext: () => ({}),
    write,
  })
  // oxlint-disable-next-line typescript/no-explicit-any -- each command answers in its own way
  async function run(command: AiCommandInput): Promise<any> {
    tried.add(command.type)
    // The base revision is read at the moment of the call, so calls have to be awaited in turn; a
    // second one started early would name a revision that the first is about to replace.
    const answer = await service.executeCommands(command, { baseRevision: held.revision })
    return (answer as { readonly values: readonly unknown[] }).values[0]
  }
  const untried = () =>
    service
      .getCommandManifest()
      .commands.filter(({ type, effect }) => effect === 'write' && !tried.has(type))
      .map(({ type }) => type)
  return { held, run, untried }
}

const expect = (is: boolean, what: string) => {
  if (!is) throw new Error(what)
}

const place = { x: 0.1, y: 0.1, width: 0.3, height: 0.05 }

async function countPages(bytes: Uint8Array, password: string | undefined): Promise<number> {
  const options = password === undefined ? {} : { password }
  const document = await PdfKernelDocument.open(await loadPdfKernel(), bytes.slice(), options)
  try {
    return document.pageCount
  } finally {
    document.dispose()
  }
}

async function changeEverything(bytes: Uint8Array, password: string | undefined) {
  const options = password === undefined ? {} : { password }
  const old = await readPdfEditingSnapshot(bytes, options)
  const pageCount = await countPages(bytes, password)
  const { held, run, untried } = connect(bytes, pageCount, password)
  const snapshot = () => readPdfEditingSnapshot(held.bytes, options)

  const field = old.fields.find(({ type, readOnly }) => type === 'text' && !readOnly)
  // A file without a writable text field skips this step, and the last check then excuses
  // form.fill.
  if (field) {
    await run({ type: 'form.fill', fields: [{ name: field.name, value: '12' }] })
    expect(
      (await snapshot()).fields.some(({ name, value }) => name === field.name && value === '12'),
      'a field is empty',
    )
  }

  for (const annotationType of ['Text', 'FreeText', 'Highlight', 'Underline', 'StrikeOut', 'Square', 'Circle']) {
    // The ids from before are kept because the new annotation is recognized as the one whose id is
    // not among them.
    const before = (await snapshot()).annotations.map(({ id }) => id)
    await run({ type: 'annotations.add', pageNumber: 1, annotationType, contents: 'Harbour', rect: place })
    const added = (await snapshot()).annotations.find(({ id }) => !before.includes(id))
    expect(added?.contents === 'Harbour', `${annotationType} is not in the file`)
    await run({ type: 'annotations.update', id: added!.id, contents: 'Quay' })
    // Looked up by its words and not by its id, so the check doesn't depend on the id surviving
    // the update. It counts on no other annotation saying the same, which is also why each round
    // removes its own.
    const changed = (await snapshot()).annotations.filter(({ contents }) => contents === 'Quay')
    expect(changed.length === 1, `${annotationType} kept its words`)
    await run({ type: 'annotations.remove', id: changed[0]!.id })
    expect((await snapshot()).annotations.length === before.length, `${annotationType} is still there`)
  }

  const propose = async () =>
    (await run({ type: 'redactions.create', pageNumber: 1, rects: [place] })).redaction.id as string
  // Two candidates are needed: one goes through update, reject and remove, the other through
  // approve and apply. Applying demands approval first, so that order is fixed.
  const [gone, applied] = [await propose(), await propose()]
  await run({ type: 'redactions.update', id: gone, text: 'Harbour' })
  await run({ type: 'redactions.reject', ids: [gone] })
  await run({ type: 'redactions.remove', id: gone })
  await run({ type: 'redactions.approve', ids: [applied] })
  await run({ type: 'redactions.apply', ids: [applied] })
  // One candidate was removed and the other applied, so the draft has to be empty again.
  expect(held.redactions.length === 0, 'a redaction is still open')
  expect((await countPages(held.bytes, password)) === pageCount, 'pages are lost')
  const left = untried().filter((type) => field || type !== 'form.fill')
  expect(left.length === 0, `not tried: ${left.join(', ')}`)
}

/** Every change that connected applications may make to a PDF is in the file afterwards. */
export const documents: DocumentKind<Uint8Array<ArrayBuffer>> = {
  extensions: ['pdf'],
  kernels: ['pdf-kernel'],
  open: (bytes) => bytes,
  checks: { 'every change on offer': (bytes, { password }) => changeEverything(bytes, password) },
}
