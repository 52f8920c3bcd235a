import type { DocxCommand, DocxCommandType } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'

/**
 * Runs one kind of command. It changes the document through `edit` alone and throws a `KernelFailure` to refuse; then the
 * whole transaction is undone. A command that it gives runs next and is recorded as part of this one.
 */
export type CommandHandler<Type extends DocxCommandType = DocxCommandType> = (
  edit: DocumentEdit,
  command: DocxCommand<Type>,
) => DocxCommand | void

/** Commands that belong together, by type. */
export type CommandFamily = { readonly [Type in DocxCommandType]?: CommandHandler<Type> }
