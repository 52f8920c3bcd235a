/*
 * Builds the commands that editor families have in common: finding one's way, handling temporary
 * resources and transferring content. The discovery and resource commands bring a run function
 * that passes the work to getManifest or to the resources of the call. The transfer commands are
 * given here without run, as descriptions with a shared check for availability. Each builder
 * returns a new array and keeps no state.
 */
import { aiReadCommand, type AiCommand } from './command'
import type { AiManifestRequest } from './family-manifest'
import type { AiManifest } from './manifest'
import type { AiSchemaRecord } from './schema'
import {
  AI_TRANSFER_CAPTURE_COMMAND_TYPE,
  AI_TRANSFER_CAPTURE_DESCRIPTION,
  AI_TRANSFER_CAPTURE_TITLE,
  AI_TRANSFER_INSERT_COMMAND_TYPE,
  AI_TRANSFER_INSERT_DESCRIPTION,
  aiTransferCaptureSchema,
  aiTransferInsertSchema,
} from '../transfer'

/** `context.get` and `manifest.get`, by which a caller finds its way in any family. */
export function discoveryCommands<Context>(
  getManifest: (request: AiManifestRequest) => AiManifest,
): AiCommand<Context>[] {
  // Both filters take 1 to 100 different, non-empty names. An empty list breaks minItems, so a
  // caller who wants no filter leaves the field out.
  const names = (description: string): AiSchemaRecord => ({
    type: 'array',
    minItems: 1,
    maxItems: 100,
    uniqueItems: true,
    items: { type: 'string', minLength: 1 },
    description,
  })
  return [
    aiReadCommand('context.get', {
      title: 'Get context',
      description: 'Read what kind of document this is, its revision and what is selected. Start here.',
      run: (_, { context }) => context,
    }),
    aiReadCommand('manifest.get', {
      title: 'Get manifest',
      description: 'Discover commands. Ask for particular types to get their input schemas.',
      optional: {
        types: names('Exact command type names to include, with their schemas.'),
        groups: names('Command groups to include.'),
        format: { enum: ['signature', 'json-schema'], description: 'How to write the input of asked commands.' },
      },
      // The cast only changes the compile-time type; getManifest receives the request just as run
      // did.
      run: (request) => getManifest(request as AiManifestRequest),
    }),
  ]
}

/** What a caller can do with the temporary resources that answers name. */
export function resourceCommands<Context>(): AiCommand<Context>[] {
  // The type of call is taken from the signature of run, so it follows changes there. NonNullable
  // is needed because run is optional on a command.
  type Run = (handle: string, call: Parameters<NonNullable<AiCommand<Context>['run']>>[1]) => unknown
  // Gives the resource commands the same group, the same required handle and the same first step,
  // so that an entry below states only its own operation.
  const command = (name: string, title: string, description: string, run: Run) =>
    aiReadCommand<Context>(`resource.${name}`, {
      title,
      description,
      group: 'resources',
      required: {
        handle: { type: 'string', minLength: 1, description: 'Handle of a temporary resource, as an answer gave it.' },
      },
      run: async ({ handle }, call) => {
        // Must finish before the operation starts. If it rejects, the command fails here and run
        // is not called, not even for a release.
        await call.resources.hydrate(handle as string)
        return run(handle as string, call)
      },
    })
  return [
    command('get', 'Get resource', 'Describe a temporary resource.', (handle, { resources }) => resources.get(handle)),
    command(
      'materialize',
      'Write resource to a file',
      'Have the host write a temporary resource to a temporary file and answer its path.',
      (handle, { resources, context }) => resources.materialize(handle, context),
    ),
    command(
      'copyToClipboard',
      'Copy resource to the clipboard',
      "Have the host put a temporary resource on the user's clipboard.",
      (handle, { resources, context }) => resources.copyToClipboard(handle, context),
    ),
    command('release', 'Release resource', 'Give up a temporary resource.', (handle, { resources }) =>
      resources.release(handle),
    ),
  ]
}

/**
 * The first argument may be undefined, but unavailable must be given. It is stored uncalled in
 * both commands, so its answer is not fixed while the list is built.
 */
export function transferCommands<Context>(
  {
    adapter,
    insertFields,
    captures,
  }: {
    /**
     * Only looked at for an insert member; nothing is called on it here.
     */
    readonly adapter?: object
    /**
     * Handed to the schema of the insert command; capture is not affected.
     */
    readonly insertFields?: Readonly<Record<string, AiSchemaRecord>>
    /**
     * A sentence added to the capture description after a space. When it is missing or empty, the
     * filter drops it and no space trails.
     */
    readonly captures?: string
  } = {},
  unavailable: () => string | undefined,
): AiCommand<Context>[] {
  // Capture has to stay first, because the return below cuts the list by position.
  const commands: AiCommand<Context>[] = [
    {
      type: AI_TRANSFER_CAPTURE_COMMAND_TYPE,
      title: AI_TRANSFER_CAPTURE_TITLE,
      description: [AI_TRANSFER_CAPTURE_DESCRIPTION, captures].filter(Boolean).join(' '),
      group: 'transfer',
      effect: 'read',
      schema: aiTransferCaptureSchema,
      batchable: false,
      requiresRevision: false,
      unavailable,
    },
    {
      type: AI_TRANSFER_INSERT_COMMAND_TYPE,
      title: 'Insert transferred content',
      description: AI_TRANSFER_INSERT_DESCRIPTION,
      group: 'transfer',
      effect: 'write',
      schema: aiTransferInsertSchema(insertFields),
      batchable: false,
      requiresRevision: true,
      unavailable,
    },
  ]
  // An adapter without insert can only be captured from, so slice keeps the first command alone.
  // Without an adapter both remain. The in operator asks whether the member exists, so an insert
  // set to undefined still counts.
  return adapter && !('insert' in adapter) ? commands.slice(0, 1) : commands
}
