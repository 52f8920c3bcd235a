/*
 * Sets up the command service for a deck: commands for reading, files, editing and pictures, with
 * their schemas, limits and refusals. A write reaches the callback in createPresentationAi, which
 * first turns a picture command into an action and then calls write. That either hands a file
 * mutation to the deck or completes the commands, lets the deck prepare, checks them and applies
 * them in one call. The receipt comes from comparing the document before and after. Whatever fails
 * on the way leaves as an error marked unchanged.
 */
import {
  AiError,
  type AiCommandInput,
  AiCommandService,
  type AiContentTransferStore,
  aiError,
  type AiExecuteOptions,
  type AiResourceOptions,
  type AiSchemaRecord,
  type AiTransferAdapter,
  type AiWriteReceipt,
  type AiCommand,
  markUnchanged,
} from '@/core/ai'
import { visibleSchema } from '@/schema'
import {
  ACTION_SCHEMA_DEFINITIONS,
  EDITOR_ACTION_DIALECT,
  type EditorAction,
  editorActionSchema,
  followingLayout,
  type PptxDeckSelection,
  type PptxDocument,
  type PptxFileMutation,
  type PptxSlide,
} from '../model'
import { ACTION_TEXTS, type OfferedAction } from './action-texts'
import { FIELD_TEXTS } from './field-texts'
import { fileMutationOf, type FileReader, presentationFileCommands, presentationFileWrites } from './file-commands'
import { pictureCommands, resolvePicture, resolverOf } from './host-pictures'
import { inspectSlideLayout, type InspectionOptions } from './inspection'
import { withLinkTargets } from './link-targets'
import { type DeckReader, type PresentationAiContext, presentationReadCommands } from './read-commands'
import { receiptOf } from './receipt'
import {
  HOST_FIELDS,
  READ_ONLY_NOTICE,
  REFUSAL_TEXTS,
  refuseAsked,
  refuseCoveredCells,
  refuseFields,
  refuseVainCommands,
} from './refusals'

export type PresentationAi = AiCommandService<PresentationAiContext>

/** The deck, and how it is changed: an editor or a session without a screen. */
export interface AiDeck {
  /**
   * A change has to give a new document and leave the old one as it was, because write holds on to
   * the earlier one and compares the two for its receipt.
   */
  readonly getDocument: () => PptxDocument
  /**
   * The receipt reads this right after apply or changeFile returns, so the number has to count
   * that change by then.
   */
  readonly getRevision: () => number
  /** Brings what somebody is typing into the deck before the actions come, or refuses them. */
  readonly prepare?: (actions: readonly EditorAction[]) => void
  /** Applies all actions as one step. It fails with the reason when one can't be done. */
  readonly apply: (actions: readonly EditorAction[], options: { readonly actorId?: string }) => unknown
  readonly getHistory?: DeckReader['getHistory']
  readonly getBytes?: FileReader['getBytes']
  readonly readPart?: FileReader['readPart']
  /** Writes or deletes a file of the package, with all edits kept. */
  readonly changeFile?: (mutation: PptxFileMutation, options: { readonly actorId?: string }) => void
}

export interface PresentationAiOptions extends Partial<Pick<DeckReader, 'measure' | 'select' | 'capture'>> {
  readonly isReadOnly: () => boolean
  readonly getDocumentName?: () => string | undefined
  readonly getSelection?: () => PptxDeckSelection | undefined
  /** Puts into the deck what a person has typed so far. */
  readonly takeInTyping?: () => void
  /**
   * Pictures are resolved through these as well: the resolver for picture commands is made from
   * them.
   */
  readonly resourceOptions?: AiResourceOptions
  readonly transfer?: { readonly store: AiContentTransferStore; readonly adapter: AiTransferAdapter<AiCommandInput> }
}

/**
 * The names of commands in this text are plain strings, so renaming a command elsewhere doesn't
 * change them here.
 */
const READING_STRATEGY =
  'Start with document.get: it lists the texts of all slides. slide.get tells what stands on one slide and where, element.get gives everything about one element. slide.render shows a slide as people see it; look at it before and after larger changes, and let layout.inspectSlide find what spills over, overlaps or is hard to read. Lengths are pixels, 96 to an inch, from the upper left corner of the slide; text sizes are points. Colours of the theme are written "theme:accent1". Writes of one call are applied together as one step; give what you add an id to name it in later commands of the same call.'

/**
 * Callers don't see the fields in HOST_FIELDS: they are taken out of the properties, while the
 * rest of the schema stays as it is. An action without properties gets an empty record.
 */
function schemaOf(type: OfferedAction): AiSchemaRecord {
  const { properties = {}, ...schema } = visibleSchema(editorActionSchema(type))
  const offered = Object.entries(properties).filter(([name]) => !HOST_FIELDS.has(name))
  return { ...schema, properties: Object.fromEntries(offered) }
}

