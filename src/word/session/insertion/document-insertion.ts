/*
 * Reads another document, takes its media along and puts both into the open one with a single
 * command. Position, base revision and library guard are taken before the first wait, because the
 * open document may change while the other is read. After the waits everything runs without a
 * pause: abort and guard are tested, the assets are added, and the command whose document names
 * them is executed.
 */
import { type DocxCommand, throwIfAborted, type WordDocument, WordEditorError, type WordPosition } from '@/word/model'
import type { MediaLibrary } from '../media/media-library'
import type { TransactionOptions, WordTransaction } from '../model'
import type { EditingState } from '../state'
import { type AuxiliaryOptions, type AuxiliarySource, isHtml, withAuxiliarySession } from './auxiliary-document'
import { CarriedMedia } from './carried-media'

export interface InsertDocumentOptions extends AuxiliaryOptions {
  /** The selection's focus when absent. */
  readonly at?: WordPosition
  /** A control to put round what is inserted. */
  readonly contentControl?: DocxCommand<'document.insert'>['contentControl']
  readonly transaction?: TransactionOptions
}

/** Pages have no styles of their own: their paragraphs, headings and tables take those of the document they come into. */
function withStylesOf(page: WordDocument, { styles, tableStyles }: WordDocument): WordDocument {
  // Where both have an id, the page's style is dropped: Normal and Heading1 here with Heading1 and
  // Quote from the page give Normal, Heading1, Quote.
  const adopt = <Style extends { readonly id: string }>(own: readonly Style[], others: readonly Style[]) => [
    ...own,
    ...others.filter(({ id }) => !own.some((style) => style.id === id)),
  ]
  return { ...page, styles: adopt(styles, page.styles), tableStyles: adopt(tableStyles, page.tableStyles) }
}

export type ExecuteCommand = (command: DocxCommand, options?: TransactionOptions) => WordTransaction

/** Puts another document into this one, as one transaction. The base revision is that of the call. */
export async function insertDocument(
  state: EditingState,
  library: MediaLibrary,
  execute: ExecuteCommand,
  source: AuxiliarySource,
  options: InsertDocumentOptions = {},
): Promise<WordTransaction> {
  const { signal, transaction, contentControl } = options
  const at = options.at ?? state.selection?.focus
  if (!at) {
    const message = 'Insert a document at an explicit position or set a selection first.'
    throw new WordEditorError('InvalidArgument', message)
  }
  const baseRevision = transaction?.baseRevision ?? state.document.revision
  const assertCurrent = library.guard()
  // `isPart` comes last and so overrides what the caller gave.
  const { document, assets } = await withAuxiliarySession(source, { ...options, isPart: true }, async (session) => {
    const media = new CarriedMedia(session, () => library.newId())
    await media.fetchLinked(session.document, signal)
    return media.carry(session.document)
  })
  // The state is read again after the wait, so that a page takes the styles as they are now.
  const inserted = isHtml(source) ? withStylesOf(document, state.document) : document
  throwIfAborted(signal, 'DOCX insertion')
  assertCurrent()
  const forget = library.addAll(assets)
  try {
    const command = {
      type: 'document.insert',
      at,
      document: inserted,
      ...(contentControl && { contentControl }),
    } as const
    const result = execute(command, { ...transaction, baseRevision })
    // A dry run leaves nothing in the document that would use the assets, so they go out again,
    // just as after an error.
    if (result.dryRun) forget()
    return result
  } catch (error) {
    forget()
    throw error
  }
}
