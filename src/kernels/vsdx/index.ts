/*
 * Answers the requests of a host about one open VSDX drawing, and turns bytes into drawings or
 * stencils and back. `open` takes nothing but bytes and `save` nothing at all, so a request made
 * right before them leaves a mode that says what they do this once; without one they open or write
 * the drawing itself. The open drawing, both modes, the last list of mutations and a save in
 * progress are shared by all calls. Handlers that need a drawing get it through `opened`, which
 * throws while there is none.
 */
import type { VsdxChanges, VsdxPage, VsdxStencil } from '@/diagram/model'
import { defineKernel, goOn, KernelFailure, type Steps } from '@/kernels/frame'
import { type ApplyRequest, OpenDrawing, type Saving } from './open-drawing'
import { DrawingFile } from './read/drawing'
import { isDrawing } from './read/package'
import { checkCodec, type HighestIds, readState, writeState } from './state-bytes'
import { presetsOf, readStencil } from './stencil/read-stencil'
import { writeStencil } from './stencil/write-stencil'
import { type BlankOptions, createBlank } from './write/blank'
import type { PackageMutation } from './write/drawing-writer'

/** What the next open or save does instead of the usual. */
type OpenMode = (bytes: Uint8Array) => unknown
type SaveMode = () => Uint8Array

interface SaveRequest {
  readonly pages?: readonly VsdxPage[]
  readonly changes?: VsdxChanges
  readonly assets?: Record<string, string>
  readonly fallbacks?: Record<string, string>
  /** When people save it, as an ISO date. */
  readonly modified?: string
}
/**
 * `new Date(undefined)` would be an invalid date, so an absent time stays undefined.
 */
const dateOf = (modified: string | undefined) => (modified === undefined ? undefined : new Date(modified))

export const createKernel = defineKernel((frame) => {
  const power = (frame.imports.office_host?.office_host_pow ?? Math.pow) as (base: number, exponent: number) => number
  let drawing: OpenDrawing | undefined
  let openMode: OpenMode | undefined
  let saveMode: SaveMode | undefined
  let mutations: readonly PackageMutation[] = []
  /** A file that is being written step by step. */
  let saving: Saving | undefined

  const opened = () => {
    if (!drawing) throw new KernelFailure('NotReady', 'No VSDX drawing is open')
    return drawing
  }
  // Holds back the list of what was written until `saveMutations` asks for it, and passes on the
  // bytes alone. Stencils and collaboration states don't come through here, so saving them leaves
  // the list as it was.
  const keep = ({ bytes, mutations: list }: { bytes: Uint8Array; mutations: readonly PackageMutation[] }) => {
    mutations = list
    return bytes
  }

  function* openDrawing(bytes: Uint8Array): Steps<unknown> {
    // Assigned only once opening has succeeded: when it throws, the former drawing and its
    // mutations stay.
    drawing = yield* OpenDrawing.open(bytes, power)
    mutations = []
    return drawing.introduce()
  }

  function* openStencil(bytes: Uint8Array, fileName: string | undefined): Steps<unknown> {
    return { stencil: yield* readStencil(yield* DrawingFile.open(bytes, power, ['stencil']), fileName) }
  }

  /** A mode ends with the call that it is for, and with any other request in between. */
  const requests = {
    probeVsdx({ bytes }: { bytes?: readonly number[] }) {
      // Bytes given with the request are answered at once; otherwise the answer comes with the
      // next `open`.
      if (bytes) return { supported: isDrawing(Uint8Array.from(bytes)) }
      openMode = (file) => ({ supported: isDrawing(file) })
      return {}
    },
    createBlank: (request: BlankOptions) => ({ bytes: Array.from(createBlank(request)) }),
    apply: (request: ApplyRequest) => opened().apply(request),
    probe: (request: ApplyRequest) => opened().probe(request),
    undo: () => opened().undo(),
    redo: () => opened().redo(),
    state: () => ({ state: opened().state }),
    checkpoint: () => opened().checkpoint(),
    restoreCheckpoint: ({ handle }: { handle: number }) => opened().restoreCheckpoint(handle),
    dropCheckpoint({ handle }: { handle: number }) {
      opened().dropCheckpoint(handle)
      return {}
    },
    replacePages: ({
      baseline = false,
      ...given
    }: {
      baseline?: boolean
      pages?: readonly VsdxPage[]
      changes?: VsdxChanges
    }) => opened().replacePages(given, baseline),
    stageSave({ pages, changes, modified, ...pictures }: SaveRequest) {
      // A missing drawing is reported now, not at `save`. The writing itself waits until then.
      const target = opened()
      saveMode = () => keep(target.save({ pages, changes }, pictures, dateOf(modified)))
      return {}
    },
    /** Begins to write the drawing as it stands now. Edits may follow, which the file won't have. */
    beginSave({ pages, changes, modified, ...pictures }: SaveRequest) {
      saving = opened().saving({ pages, changes }, pictures, dateOf(modified))
      return {}
    },
    /** Goes on for so long. Once it is ready, the next save gives the file. */
    continueSave({ milliseconds }: { milliseconds: number }) {
      if (!saving) throw new KernelFailure('NotReady', 'No save was begun')
      const { done, value } = goOn(saving, milliseconds)
      if (!done) return { isReady: false }
      saving = undefined
      // Serves one `save`. The one after it writes the drawing with the edits made meanwhile.
      saveMode = () => keep(value)
      return { isReady: true }
    },
    saveMutations: () => ({ mutations }),
    exportCollaborationState({ codec, highestIds }: { codec: string; highestIds: HighestIds }) {
      // Comes before the mode is set, so that a codec that is refused leaves none behind.
      checkCodec(codec)
      const target = opened()
      saveMode = () => writeState(target.share(highestIds))
      return {}
    },
    restoreCollaborationState({ codec }: { codec: string }) {
      checkCodec(codec)
      const target = opened()
      openMode = (bytes) => target.restore(readState(bytes))
      return {}
    },
    openStencil({ fileName }: { fileName?: string }) {
      openMode = (bytes) => openStencil(bytes, fileName)
      return {}
    },
    *documentStencil(): Steps<unknown> {
      const shapes = yield* presetsOf(opened().drawing, true)
      return { stencil: { id: 'document', label: 'Document', shapes } }
    },
    createStencil({ stencil }: { stencil: VsdxStencil }) {
      saveMode = () => writeStencil(stencil)
      return {}
    },
  }
  const endingModes = Object.fromEntries(
    Object.entries(requests).map(([op, run]) => [
      op,
      (request: unknown) => {
        // Cleared before the handler runs, for the handler may set a mode of its own. Clearing
        // afterwards would undo every `stageSave` or `openStencil`. A save in steps is kept in
        // `saving` and outlasts other requests.
        openMode = saveMode = undefined
        return (run as (request: unknown) => unknown)(request)
      },
    ]),
  )

  return {
    open(bytes) {
      const mode = openMode
      // Cleared before the mode runs, so that one which throws isn't tried again by the next call.
      openMode = saveMode = undefined
      return mode ? mode(bytes) : openDrawing(bytes)
    },
    save() {
      const mode = saveMode
      openMode = saveMode = undefined
      return mode ? mode() : keep(opened().save())
    },
    requests: endingModes,
    unknownRequest: (op) => new KernelFailure('UnknownOperation', `Unknown VSDX kernel request: ${op}`),
  }
})
