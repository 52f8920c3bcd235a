/*
 * Runs batches of AI commands against one Markdown session and turns the outcome, or the failure,
 * into an answer that fits a byte budget. A batch goes from executeCommands, which checks the
 * revision and delivers the answer, to executeUnbounded, which sends it down one of three paths:
 * writes, a lone transfer command, or reads in their order. While a person types, writes are first
 * previewed and refused if they would take the letters before the caret. Typing is known from a
 * subscription to the session, which notes the time of changes with origin user.
 */
import {
  AI_TRANSFER_CAPTURE_COMMAND_TYPE,
  AI_TRANSFER_INSERT_COMMAND_TYPE,
  assertAiDeliveryBudget,
  deliverAiResponse,
  markUnchanged,
  PERSON_WRITING_PAUSE,
  personWritingConflict,
  projectAiError,
  runAiTransferCapture,
  runAiTransferInsert,
  type AiContentTransferStore,
  type AiErrorFactory,
  type AiJsonStore,
  type AiTransferAdapter,
} from '@/core/ai'
import { isWithinWord } from '@/text/scripts'
import {
  assertMarkdownRevision,
  checkMarkdownBatch,
  checkMarkdownFields,
  checkMarkdownWrites,
  clampRange,
  invalidArgument,
  markdownManifest,
  markdownReadResult,
  markdownWriteResult,
  MarkdownEditorError,
  readContext,
  readMarkdown,
  validateMarkdownReadCommand,
  type ApplyAnswer,
  type ApplyOptions,
  type MarkdownAction,
  type MarkdownManifest,
  type MarkdownManifestRequest,
  type MarkdownReadCommand,
  type SourceRange,
} from '../model'
import type { MarkdownEditorSession } from '../session/session'

/** Shows a place in a mounted view; answers whether it could. */
export type RevealMarkdown = (
  locator: { readonly range: SourceRange },
  highlights: readonly unknown[],
) => boolean | Promise<boolean>

export interface MarkdownAiOptions {
  /** Default budget of `context.get` and `document.get`. */
  readonly maxCharacters?: number
  /** Largest answer in bytes; 32768. */
  readonly maxResponseBytes?: number
  /**
   * Takes answers that exceed the byte budget; without it, such an answer fails instead of being
   * stored.
   */
  readonly responseDelivery?: AiJsonStore
  readonly reveal?: RevealMarkdown
  /** Whether people write on a page, which is made anew when the text is changed elsewhere: it waits until they pause. */
  readonly isPageShown?: () => boolean
  /** Whether a person composes letters by an input method, which ends when their line is changed elsewhere. */
  readonly isComposing?: () => boolean
  readonly transfer?: { readonly store: AiContentTransferStore; readonly adapter: AiTransferAdapter }
}

/**
 * The revision is unknown in type because it comes straight from the caller and is checked only
 * during execution.
 */
export interface MarkdownExecuteOptions {
  readonly baseRevision?: unknown
}

/**
 * Failures are thrown, so success has no other value than true. The revision is the one after the
 * commands, and noop tells that they left the document as it was.
 */
interface MarkdownResult {
  readonly success: true
  readonly revision: number
  readonly noop: boolean
  readonly values: readonly unknown[]
}

const defaultResponseBytes = 32_768
const readOnlyMessage = 'This Markdown session is read-only.'

/**
 * Lets the shared AI helpers throw Markdown's own error class, with the index of the failing
 * command among the details.
 */
const codedError: AiErrorFactory = (code, message, { details, commandIndex } = {}) =>
  new MarkdownEditorError(code, message, { ...(details as object | undefined), commandIndex })

/** The AI commands of one Markdown session. */
export class MarkdownAiCommandService {
  private readonly session: MarkdownEditorSession
  private readonly options: MarkdownAiOptions
  /**
   * Minus infinity makes the time since the last typing infinite, so a session nobody has typed in
   * doesn't count as being written in.
   */
  private lastTyped = -Infinity

  constructor(session: MarkdownEditorSession, options: MarkdownAiOptions = {}) {
    this.session = session
    this.options = options
    session.subscribe(({ origin }) => {
      // Changes made through apply carry the origin ai and must not count here, or an
      // application's own write would block its next one. A monotonic clock is used because the
      // device's time may be set back or forward.
      if (origin === 'user') this.lastTyped = performance.now()
    })
  }

  getManifest(request?: MarkdownManifestRequest): MarkdownManifest {
    return markdownManifest(this.abilities(), request)
  }

  getContext(command: Partial<MarkdownReadCommand> = {}) {
    return readContext(this.withBudget(command), this.source())
  }

  getDocument() {
    return this.session.getDocument()
  }

  getSelection() {
    return this.session.getSelection()
  }

  /**
   * The origin comes after the caller's options, so they can't pass an application's change off as
   * a person's.
   */
  apply(actions: MarkdownAction | readonly MarkdownAction[], options: ApplyOptions = {}): ApplyAnswer {
    return this.session.apply(actions, { ...options, origin: 'ai', isBesideTyping: this.isPersonTyping })
  }