/**
 * ACTION_TEXTS decides what is offered: an action without a row there gets no write command here.
 * The key of a row is the type of the action, and its schema is looked up by that type.
 */
const writeCommands = (): AiCommand<PresentationAiContext>[] =>
  Object.entries(ACTION_TEXTS).flatMap(([group, rows]) =>
    Object.entries(rows).map(([type, [title, description]]) => ({
      type,
      title,
      description,
      group,
      effect: 'write' as const,
      batchable: true,
      requiresRevision: true,
      schema: schemaOf(type as OfferedAction),
    })),
  )

/** The commands by which connected applications read and change a presentation. */
export function createPresentationAi(deck: AiDeck, options: PresentationAiOptions): PresentationAi {
  const { isReadOnly, getSelection, getDocumentName, resourceOptions, transfer, measure, select, capture } = options
  // Built anew on each call, so that revision, access and selection are those of the moment.
  const getContext = (): PresentationAiContext => {
    const { id, slides, slideSize } = deck.getDocument()
    const selection = getSelection?.()
    // Gives -1 without a selection, or when the selected slide is gone; then activeSlideIndex is
    // null and activeSlideId is left out. The first slide has index 0, which is why the checks
    // below compare with 0 instead of testing for truth.
    const index = slides.findIndex((slide) => slide.id === selection?.slideId)
    const documentName = getDocumentName?.()
    return {
      version: 1,
      format: 'pptx',
      editorKind: 'pptx',
      access: isReadOnly() ? 'read' : 'readWrite',
      revision: deck.getRevision(),
      documentId: id,
      ...(documentName && { documentName }),
      slideCount: slides.length,
      slideSize,
      activeSlideIndex: index < 0 ? null : index,
      ...(index >= 0 && { activeSlideId: slides[index]!.id }),
      ...(selection && { selection }),
    }
  }
  const resolver = resolverOf(resourceOptions)
  // These functions are taken off the deck and called without it, so they can't rely on `this`.
  const { getDocument: getDeck, getRevision, getHistory, getBytes, readPart } = deck
  // The read commands need this hash, yet they are themselves needed to construct `ai`. The
  // function therefore looks at `ai` only when it is called; a call before the constructor has
  // returned would throw.
  const getManifestHash = () => ai.getCommandManifest().manifestHash
  const ai: PresentationAi = new AiCommandService<PresentationAiContext>({
    version: 4,
    label: 'PPTX editor',
    editorKind: 'pptx',
    readingStrategy: READING_STRATEGY,
    defs: Object.fromEntries(
      Object.entries(ACTION_SCHEMA_DEFINITIONS).map(([name, schema]) => [name, visibleSchema(schema)]),
    ),
    fieldTexts: { family: 'PPTX', texts: FIELD_TEXTS },
    manifestFormat: 'signature',
    commands: [
      ...presentationReadCommands({ getDeck, getManifestHash, getHistory, measure, select, capture }),
      ...presentationFileCommands(getDeck, getRevision, { getBytes, readPart }),
      ...writeCommands(),
      ...presentationFileWrites(deck.changeFile),
      ...pictureCommands(resolver),
    ],
    limits: { maxCommands: 100, maxWriteCommands: 100, maxRequestBytes: 4 * 2 ** 20 },
    texts: REFUSAL_TEXTS,
    readOnlyNotice: READ_ONLY_NOTICE,
    dialect: EDITOR_ACTION_DIALECT,
    refuseAsked,
    joinsAsked: true,
    refuseFields,
    isReadOnly,
    getRevision: deck.getRevision,
    ...(options.takeInTyping && { takeInTyping: options.takeInTyping }),
    getContext,
    async write(commands, execute) {
      const [first] = commands
      // Only the first command is looked at. When it is a picture command, the one action made
      // from it stands for the whole list.
      const isPicture = resolver && first?.type.startsWith('picture.')
      const actions = isPicture ? [await resolvePicture(first!, deck.getDocument(), resolver, getContext())] : commands
      // The document that the receipt starts from is read in here, after the wait for the picture,
      // so edits that people made during the wait don't count as part of this write.
      return write(deck, actions as readonly AiCommandInput[], execute, measure)
    },
    ...(resourceOptions && { resourceOptions }),
    ...(transfer && {
      transfer: {
        ...transfer,
        insertFields: {
          slideId: {
            type: 'string',
            minLength: 1,
            description: 'Slide to insert on; the one on screen when left out.',
          },
          x: { type: 'number', description: 'Left edge in pixels.' },
          y: { type: 'number', description: 'Top edge in pixels.' },
        },
      },
    }),
  })
  return ai
}

