import {
  type AiCommandInput,
  AiCommandService,
  aiError,
  type AiContentTransferStore,
  type AiExecuteOptions,
  type AiResourceOptions,
  type AiTransferAdapter,
  type AiWriteReceipt,
} from '@/core/ai'
import { type DocxCommand, findParagraph, paragraphText, walkBlocks, type WordDocument } from '@/word/model'
import type { WordEditorController } from '../session'
import { wordReadCommands } from './read-commands'
import { definitions } from './schemas'
import { wordWriteCommands } from './write-commands'

const readingStrategy =
  'document.text.get is the command for "read the document": it returns the body, a block range, or one heading\'s section as blocks of text, and reports a nextCursor to continue from. document.structure.get gives the logical outline when you need the shape before the words, and block.get reads named blocks by blockId. text.find locates wording across the body, headers and footers without reading all of it; a body match carries the blockId block.get accepts, and a header or footer match carries the part headerFooter.text.replace takes. Commands marked paged answer one page at a time: when an answer reports truncated, continue from the nextCursor or nextFrom it returns instead of assuming you have seen the whole document. context.get answers about the document rather than reading it — revision, access, outline, layout — and returns further structures only when you name them in include.'

const longestInsertion = 100_000

export interface WordAiOptions {
  readonly controller: WordEditorController
  readonly isReadOnly: () => boolean
  readonly resourceOptions?: AiResourceOptions
  /** Shows a block on screen. */
  readonly reveal?: (blockId: string) => unknown
  readonly transfer?: { readonly store: AiContentTransferStore; readonly adapter: AiTransferAdapter<AiCommandInput> }
}

interface WordAiContext {
  readonly version: 3
  readonly format: 'docx'
  readonly editorKind: 'docx'
  readonly revision: number
  readonly mode: 'edit' | 'readonly'
  readonly access: 'read' | 'readWrite'
  readonly dirty: boolean
  readonly documentName?: string
}

export type WordAi = AiCommandService<WordAiContext>

/** The commands by which connected applications read and change a Word document. */
export function createWordAi({ controller, isReadOnly, resourceOptions, reveal, transfer }: WordAiOptions): WordAi {
  const getContext = (): WordAiContext => {
    const { revision, mode, dirty, document } = controller.getSnapshot()
    const { documentName } = document.metadata
    return {
      version: 3,
      format: 'docx',
      editorKind: 'docx',
      revision,
      mode,
      access: isReadOnly() ? 'read' : 'readWrite',
      dirty,
      ...(documentName && { documentName }),
    }
  }
  return new AiCommandService<WordAiContext>({
    version: 4,
    label: 'Word',
    editorKind: 'docx',
    readingStrategy,
    defs: definitions,
    commands: [...wordReadCommands<WordAiContext>(controller, reveal), ...wordWriteCommands],
    limits: { maxCommands: 100, maxWriteCommands: 100, maxRequestBytes: 4 * 2 ** 20 },
    isReadOnly,
    getRevision: () => controller.getRevision(),
    getContext,
    write: (commands, options) => write(controller, commands, options),
    ...(resourceOptions && { resourceOptions }),
    ...(transfer && { transfer }),
  })
}

/** A paragraph's text is replaced within its format; the other commands are the document's own. */
function expand(document: WordDocument, command: AiCommandInput, index: number): readonly DocxCommand[] {
  if (command.type !== 'paragraph.setText') return [command as unknown as DocxCommand]
  const { blockId, text } = command as unknown as { readonly blockId: string; readonly text: string }
  const paragraph = findParagraph(document, blockId)
  if (!paragraph) {
    throw aiError('InvalidArgument', `Unknown paragraph: ${blockId}.`, {
      commandIndex: index,
      path: `commands[${index}].blockId`,
    })
  }
  const { length } = paragraphText(paragraph)
  const at = { blockId, offset: 0 }
  // What is new goes behind the first letter's place, so that it takes over the letters' format.
  return [
    ...(text ? [{ type: 'text.insert', at: { blockId, offset: length }, text } as const] : []),
    ...(length ? [{ type: 'text.delete', range: { anchor: at, focus: { blockId, offset: length } } } as const] : []),
  ]
}

const idsOf = (document: WordDocument): ReadonlySet<string> => {
  const ids = new Set<string>()
  walkBlocks(document.blocks, ({ id }) => void ids.add(id))
  return ids
}

function write(
  controller: WordEditorController,
  commands: readonly AiCommandInput[],
  { baseRevision, executionIdentity }: AiExecuteOptions,
): AiWriteReceipt {
  const inserted = commands.reduce((sum, { text }) => sum + (typeof text === 'string' ? text.length : 0), 0)
  if (inserted > longestInsertion) {
    throw aiError(
      'LimitExceeded',
      `The commands insert ${inserted} characters; ${longestInsertion} are possible at once.`,
    )
  }
  const step = commands.find(({ type }) => type === 'history.undo' || type === 'history.redo')
  if (step && commands.length > 1) throw aiError('InvalidArgument', `${step.type} must be called alone.`)
  const before = controller.getDocument()
  const revision = controller.getRevision()
  if (step) {
    const { affectedNodeIds } = step.type === 'history.undo' ? controller.undo() : controller.redo()
    return {
      revision: controller.getRevision(),
      noop: controller.getRevision() === revision,
      affectedIds: affectedNodeIds,
    }
  }
  const transaction = controller.transact(
    commands.flatMap((command, index) => expand(before, command, index)),
    {
      source: 'ai',
      baseRevision: baseRevision as number,
      ...(executionIdentity && { actorId: executionIdentity.actorId }),
    },
  )
  const [old, now] = [idsOf(before), idsOf(controller.getDocument())]
  return {
    revision: transaction.revision,
    noop: transaction.revision === revision,
    createdIds: [...now].filter((id) => !old.has(id)),
    affectedIds: transaction.affectedNodeIds,
    deletedIds: [...old].filter((id) => !now.has(id)),
  }
}
