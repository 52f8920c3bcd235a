/*
 * Checks batches of image commands that come from outside and works out the state after a write.
 * checkImageBatch goes from the batch's shape to each command's schema, then to rules between
 * commands, and last to access and revision. It changes nothing, so a refused batch leaves no
 * trace. applyImageCommand checks nothing itself and expects commands that have passed.
 */
import { assertAiBaseRevision, assertAiBatchShape, validateAiSchemaValue } from '@/core/ai'
import { findImageCommand, type ImageCommandDescriptor } from './commands'
import { ImageError } from './error'
import { defaultImageState, type ImageEditState, type PartialImageState } from './state'

export type ImageWriteCommand =
  | { readonly type: 'image.crop.set'; readonly crop: ImageEditState['crop'] }
  | { readonly type: 'image.adjustments.set'; readonly adjustments: Partial<ImageEditState['adjustments']> }
  | { readonly type: 'image.rotation.set'; readonly rotation: number }
  | { readonly type: 'image.flip.set'; readonly flipHorizontal?: boolean; readonly flipVertical?: boolean }
  | ({ readonly type: 'image.output.set' } & Partial<Pick<ImageEditState, 'format' | 'quality' | 'maxDimension'>>)
  | { readonly type: 'image.state.reset' }

export interface CheckedImageBatch {
  readonly commands: readonly { readonly type: string }[]
  readonly effect: 'read' | 'write'
}

const maxCommands = 20

/**
 * An index of 0 is kept, as only undefined counts as not given. The details are spread first, so
 * an index or path given by name wins over one inside them.
 */
const imageError = (
  code: string,
  message: string,
  options: { commandIndex?: number; path?: string; details?: unknown } = {},
) => {
  const { commandIndex, path, details } = options
  return new ImageError(code, message, {
    ...(details as object | undefined),
    ...(commandIndex !== undefined && { commandIndex }),
    ...(path !== undefined && { path }),
  })
}

/** Refuses a batch that can't run here and now; answers whether it writes. */
export function checkImageBatch(
  input: unknown,
  baseRevision: unknown,
  { revision, readonly }: { readonly revision: number; readonly readonly: boolean },
): CheckedImageBatch {
  // A single command may come without an array and is treated as a batch of one.
  const commands = (Array.isArray(input) ? input : [input]) as readonly { readonly type: string }[]
  assertAiBatchShape(commands, { error: imageError, limits: { maxCommands } })
  const rows = commands.map((command, commandIndex): ImageCommandDescriptor => {
    const path = `commands[${commandIndex}]`
    const row = findImageCommand(command?.type)
    if (!row) {
      throw imageError('InvalidArgument', `Unknown image command type: ${String(command?.type)}.`, {
        commandIndex,
        path: `${path}.type`,
      })
    }
    // Runs only after the type is known, because each command has its own schema. The violation's
    // path starts with the command's place, such as commands[1].
    const violation = validateAiSchemaValue(command, row.inputSchema, path)
    if (violation) throw imageError('InvalidArgument', violation.message, { commandIndex, path: violation.path })
    return row
  })
  // Only view.fit is marked so. After context.get in a batch it is refused with index 1, but by
  // itself it passes.
  const alone = rows.findIndex(({ batchable }) => !batchable)
  if (alone >= 0 && rows.length > 1) {
    throw imageError('InvalidArgument', `${rows[alone]!.type} must be called alone.`, { commandIndex: alone })
  }
  // All commands must share one effect, so the whole batch can be answered as either read or
  // write.
  const effects = new Set(rows.map(({ effect }) => effect))
  if (effects.size > 1) {
    throw imageError('InvalidArgument', 'Read and write commands must be executed in separate calls.')
  }
  const isWrite = effects.has('write')
  if (isWrite && readonly) throw imageError('ReadOnly', 'This image is read-only.')
  // Reads may leave the base revision out; writes must name the one they were planned on.
  assertAiBaseRevision(baseRevision, revision, { error: imageError, required: isWrite })
  return { commands, effect: isWrite ? 'write' : 'read' }
}

/** The state after one command. */
export function applyImageCommand(state: ImageEditState, command: ImageWriteCommand): ImageEditState {
  if (command.type === 'image.state.reset') return defaultImageState()
  // The type is split off so that it doesn't end up in the state.
  const { type, ...fields } = command
  // The patch holds just the fields the command names, so the spread below leaves the others as
  // they were. Adjustments are merged one level deeper: with brightness at 0.2, setting contrast
  // to 0.1 keeps both. A crop is replaced as a whole.
  const patch = fields as PartialImageState
  return defaultImageState({
    ...state,
    ...patch,
    adjustments: { ...state.adjustments, ...patch.adjustments },
    crop: type === 'image.crop.set' ? command.crop : state.crop,
  })
}
