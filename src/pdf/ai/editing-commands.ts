/*
 * Defines the commands for reading and changing an open PDF, and the one function that carries out
 * the writes. Reading commands run by themselves on a fresh snapshot of the host's bytes or on its
 * redaction draft. A write is first worked out in full, by editFile for forms and annotations or
 * by changeRedactions for the draft, without touching the host. Only then does write check that
 * the document is still at the revision it started from, and commit the result. Redaction
 * candidates live in the host's draft, and the file changes for them only when approved ones are
 * applied.
 */
import {
  type AiCommand,
  type AiCommandInput,
  aiReadCommand,
  type AiReadCall,
  type AiSchemaRecord,
  deliverAiOutputResource,
  type AiWriteReceipt,
  aiWriteCommand,
  personWritingConflict,
} from '@/core/ai'
import type { FontResolver } from '@/text/fonts'
import type { PdfBox } from '../document/box'
import type { PdfViewerDocument } from '../document/open-document'
import { editPdfDocument, extractPdfPages, readPdfEditingSnapshot, redactPdfSelfContained } from '../editing/operations'
import type { PdfAnnotationEdit, PdfAnnotationKind, PdfFieldEdit, PdfRedactionCandidate } from '../editing/records'
import { largestPage, pdfAiError } from './paging'
import { assertInsidePage, normalizedRegion } from './regions'

/** Who holds the document that connected applications may change: its bytes, and the regions to be made unreadable. */
export interface PdfEditingHost {
  /**
   * A write asks for this before and after its work, so it has to answer with the state of the
   * moment and not with a stored one.
   */
  getState(): { readonly revision: number; readonly readonly: boolean }
  /**
   * Changes are built as new arrays and objects, and the list given here is not altered in place.
   */
  getRedactions(): readonly PdfRedactionCandidate[]
  /** The file as it is now, with what was typed into its form. */
  getBytes(): Promise<Uint8Array>
  getFontBytes?(): Uint8Array | undefined
  getFontResolver?(): FontResolver | undefined
  /** Changed pages come as a new document, in which the caret of a form's field is gone. */
  isPersonWriting?(): boolean
  /** Makes the change the document's next revision, if it is still at the one that the change was made from. */
  commit(change: PdfChange, options: { readonly baseRevision: number }): Promise<void>
}

/**
 * Holds just the parts that change: bytes for forms and annotations, redactions for the draft, and
 * both for redactions.apply, where they have to take effect together.
 */
export interface PdfChange {
  readonly bytes?: Uint8Array
  readonly redactions?: readonly PdfRedactionCandidate[]
}

type Fields = Readonly<Record<string, AiSchemaRecord>>

const text = (description: string, maxLength = 100_000, minLength = 0): AiSchemaRecord => ({
  type: 'string',
  minLength,
  maxLength,
  description,
})
/**
 * At least one character, whereas other texts may be empty, for instance to clear a field or an
 * annotation.
 */
const name = (description: string) => text(description, 1024, 1)
/**
 * There is no maximum here because the schema is shared by all documents; checkPage compares the
 * number with the page count of the open one.
 */
const page: AiSchemaRecord = { type: 'integer', minimum: 1, description: 'One-based page.' }
/**
 * The schema looks at each number by itself, so x = 0.6 with width = 0.5 needs assertInsidePage to
 * be refused.
 */
const region: AiSchemaRecord = { ...normalizedRegion, description: 'Place on the displayed page, from 0 to 1.' }
const regions: AiSchemaRecord = {
  type: 'array',
  items: region,
  minItems: 1,
  maxItems: 200,
  description: 'Regions to make unreadable.',
}
const ids: AiSchemaRecord = {
  type: 'array',
  items: name('Redaction candidate.'),
  minItems: 1,
  maxItems: 200,
  uniqueItems: true,
  description: 'Redaction candidates, as redactions.list names them.',
}
const listFields: Fields = {
  pageNumber: { ...page, description: 'Only what stands on this page.' },
  from: { type: 'integer', minimum: 0, description: 'Zero-based entry to begin with.' },
  limit: { type: 'integer', minimum: 1, maximum: largestPage, description: 'Most entries to answer with.' },
}
/**
 * All of these are optional in an update. Adding an annotation takes contents and rect from here
 * as required, and author and color as optional.
 */
const annotationFields: Fields = {
  contents: text('What the annotation says.'),
  author: text('Who it is from.', 1024),
  color: { type: 'string', pattern: '^#[0-9a-fA-F]{6}$', description: 'Colour such as #ffe066.' },
  rect: region,
}
const annotationKinds: readonly PdfAnnotationKind[] = [
  'Text',
  'FreeText',
  'Highlight',
  'Underline',
  'StrikeOut',
  'Square',
  'Circle',
]