  preview(actions: MarkdownAction | readonly MarkdownAction[], options: ApplyOptions = {}): ApplyAnswer {
    return this.session.preview(actions, { ...options, origin: 'ai' })
  }

  /** The answer within the budget, or a record of where the whole of it is kept. */
  async executeCommands(commands: unknown, options: MarkdownExecuteOptions = {}): Promise<unknown> {
    const { maxResponseBytes: maxBytes = defaultResponseBytes, responseDelivery: delivery } = this.options
    // Taken before anything is awaited, to tell in the catch below whether the document has
    // changed meanwhile.
    const { revision: before } = this.session.getDocument()
    try {
      // Stands inside the try so that a bad budget is reported in the same form as other failures.
      assertAiDeliveryBudget(maxBytes)
      await this.session.ready()
      assertMarkdownRevision(options.baseRevision, this.session.getDocument().revision)
      const result = await this.executeUnbounded(commands, options)
      // If the full result is too large, the summary keeps the revision and noop but no values.
      // The committed flag tells the delivery that a write has already happened and can't be taken
      // for a failed one.
      const { revision, noop } = result
      return await deliverAiResponse(result, {
        maxBytes,
        summary: { success: true, revision, noop, values: [] },
        committed: !noop,
        ...(delivery && { store: (blob) => delivery.store(blob), readHint: delivery.readHint }),
      })
    } catch (error) {
      // A write may succeed and its answer still fail to be delivered, so the error is marked as
      // unchanged only while the revision is the old one.
      if (this.session.getDocument().revision === before) markUnchanged(error)
      throw await projectAiError(error, { maxBytes, delivery })
    }
  }

  execute(commands: unknown, options?: MarkdownExecuteOptions): Promise<unknown> {
    return this.executeCommands(commands, options)
  }

  async executeUnbounded(input: unknown, { baseRevision }: MarkdownExecuteOptions = {}): Promise<MarkdownResult> {
    // Awaited here too, since this method can be called without executeCommands.
    await this.session.ready()
    const commands: readonly unknown[] = Array.isArray(input) ? input : [input]
    const effect = checkMarkdownBatch(commands)
    // From here to the end of the write branch nothing is awaited. The revision that was checked
    // and the caret that was examined are therefore the ones the actions meet; an await in between
    // would let a person type after the check.
    const { revision } = this.session.getDocument()
    if (effect === 'write') {
      const readonly = this.session.isReadonly()
      const actions = checkMarkdownWrites(commands, baseRevision, { revision, readonly })
      this.assertTypingStays(actions)
      const answer = this.apply(actions, { expectedRevision: baseRevision as number })
      return markdownWriteResult(answer, revision)
    }
    const transferred = await this.runTransfer(commands, { baseRevision })
    if (transferred) return transferred
    const values: unknown[] = []
    // The whole batch is validated before the first read runs, so a bad command at the end leaves
    // no reveal half done. Reads then run one after another, and the values keep the order of the
    // commands.
    for (const command of commands.map(validateMarkdownReadCommand)) values.push(await this.executeRead(command))
    return markdownReadResult(values, this.session.getDocument().revision)
  }

  /** The answer to a transfer command; nothing when there is none among the commands. */
  async runTransfer(
    commands: readonly unknown[],
    { baseRevision }: MarkdownExecuteOptions = {},
  ): Promise<MarkdownResult | undefined> {
    // The commands are not validated yet, so an entry may be null or have no type.
    const commandIndex = commands.findIndex((candidate) => isTransfer((candidate as { type?: unknown } | null)?.type))
    if (commandIndex < 0) return undefined
    const command = commands[commandIndex] as MarkdownReadCommand
    const { revision } = this.session.getDocument()
    if (commands.length > 1) throw invalidArgument(`${command.type} must be called alone.`, { commandIndex })
    const { transfer } = this.options
    if (!transfer) {
      throw new MarkdownEditorError('NotSupported', 'The host has not configured shared content-transfer storage.')
    }
    const run = { ...transfer, editorKind: 'markdown', error: codedError, commandIndex }
    if (command.type === AI_TRANSFER_CAPTURE_COMMAND_TYPE) {
      const message = `content.transfer.capture must carry the current revision; the document is at ${revision}.`
      // A capture carries the revision in the command itself, whereas an insert is checked against
      // the base revision of the whole call.
      assertTransferRevision(command.baseRevision, revision, message)
      checkMarkdownFields(command)
      const value = await runAiTransferCapture(run, this.getContext(), revision)
      return { success: true, revision, noop: true, values: [value] }
    }
    if (this.session.isReadonly()) throw new MarkdownEditorError('ReadOnly', readOnlyMessage)
    if (typeof command.handle !== 'string' || !command.handle) {
      throw invalidArgument('content.transfer.insert requires the opaque handle returned by capture.')
    }
    assertTransferRevision(baseRevision, revision, `content.transfer.insert requires baseRevision ${revision}.`)
    checkMarkdownFields(command)
    const value = await runAiTransferInsert(run, this.getContext(), command.handle, undefined)
    // The adapter decides whether it inserts anything, so the revision, not the call, tells
    // whether the document changed.
    const after = this.session.getDocument().revision
    return { success: true, revision: after, noop: after === revision, values: [value] }
  }

