/*
 * Turns the suggestion stored in a comment into commands for the document. suggestionCommands
 * checks the status, the version and the shape of the operations, then finds the commented range
 * and compares its text with what the operations expect, and at last has commandsOf translate them
 * one by one. Nothing is changed here: the caller runs the returned list, and a failed check
 * throws before there is one.
 */
import {
  assertKnownProperties,
  assertString,
  collectCommentAnchors,
  type CommentSuggestion,
  type DocxCommand,
  orderSelection,
  reviewSelectionText,
  textReplacement,
  type WordComment,
  type WordDocument,
  WordEditorError,
} from '@/word/model'

type Operation = Readonly<Record<string, unknown>>

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

/**
 * The keys are the allowed types. A type that lists format must also bring an object for it, and a
 * new type needs its own case in commandsOf, whose default treats it as a text replacement.
 */
const FIELDS: Readonly<Record<string, readonly string[]>> = {
  'text.replace': ['type', 'expectedText', 'replacement'],
  'text.delete': ['type', 'expectedText'],
  'text.format': ['type', 'expectedText', 'format'],
  'paragraph.format': ['type', 'expectedText', 'format'],
}
const MOST_OPERATIONS = 8

export function suggestionOf({ id, suggestion }: WordComment): CommentSuggestion {
  if (suggestion) return suggestion
  throw invalid(`Comment has no suggestion: ${id}`)
}

/** The edits that a suggestion asks for, with its new status, so that one step of undoing takes back both. */
export function suggestionCommands(document: WordDocument, thread: WordComment): readonly DocxCommand[] {
  const { version, summary, operations, status } = suggestionOf(thread)
  if (status === 'applied') throw invalid('The comment suggestion is already applied.')
  if (version !== 1) throw invalid('Comment suggestion version must be 1.')
  assertString(summary, 'comment suggestion summary', true)
  if (!Array.isArray(operations) || operations.length === 0 || operations.length > MOST_OPERATIONS) {
    throw invalid('Comment suggestions require 1–8 operations.')
  }
  operations.forEach(checkOperation)
  // Operations all get the same range, worked out before any of them runs, so one that alters the
  // text would upset the others. Two formats pass together; a deletion with a format doesn't.
  const changesText = operations.some(({ type }) => type === 'text.replace' || type === 'text.delete')
  if (changesText && operations.length > 1) {
    throw invalid('A text replacement or deletion must be the only operation in a comment suggestion.')
  }
  // Files keep the place in the text alone.
  const range = collectCommentAnchors(document.blocks).get(thread.id)?.range ?? thread.range
  // Reached when there is neither an anchor in the blocks nor a range stored with the thread.
  if (!range) throw new WordEditorError('NotFound', 'Selection paragraph not found.')
  const actual = reviewSelectionText(document, range)
  // Texts have to match exactly: 'ten days' expected and 'ten day' found is a conflict. An
  // operation without expectedText isn't compared.
  for (const { expectedText: expected } of operations) {
    if (expected === undefined || expected === actual) continue
    const message = 'The commented text changed after the suggestion was created.'
    throw new WordEditorError('RevisionConflict', message, { expected, actual, commentId: thread.id })
  }
  // Puts the ends in document order. endIndex is included, so indexes 2 to 4 become slice(2, 5),
  // three paragraphs.
  const { start, end, startIndex, endIndex, paragraphs } = orderSelection(document, range)
  const place = {
    range: { anchor: start, focus: end },
    blockIds: paragraphs.slice(startIndex, endIndex + 1).map(({ id }) => id),
  }
  // The status edit goes into the same list, where canUndoSuggestion later looks for it.
  return [
    ...operations.flatMap((operation) => commandsOf(document, operation, place)),
    { type: 'comment.edit', commentId: thread.id, suggestionStatus: 'applied' },
  ]
}

function checkOperation(operation: Operation, index: number): void {
  const name = `comment suggestion operation ${index}`
  // null has the type 'object' too, hence the second test. Messages count operations from 0.
  const type = typeof operation === 'object' && operation !== null ? operation.type : undefined
  if (typeof type !== 'string') throw invalid(`Comment suggestion operation ${index} is invalid.`)
  const fields = FIELDS[type]
  if (!fields) throw invalid(`Unsupported comment suggestion operation: ${type}.`)
  assertKnownProperties(operation, fields, name)
  assertString(operation.expectedText, `${name} expectedText`, fields.includes('format'))
  if (type === 'text.replace') assertString(operation.replacement, `${name} replacement`)
  const { format } = operation
  if (fields.includes('format') && (typeof format !== 'object' || format === null)) {
    throw invalid(`Comment suggestion operation ${index} format must be an object.`)
  }
}

function commandsOf(
  document: WordDocument,
  { type, replacement, format }: Operation,
  { range, blockIds }: Pick<DocxCommand<'text.delete'>, 'range'> & { readonly blockIds: readonly string[] },
): readonly DocxCommand[] {
  // The casts below rely on checkOperation having passed. A deletion has no replacement, so it
  // ends without an insert, as does a replacement by empty text.
  switch (type) {
    case 'text.format':
      return [{ type, range, format: format as object }]
    case 'paragraph.format':
      return [{ type, blockIds, format: format as object }]
    default: {
      const { commands, at } = textReplacement(document, range)
      return [...commands, ...(replacement ? [{ type: 'text.insert', at, text: replacement as string } as const] : [])]
    }
  }
}