interface ListCommand extends AiCommandInput {
  readonly pageNumber?: number
  readonly from?: number
  readonly limit?: number
}

/**
 * With 120 items, from 50 and limit 50, entries 50 to 99 are shown and nextFrom is 100; the call
 * from 100 shows the last 20 and has no nextFrom. Beginning past the end gives an empty list with
 * the true total.
 */
function entriesOf<Item>(items: readonly Item[], { from = 0, limit = 50 }: ListCommand) {
  const hasMore = from + limit < items.length
  // Cloned so that whoever receives the answer can't alter the host's own candidates through it.
  // Cutting first keeps the cloning down to the entries shown.
  const shown = structuredClone(items.slice(from, from + limit))
  return { items: shown, total: items.length, from, limit, hasMore, ...(hasMore && { nextFrom: from + limit }) }
}

const bytesOf = async (blob: Blob) => new Uint8Array(await blob.arrayBuffer())

/** The commands by which connected applications fill in, comment, redact and take apart a PDF. */
export function createPdfEditingCommands<Context>(document: PdfViewerDocument, host: PdfEditingHost) {
  const { pageCount, password } = document
  const options = { ...(password !== undefined && { password }) }
  // No page number means that the command is not tied to a page, and passes. The lower bound is
  // left to the schema, which demands at least 1.
  const checkPage = (number: number | undefined) => {
    if (number === undefined || number <= pageCount) return
    throw pdfAiError('InvalidArgument', `Page must be between 1 and ${pageCount}.`, { path: 'pageNumber' })
  }
  // The file is read anew on each call, so a list shows what the last committed write left.
  const snapshot = async () => readPdfEditingSnapshot(await host.getBytes(), options)

  async function extract(command: AiCommandInput, { resources, context }: AiReadCall<Context>) {
    const pages = command.pages as readonly number[]
    // One page out of range refuses the whole extraction before the file is read.
    pages.forEach(checkPage)
    const { blob } = await extractPdfPages(await host.getBytes(), pages, options)
    const stored = await resources.create(blob, { extension: 'pdf' })
    try {
      const resource = await deliverAiOutputResource(resources, stored, command.delivery ?? 'handle', context)
      return { resource, pageCount: pages.length }
    } catch (error) {
      // The caller never received the handle, so nobody else could release the stored file.
      resources.release(stored.handle)
      throw error
    }
  }

  const list = (
    type: string,
    group: string,
    title: string,
    read: (command: ListCommand) => unknown,
  ): AiCommand<Context> =>
    aiReadCommand(type, {
      title,
      group,
      description: 'List current document objects with bounded pagination.',
      optional: listFields,
      run: (command: ListCommand) => {
        checkPage(command.pageNumber)
        return read(command)
      },
    })
  // Not batchable, because the write function below takes a single command and gives it a revision
  // of its own.
  const write = (
    type: string,
    group: string,
    title: string,
    description: string,
    required: Fields,
    optional?: Fields,
  ) => aiWriteCommand(type, { title, group, description, required, batchable: false, ...(optional && { optional }) })

  const commands: readonly AiCommand<Context>[] = [
    list('form.fields.list', 'forms', 'List form fields', async (command) => {
      const isHere = ({ pageNumber }: { readonly pageNumber: number }) => pageNumber === command.pageNumber
      const { fields } = await snapshot()
      // A field can have widgets on several pages: with widgets on pages 1 and 3 it is listed for
      // either. The filter comes before the paging, so total counts the matching fields and not
      // those of the whole document.
      return entriesOf(command.pageNumber ? fields.filter(({ widgets }) => widgets.some(isHere)) : fields, command)
    }),
    list('annotations.list', 'annotations', 'List annotations', async (command) => {
      const { annotations } = await snapshot()
      const { pageNumber: wanted } = command
      return entriesOf(wanted ? annotations.filter(({ pageNumber }) => pageNumber === wanted) : annotations, command)
    }),
    list('redactions.list', 'redactions', 'List redaction candidates', (command) => {
      const { pageNumber: wanted } = command
      // Candidates come from the host's draft, since they are not written into the file.
      const draft = host.getRedactions()
      return entriesOf(wanted ? draft.filter(({ pageNumber }) => pageNumber === wanted) : draft, command)
    }),
    aiReadCommand('pages.extract', {
      title: 'Extract pages',
      description: 'Extract selected pages to a temporary PDF resource without changing the open document.',
      group: 'pages',
      batchable: false,
      required: {
        pages: {
          type: 'array',
          items: page,
          minItems: 1,
          maxItems: 10_000,
          uniqueItems: true,
          description: 'Pages to take.',
        },
      },
      optional: { delivery: { enum: ['handle', 'hostPath'], description: 'How the new PDF is handed over.' } },
      run: extract,
    }),
    write(
      'form.fill',
      'forms',
      'Fill in form fields',
      'Fill existing fields atomically; current baseRevision is required.',
      {
        fields: {
          type: 'array',
          minItems: 1,
          maxItems: 200,
          description: 'Fields as form.fields.list names them, with their new values.',
          items: {
            type: 'object',
            properties: {
              name: name('The field.'),
              value: {
                anyOf: [
                  text('New text, or the chosen option.'),
                  { type: 'boolean' },
                  { type: 'array', items: text('Chosen option.'), maxItems: 200, uniqueItems: true },
                ],
                description: 'Its new value.',
              },
            },
            required: ['name', 'value'],
            additionalProperties: false,
          },
        },
      },
    ),
    write(
      'annotations.add',
      'annotations',
      'Add an annotation',
      'Add a supported annotation in normalized displayed-page coordinates.',
      {
        pageNumber: page,
        annotationType: { enum: annotationKinds, description: 'What kind it is.' },
        contents: annotationFields.contents!,
        rect: region,
      },
      { author: annotationFields.author!, color: annotationFields.color! },
    ),
    write(
      'annotations.update',
      'annotations',
      'Change an annotation',
      'Update selected properties of an annotation identified by annotations.list.',
      { id: name('The annotation, as annotations.list names it.') },
      annotationFields,
    ),
    write(
      'annotations.remove',
      'annotations',
      'Remove an annotation',
      'Remove an annotation and its dependent popup.',
      {
        id: name('The annotation, as annotations.list names it.'),
      },
    ),
    write(
      'redactions.create',
      'redactions',
      'Propose a redaction',
      'Create an AI redaction candidate with pending approval; creating it never applies redaction.',
      { pageNumber: page, rects: regions },
      { text: text('What stands there.') },
    ),
    write(
      'redactions.update',
      'redactions',
      'Change a redaction candidate',
      'Update a candidate; every update resets approval to pending.',
      { id: name('The candidate.') },
      { rects: regions, text: text('What stands there.') },
    ),
    write(
      'redactions.remove',
      'redactions',
      'Drop a redaction candidate',
      'Remove an existing candidate without editing PDF bytes.',
      {
        id: name('The candidate.'),
      },
    ),
    write(
      'redactions.approve',
      'redactions',
      'Approve redaction candidates',
      'Mark explicitly listed candidates approved.',
      { ids },
    ),
    write(
      'redactions.reject',
      'redactions',
      'Reject redaction candidates',
      'Mark explicitly listed candidates rejected.',
      { ids },
    ),
    write(
      'redactions.apply',
      'redactions',
      'Make regions unreadable for good',
      'Apply only the explicitly listed approved candidates and atomically remove them from the draft.',
      { ids },
    ),
  ] as readonly AiCommand<Context>[]

  // Works out the new file for filling in a form or for one change to an annotation, and leaves
  // storing it to write.
  async function editFile(command: AiCommandInput): Promise<PdfChange> {
    // The command's type is taken out so that it can't pass for the kind of annotation, which
    // comes back below as type from annotationType. The operation is the end of the command's
    // name: annotations.add gives add. The default author stands before the rest of the command,
    // so an author named there wins.
    const { type, annotationType, fields, ...rest } = command
    const edits =
      type === 'form.fill'
        ? { fields: fields as readonly PdfFieldEdit[] }
        : {
            annotations: [
              {
                // People have to see whose note it is.
                ...(type === 'annotations.add' && { author: 'AI Assistant' }),
                ...rest,
                ...(annotationType !== undefined && { type: annotationType }),
                operation: type.slice('annotations.'.length),
              } as PdfAnnotationEdit,
            ],
          }
    // Filling in, updating and removing carry no page number and pass this check.
    checkPage(command.pageNumber as number | undefined)
    if (command.rect) assertInsidePage(command.rect as PdfBox, 'rect')
    const [fontBytes, fontResolver] = [host.getFontBytes?.(), host.getFontResolver?.()]
    const edited = await editPdfDocument(await host.getBytes(), edits, {
      ...options,
      ...(fontBytes && { fontBytes }),
      ...(fontResolver && { fontResolver }),
    })
    return { bytes: await bytesOf(edited) }
  }

  // Answers with the change to commit and the value to report. Nothing is stored here, so an error
  // at any point leaves the draft and the file as they were.
  async function changeRedactions(command: AiCommandInput): Promise<readonly [PdfChange, unknown]> {
    // Read once, because the comparisons below go by object identity; candidates from a second
    // reading might be other objects and match nothing.
    const draft = host.getRedactions()
    const find = (id: string) => {
      const found = draft.find((candidate) => candidate.id === id)
      if (!found) throw pdfAiError('InvalidArgument', `Unknown redaction candidate: ${id}.`)
      return found
    }
    const rects = command.rects as readonly PdfBox[] | undefined
    for (const rect of rects ?? []) assertInsidePage(rect, 'rects')
    // Just the properties that were given, so that an update with a new text keeps the old
    // regions. An empty text counts as given.
    const given = { ...(rects && { rects }), ...(command.text !== undefined && { text: command.text as string }) }
    // An unknown id throws here, so a list with one wrong id changes nothing. Commands without ids
    // get an empty list.
    const chosen = ((command.ids as readonly string[] | undefined) ?? []).map(find)
    const others = draft.filter((candidate) => !chosen.includes(candidate))
    switch (command.type) {
      case 'redactions.create': {
        const pageNumber = command.pageNumber as number
        checkPage(pageNumber)
        const id = `ai-redaction-${crypto.randomUUID()}`
        const redaction: PdfRedactionCandidate = {
          id,
          pageNumber,
          rects: rects!,
          ...given,
          status: 'pending',
          source: 'ai',
        }
        return [{ redactions: [...draft, redaction] }, { redaction }]
      }
      case 'redactions.update': {
        const before = find(command.id as string)
        // Back to pending, even after an approval, because that approval was for the candidate as
        // it was before.
        const redaction: PdfRedactionCandidate = { ...before, ...given, status: 'pending' }
        return [{ redactions: draft.map((other) => (other === before ? redaction : other)) }, { redaction }]
      }
      case 'redactions.remove': {
        const removed = find(command.id as string)
        return [{ redactions: draft.filter((other) => other !== removed) }, { removed: [removed.id] }]
      }
      case 'redactions.apply': {
        // One candidate that is pending or rejected refuses the whole command, including the
        // approved ones beside it.
        if (chosen.some(({ status }) => status !== 'approved')) {
          throw pdfAiError('InvalidArgument', 'Only explicitly approved redactions can be applied.')
        }
        // Only the chosen candidates are worked into the file; the others stay in the draft with
        // their status.
        const bytes = await bytesOf(await redactPdfSelfContained(await host.getBytes(), chosen, options))
        return [{ bytes, redactions: others }, { applied: command.ids }]
      }
      default: {
        // Approving and rejecting are the two commands left for this branch. The former status is
        // not looked at, so a rejected candidate can still be approved and an approved one
        // rejected.
        const status = command.type === 'redactions.approve' ? 'approved' : 'rejected'
        const redactions = draft.map((other) => (chosen.includes(other) ? { ...other, status } : other))
        return [{ redactions } as PdfChange, { ids: command.ids, status }]
      }
    }
  }

  return {
    commands,
    /** Writes come one at a time, each as a revision of its own. */
    async write([command]: readonly AiCommandInput[]): Promise<AiWriteReceipt> {
      const { type } = command!
      // Noted before the slow work begins, so that a change made by someone else in the meantime
      // can be noticed.
      const { revision: baseRevision } = host.getState()
      // Proposing, updating, approving, rejecting and removing candidates leave the file alone, so
      // they may go on while a person is writing in it.
      const changesFile = !type.startsWith('redactions.') || type === 'redactions.apply'
      const assertNobodyWrites = () => {
        if (changesFile && host.isPersonWriting?.()) throw personWritingConflict(pdfAiError, { isWhole: true })
      }
      // Asked first to spare the work of an edit that would be refused anyway.
      assertNobodyWrites()
      // The value reported for a file edit counts the fields sent, so two fields give 2, and an
      // annotation command gives 1.
      const [change, value] = type.startsWith('redactions.')
        ? await changeRedactions(command!)
        : [
            await editFile(command!),
            { type, updated: (command!.fields as readonly unknown[] | undefined)?.length ?? 1 },
          ]
      // Read again, because the state may have changed while the new file was made. If the work
      // began at revision 4 and the document is now at 5, committing would overwrite that newer
      // change, so the result is dropped.
      const { revision, readonly } = host.getState()
      if (readonly) throw pdfAiError('ReadOnly', 'PDF document is read-only.')
      if (revision !== baseRevision) {
        throw pdfAiError('RevisionConflict', 'PDF document changed; read its current revision before retrying.')
      }
      // Asked a second time, since the person may have started writing during the work, and the
      // new file would take the caret away.
      assertNobodyWrites()
      await host.commit(change, { baseRevision })
      // The revision is read after the commit, so the caller can use it as the base of the next
      // write.
      return { revision: host.getState().revision, noop: false, values: [value] }
    },
  }
}