  async executeRead(command: MarkdownReadCommand): Promise<unknown> {
    if (command.type !== 'view.reveal') return readMarkdown(this.withBudget(command), this.source())
    const { reveal } = this.options
    if (!reveal) throw invalidArgument('Markdown view.reveal is unavailable without a mounted editor or viewer.')
    const { locator, highlights = [] } = command as unknown as {
      readonly locator: { readonly range: SourceRange }
      readonly highlights?: readonly unknown[]
    }
    // Offsets past the end are pulled back: 1 to 99 in a text of three characters becomes 1 to 3.
    // The answer names this range, not the one asked for.
    const range = clampRange(locator.range, this.session.getDocument().length)
    const place = { ...locator, range }
    return { revealed: await reveal(place, highlights), location: { locator: place, highlights } }
  }

  private get isPersonTyping(): boolean {
    // Composing counts for as long as it lasts, even when no change has reached the session for
    // longer than the pause.
    return this.options.isComposing?.() === true || performance.now() - this.lastTyped <= PERSON_WRITING_PAUSE
  }

  /** Fails when the actions would take away the letters after which a person goes on typing. */
  private assertTypingStays(actions: readonly MarkdownAction[]): void {
    if (!this.isPersonTyping) return
    // Comparing letters is no help with a page, since it is rebuilt whatever the change, so any
    // write has to wait.
    if (this.options.isPageShown?.()) throw personWritingConflict(codedError, { isWhole: true })
    const before = this.session.getDocument().content
    // The preview gives the text and the caret as they would be after the write and leaves the
    // session alone.
    const after = this.preview(actions)
    const places = [this.session.getSelection().end, after.selection.end] as const
    const { content } = after.document
    // While a person composes, the line must stay the same on both sides of the caret. Text put at
    // the start of that line fails here; text put into an earlier line passes.
    const isLineKept = !this.options.isComposing?.() || lineAround(before, places[0]) === lineAround(content, places[1])
    if (!isLineKept || !canWriteOn(before, content, places)) throw personWritingConflict(codedError)
  }

  private abilities() {
    const { reveal, transfer } = this.options
    return { readonly: this.session.isReadonly(), reveal: !!reveal, transfer: !!transfer }
  }

  private source() {
    return {
      document: this.session.getDocument(),
      selection: this.session.getSelection(),
      abilities: this.abilities(),
    }
  }

  /**
   * A limit given in the command wins over the one from the options; with neither, the command
   * goes on unchanged.
   */
  private withBudget<Command extends Partial<MarkdownReadCommand>>(command: Command): Command {
    const { maxCharacters } = this.options
    return maxCharacters === undefined || command.maxCharacters !== undefined ? command : { ...command, maxCharacters }
  }
}

/**
 * The line that contains the place, without its line breaks: the part after the last break before
 * it, joined to the part up to the next one.
 */
const lineAround = (text: string, place: number): string =>
  text
    .slice(0, place)
    .split(/[\r\n]/)
    .at(-1)! + /^[^\r\n]*/.exec(text.slice(place))![0]

/**
 * Whether somebody whose caret has moved from one place to the other finds the same letters before it: those of their line,
 * as many as tell. The first letter of a sentence may not have become one of another word.
 */
function canWriteOn(before: string, after: string, [place, placeAfter]: readonly [number, number]): boolean {
  // Up to 12 characters before the caret, and the line break before them if the line is that
  // short. For a line ending in The wall is old this gives the 12 characters of wall is old with
  // the space before it; for a line with just T it gives the break and T, so that a T in the
  // middle of a line doesn't match.
  const written = /[\r\n]?[^\r\n]{0,12}$/.exec(before.slice(Math.max(0, place - 13), place))![0]
  const start = placeAfter - written.length
  // A negative start must be caught first, because slice would count it from the end of the text.
  if (start < 0 || after.slice(start, placeAfter) !== written) return false
  // A place that was not inside a word may not come to lie inside one. With T typed alone, the T
  // of To matches in its letters, but the caret would then stand between T and o. It is checked at
  // both ends of the compared letters.
  const goesOn = (old: number, now: number) => isWithinWord(before, old) || !isWithinWord(after, now)
  return goesOn(place - written.length, start) && goesOn(place, placeAfter)
}

function isTransfer(type: unknown): boolean {
  return type === AI_TRANSFER_CAPTURE_COMMAND_TYPE || type === AI_TRANSFER_INSERT_COMMAND_TYPE
}

function assertTransferRevision(baseRevision: unknown, revision: number, message: string): void {
  // The comparison is strict, so the string 0 conflicts with revision 0. Leaving the revision out
  // is a wrong call, while any other value counts as a conflict.
  if (baseRevision === revision) return
  const isMissing = baseRevision === undefined || baseRevision === null
  throw new MarkdownEditorError(isMissing ? 'InvalidArgument' : 'RevisionConflict', message)
}
