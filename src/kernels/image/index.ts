/*
 * Holds one picture's bytes together with a linear history of edit states, and answers requests
 * against them. `open` replaces the picture and starts the history anew. `execute` has a batch
 * checked by the model first, then either folds its writes into one new state or looks up each
 * read in a table. `revision` rises with each write that changes something and with each undo or
 * redo, so a caller can tell that what it knows is out of date. All of it lives in the closure, so
 * kernels share nothing with one another.
 */
import {
  applyImageCommand,
  checkImageBatch,
  defaultImageState,
  ImageError,
  imageManifest,
  imageOutputSize,
  imageStateHasEdits,
  imageStateKey,
  isVectorImageType,
  readImageSize,
  sniffEditableImageType,
  type ImageEditState,
  type ImageManifestRequest,
  type ImageSize,
  type ImageWriteCommand,
  type PartialImageState,
} from '@/image/model'
import { defineKernel } from '@/kernels/frame'

interface RestoreRequest {
  readonly state?: PartialImageState
  readonly revision?: number
  readonly readonly?: boolean
}

interface ExecuteRequest {
  readonly commands: unknown
  readonly baseRevision?: unknown
}

/** One picture: what has been decided about it, the history of that, and what AI applications ask. It paints nothing. */
export const createKernel = defineKernel(() => {
  let documentName = 'Image'
  let readonly = false
  let bytes = new Uint8Array()
  let mimeType = ''
  let sourceSize: ImageSize = { width: 1, height: 1 }
  let revision = 0
  // Holds at least one state, with `index` inside it. `state()` relies on that.
  let states: readonly ImageEditState[] = [defaultImageState()]
  let index = 0

  const state = () => states[index]!
  const canUndo = () => index > 0
  const canRedo = () => index < states.length - 1
  const sizes = () => ({ sourceSize, outputSize: imageOutputSize(sourceSize, state()) })
  const vectorFacts = () => ({ vectorMode: isVectorImageType(mimeType), textRunCount: 0 })
  // Undo counts the revision up as well: a write gives 1, undoing it gives 2, so going back never
  // brings back an old number.
  const step = (by: 1 | -1) => {
    if (readonly || !(by > 0 ? canRedo() : canUndo())) return false
    index += by
    revision++
    return true
  }

  // Functions, so that each read sees the state at the time of the call.
  const reads: Readonly<Record<string, () => unknown>> = {
    'context.get': () => ({
      version: 1,
      format: 'image',
      editorKind: 'image',
      documentName,
      mimeType,
      revision,
      access: readonly ? 'read' : 'readWrite',
      manifestHash: imageManifest(readonly).manifestHash,
      ...sizes(),
      history: { canUndo: canUndo(), canRedo: canRedo() },
      ...vectorFacts(),
    }),
    'image.get': () => ({ ...sizes(), state: state(), ...vectorFacts() }),
    'history.get': () => ({ revision, canUndo: canUndo(), canRedo: canRedo() }),
    'view.fit': () => ({ fitted: true }),
  }

  /** A batch of writes is one step, or none when nothing changes by it. */
  const write = (commands: readonly ImageWriteCommand[]) => {
    const next = commands.reduce(applyImageCommand, state())
    // Compared by key rather than by identity, so setting a value that is already set makes no
    // step.
    const wrote = imageStateKey(next) !== imageStateKey(state())
    if (wrote) {
      // Drops what could still be redone: with three states and `index` 1, the third gives way to
      // the new one.
      states = [...states.slice(0, index + 1), next]
      index++
      revision++
    }
    // Taken after the step, so each command of the batch is answered with the final state, not
    // with its own share.
    const value = { state: state(), outputSize: sizes().outputSize }
    return {
      wrote,
      noop: !wrote,
      values: commands.map(() => value),
      affectedIds: wrote ? ['image'] : [],
      effects: wrote ? commands.map(({ type }, commandIndex) => ({ commandIndex, type, count: 1 })) : [],
    }
  }

  return {
    open(source) {
      const type = sniffEditableImageType(source)
      if (!type) {
        throw new ImageError('UnsupportedFormat', 'Only PNG, JPEG, WebP, EMF, and WMF images can be edited.')
      }
      // Assigned before the rest: if reading the size throws, the earlier picture stays whole.
      sourceSize = readImageSize(source)
      bytes = source
      mimeType = type
      // Name and read-only mode aren't reset here, so `configure` may come before `open`.
      revision = index = 0
      states = [defaultImageState()]
      return { ...sourceSize, mimeType }
    },
    save() {
      // Looks at the current state only. Once all edits are undone, the bytes go out as they came
      // in.
      if (imageStateHasEdits(state())) {
        throw new ImageError('NotSupported', 'Edited pictures are rendered by the image pipeline.')
      }
      return bytes
    },
    requests: {
      configure(request: { readonly name?: string; readonly readonly?: boolean }) {
        // A field left out falls back to its default here, whereas `restoreSession` keeps the
        // present value.
        documentName = request.name ?? 'Image'
        readonly = request.readonly ?? false
      },
      sourceSize: () => sourceSize,
      state: () => ({ state: state() }),
      status: () => ({ revision, canUndo: canUndo(), canRedo: canRedo() }),
      restoreSession(request: RestoreRequest) {
        // Only one state comes back, so nothing can be undone right after.
        states = [defaultImageState(request.state)]
        index = 0
        revision = request.revision ?? revision
        readonly = request.readonly ?? readonly
      },
      readonly({ value }: { readonly value: boolean }) {
        readonly = value
      },
      undo: () => step(-1),
      redo: () => step(1),
      manifest: ({ request }: { readonly request?: ImageManifestRequest }) => imageManifest(readonly, request),
      execute({ commands: input, baseRevision }: ExecuteRequest) {
        // Throws before anything has changed. `effect` holds for the whole batch.
        const { commands, effect } = checkImageBatch(input, baseRevision, { revision, readonly })
        const answer =
          effect === 'write'
            ? write(commands as readonly ImageWriteCommand[])
            : {
                wrote: false,
                noop: true,
                values: commands.map(({ type }) => reads[type]!()),
                affectedIds: [],
                effects: [],
              }
        // `revision` is read after the write, so the caller gets the number to base its next write
        // on.
        return { result: { success: true, revision, createdIds: [], deletedIds: [], ...answer } }
      },
    },
  }
})
