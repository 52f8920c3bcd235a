/*
 * Puts a check in front of the controller, so that an intent is asserted before it is passed on.
 * The port takes finished intents. The adapter wraps such a port for callers with bare commands
 * and resolves the capabilities of each command first. Both hand back what the controller returns.
 */
import {
  assertSemanticWriteIntent,
  type CertificationOptions,
  resolveWriteCapabilities,
  type SemanticWriteIntent,
} from './capability'
import type { DocxCommand } from './command'

/** What takes writes in the end: the editor's controller. */
export interface SemanticWriteTarget<Options, Result> {
  dispatchSemanticIntent(intent: SemanticWriteIntent, options?: Options): Result
  dispatchSemanticIntents(intents: readonly SemanticWriteIntent[], options?: Options): Result
}

export interface SemanticWritePort<Options, Result> {
  dispatch(intent: SemanticWriteIntent, options?: Options): Result
  /** Checks all before it dispatches any. */
  dispatchMany(intents: readonly SemanticWriteIntent[], options?: Options): Result
}

export function createSemanticWritePort<Options, Result>(
  controller: SemanticWriteTarget<Options, Result>,
  certification?: CertificationOptions,
): SemanticWritePort<Options, Result> {
  return {
    dispatch(intent, options) {
      assertSemanticWriteIntent(intent, certification)
      return controller.dispatchSemanticIntent(intent, options)
    },
    dispatchMany(intents, options) {
      // A separate loop ahead of the dispatch: if the third intent fails its assertion, the first
      // two have not reached the controller either.
      for (const intent of intents) assertSemanticWriteIntent(intent, certification)
      // The batch goes over in one call, even when it is empty.
      return controller.dispatchSemanticIntents(intents, options)
    },
  }
}

export type LegacyAdapterMode = 'legacy-command-adapter' | 'allow-capability-debt'
/**
 * `satisfies` rejects a misspelt mode but does not notice a missing one, so a new mode has to be
 * added here by hand.
 */
const MODES: readonly string[] = ['legacy-command-adapter', 'allow-capability-debt'] satisfies LegacyAdapterMode[]

interface InsertingTarget<Options, Result, Insertion, Inserted> extends SemanticWriteTarget<Options, Result> {
  insertDocument(
    document: unknown,
    insertion: Insertion | undefined,
    dispatch: (command: DocxCommand, options?: Options) => Result,
  ): Inserted
}

/** For callers that hold commands only: works out the capabilities of each. */
export function createLegacyCommandAdapter<Options, Result, Insertion, Inserted>(
  controller: InsertingTarget<Options, Result, Insertion, Inserted>,
  { mode = 'legacy-command-adapter' }: { readonly mode?: LegacyAdapterMode } = {},
) {
  // Types are gone at run time, so the mode is tested again. The default replaces only undefined;
  // null ends up here and throws.
  if (!MODES.includes(mode)) throw new Error(`Unsupported DOCX legacy-command adapter mode: ${String(mode)}`)
  const port = createSemanticWritePort(controller)
  // A constant of its own because `insertDocument` passes it on as a callback.
  const dispatchCommand = (command: DocxCommand, options?: Options) =>
    port.dispatch(resolveWriteCapabilities(command), options)
  return {
    mode,
    ...port,
    dispatchCommand,
    dispatchCommands: (commands: readonly DocxCommand[], options?: Options) =>
      port.dispatchMany(
        commands.map((command) => resolveWriteCapabilities(command)),
        options,
      ),
    // The document goes to the controller as it is; commands sent through the callback take the
    // checked path of the port.
    insertDocument: (document: unknown, insertion?: Insertion) =>
      controller.insertDocument(document, insertion, dispatchCommand),
  }
}