/** New slides get a layout as those that people add, so that they have something to fill in. */
function withLayouts({ slides, layouts = [] }: PptxDocument, commands: readonly AiCommandInput[]) {
  // The slide that the next new one follows. With two createSlide commands without index, the
  // first gets the layout that follows the last slide of the deck, and the second the layout that
  // follows the first one's.
  let last: Pick<PptxSlide, 'layoutId'> | undefined = slides.at(-1)
  return commands.map((command) => {
    if (command.type !== 'createSlide') return command
    const { index, layoutId } = command as { readonly index?: number; readonly layoutId?: string }
    // A slide for index 3 follows slides[2]. For index 0, or one beyond the end, nothing is found
    // there and `last` steps in.
    const before = index === undefined ? last : (slides[index - 1] ?? last)
    const chosen = layoutId ?? followingLayout(layouts, before)?.id
    // Without a fitting layout the command goes on as it came, and `last` stays what it was.
    if (chosen === undefined) return command
    last = { layoutId: chosen }
    return { ...command, layoutId: chosen }
  })
}

/** Findings on the slides that a write named or made, for callers who ask for them. */
function diagnosticsOf(
  deck: PptxDocument,
  commands: readonly AiCommandInput[],
  { createdIds = [] }: AiWriteReceipt,
  wanted: unknown,
  measure: DeckReader['measure'],
) {
  const { includeKinds } = wanted as InspectionOptions
  // Commands without a slideId add undefined, and createdIds may name things other than slides;
  // neither matters, as only ids of slides are looked up here. A slide that the write removed is
  // no longer in the deck and gets no findings.
  const touched = new Set([...commands.map(({ slideId }) => slideId), ...createdIds])
  return deck.slides.flatMap(({ id }, index) =>
    touched.has(id) ? [inspectSlideLayout(deck, index, includeKinds ? { includeKinds } : {}, measure)] : [],
  )
}

function write(
  deck: AiDeck,
  commands: readonly AiCommandInput[],
  options: AiExecuteOptions,
  measure: DeckReader['measure'],
): AiWriteReceipt {
  // Read again below once the deck has prepared, so that the receipt doesn't count somebody's
  // typing as work of these commands.
  let before = deck.getDocument()
  const { actorId } = options.executionIdentity ?? {}
  try {
    const facts = actorId === undefined ? {} : { actorId }
    // Only the first command can be a file mutation, so the list must not be empty. Such a write
    // goes round everything in the other branch: link targets, layouts, prepare and both checks.
    const mutation = fileMutationOf(commands[0]!)
    if (mutation) deck.changeFile!(mutation, facts)
    else {
      // The author of a comment is set last and replaces any authorName that the command brought
      // along.
      const actions = (
        withLayouts(before, withLinkTargets(before, commands)) as unknown as readonly EditorAction[]
      ).map((action) =>
        action.type === 'addSlideComment' ? { ...action, authorName: actorId ?? 'AI Assistant' } : action,
      )
      // The order matters: prepare may change the deck, the checks must see the deck with that
      // change, and apply may run only after both have passed.
      deck.prepare?.(actions)
      before = deck.getDocument()
      refuseCoveredCells(before, commands)
      refuseVainCommands(before, commands)
      deck.apply(actions, facts)
    }
  } catch (error) {
    // An AiError keeps its own code; other errors get one from the words of their message.
    const refusal = error instanceof AiError ? error : refusalOf(error)
    // What somebody was typing may have come into the deck before.
    markUnchanged(refusal)
    throw refusal
  }
  // From here on the change is made. This stands outside the try, so that an error in the receipt
  // or the findings isn't marked as unchanged.
  const after = deck.getDocument()
  const receipt = receiptOf(before, after, deck.getRevision(), commands)
  const { diagnostics } = options
  if (!diagnostics) return receipt
  return { ...receipt, diagnostics: diagnosticsOf(after, commands, receipt, diagnostics, measure) }
}

/** The first words that a refusal contains tell what kind it is. */
const CODES = [
  [/read-only|readonly/i, 'ReadOnly'],
  [/\bdenied\b|not authorized|permission/i, 'PermissionDenied'],
  [/exceeds|too large|maximum|budget/i, 'LimitExceeded'],
  [/not (?:available|supported|enabled)|unsupported/i, 'NotSupported'],
] as const

/**
 * The rows of CODES are tried in order and the first match wins: "exceeds the supported size"
 * gives LimitExceeded, and "maximum not supported" does too, since that row comes before
 * NotSupported. A message that matches none gives InvalidArgument.
 */
function refusalOf(error: unknown): Error {
  const message = error instanceof Error ? error.message : String(error)
  const code = CODES.find(([words]) => words.test(message))?.[1] ?? 'InvalidArgument'
  const { details } = error as { readonly details?: { readonly actionIndex?: number } }
  // The number of the failed action is passed on as that of the command, so the steps that turn
  // commands into actions have to keep their count and order. 0 is a valid number, hence the test
  // for undefined.
  const commandIndex = details?.actionIndex
  return aiError(code, message, { ...(commandIndex !== undefined && { commandIndex }), cause: error })
}
