/*
 * Turns whatever interface an editor component exposes into the adapter that a session works with.
 * Members are looked up by name, and optional operations appear on the adapter only when the
 * component or the manifest provides for them. State is computed on demand from the editor; a
 * counter kept by the adapter stands in where the editor tells no revision, and running commands
 * advances it. Commands wait for readiness, then compare the revision before and after. Listeners
 * follow the editor's notification, or a timer until there is one.
 */
import { ArtifactConversionError } from './converter-registry'
import { classifyCommandBatch } from './command-effects'
import type { EditorBindingContext } from './contributions'
import { actionInterface, memberOf, probeEditorRevision, subscribeToEditor, whenEditorReady } from './exposed-editor'
import { normalizeId } from './file-match'
import type { ArtifactFormatManifest } from './format-registry'
import { ArtifactOperationError } from './operations'
import type {
  ArtifactCapabilities,
  ArtifactCapability,
  ArtifactRevision,
  ArtifactState,
  EditorAdapter,
  ExecuteOptions,
  ExecuteRequest,
  ExecuteResult,
} from './session'

export interface EditorAdapterOptions {
  readonly role?: 'editor' | 'viewer'
  /** By default a viewer, or a format that can't be edited, is read-only. */
  readonly readonly?: boolean
  /** What export and save write by default; the format's id when absent. */
  readonly nativeExportFormat?: string
  /**
   * Unless this is exactly true, `execute` refuses a request that carries an identity.
   */
  readonly supportsExecutionIdentity?: boolean
}

const stateInterval = 100

/**
 * Makes the session of a mounted editor from the interface that its component exposes. Members are found by name; see
 * `exposed-editor.ts` for the names.
 */
export function createEditorAdapter(
  manifest: ArtifactFormatManifest,
  exposed: unknown,
  options: EditorAdapterOptions = {},
): EditorAdapter | undefined {
  // The caller gets undefined instead of an error, and `createSurfaceAdapter` hands that on.
  if (typeof exposed !== 'object' || exposed === null) return undefined
  const { label, capabilities } = manifest
  const role = options.role ?? 'editor'
  // An explicit false wins even for a viewer, since `??` falls through only on null and undefined.
  // A manifest without an `edit` entry counts as one that can't be edited.
  const readonly = options.readonly ?? (role === 'viewer' || capabilities.edit !== true)
  const format = normalizeId(manifest.id)
  const nativeFormat = normalizeId(options.nativeExportFormat ?? format)
  const supportsExecutionIdentity = options.supportsExecutionIdentity === true

  // A component that hands on what another one exposes has these only once that one is there.
  const isDirty = () => memberOf(exposed, 'isDirty')?.()
  const exporter = () => memberOf(exposed, 'exportFile')
  // This and the members below are looked up once, because their presence shapes the adapter:
  // which way `save` takes, and whether `undo`, `redo` and the like exist on it at all.
  const saveFile = memberOf(exposed, 'saveFile')
  const newFile = memberOf(exposed, 'newFile')
  const prepareClone = memberOf(exposed, 'prepareClone')
  const undo = memberOf(exposed, 'undo')
  const redo = memberOf(exposed, 'redo')

  /** Counts the writes of an editor that keeps no revision. */
  let ownRevision: ArtifactRevision = probeEditorRevision(exposed) ?? 0
  // Builds a new object at each call. The editor's own revision goes first, so the counter shows
  // only while the probe finds none; an editor without `isDirty` reports as not dirty.
  const getState = (): ArtifactState => ({
    revision: probeEditorRevision(exposed) ?? ownRevision,
    dirty: Boolean(isDirty()),
    readonly,
  })

  // Looks the commands up at each call, so an API that appears after mounting is found without
  // making a new adapter.
  const requireActions = () => {
    const actions = actionInterface(exposed)
    if (!actions) {
      throw new ArtifactOperationError('ArtifactNotReady', `${label} is still preparing its action API.`)
    }
    return actions
  }

  const execute = async (request: ExecuteRequest, { executionIdentity }: ExecuteOptions = {}) => {
    // Refused before waiting or running, so the editor is left untouched.
    if (executionIdentity && !supportsExecutionIdentity) {
      throw new Error(`${label} cannot write as a Host-bound execution identity.`)
    }
    // Goes through the adapter's property, not `whenEditorReady`, so that the replacement set by
    // `createSurfaceAdapter` is used here too.
    await adapter.ready(request.signal)
    const actions = requireActions()
    // Must be read after the wait and before the run: a revision that moved while loading would
    // otherwise count as a write of this batch.
    const before = getState().revision
    const { baseRevision, summary, diagnostics, aliasScope } = request
    // Fields that aren't set leave no key at all. The test is against undefined, so a
    // `baseRevision` of 0 is still sent.
    const result = await actions.run(request.commands, {
      ...(baseRevision !== undefined && { baseRevision }),
      ...(summary !== undefined && { summary }),
      ...(diagnostics !== undefined && { diagnostics }),
      ...(executionIdentity !== undefined && { executionIdentity }),
      ...(aliasScope !== undefined && { aliasScope }),
    })
    const answer = (typeof result === 'object' && result !== null ? result : {}) as Partial<ExecuteResult>
    // The editor's own word counts first. Without it, a batch classed as a write is taken to have
    // written unless the answer says `noop`.
    const wrote =
      typeof answer.wrote === 'boolean'
        ? answer.wrote
        : classifyCommandBatch(actions.manifest(), request.commands) === 'write' && answer.noop !== true
    if (wrote && probeEditorRevision(exposed) === undefined) {
      // The first write takes 0 to 1. A string can't be counted up, so counting starts again at 1.
      ownRevision = typeof ownRevision === 'number' ? ownRevision + 1 : 1
    }
    const revision = isRevision(answer.revision) ? answer.revision : getState().revision
    // Catches changes that neither the answer nor the classification told. With 4 before and 5
    // after, the batch reports `wrote: true`, and `noop: false` unless the editor answered `noop`
    // itself.
    const moved = revision !== before
    return {
      result,
      revision,
      wrote: wrote || moved,
      noop: typeof answer.noop === 'boolean' ? answer.noop : !wrote && !moved,
    }
  }

  const save: EditorAdapter['save'] = async (saveOptions = {}) => {
    // An editor with its own `saveFile` receives all options, `deliver` included; the adapter
    // doesn't deliver a second time.
    if (saveFile) return (await saveFile(saveOptions)) as Blob
    const exportFile = exporter()
    if (!exportFile) throw new Error(`${label} does not expose a save capability.`)
    const blob = (await exportFile(nativeFormat, saveOptions)) as Blob
    // Awaited before returning, so a failed delivery makes the save fail.
    await saveOptions.deliver?.(blob)
    return blob
  }

  const servesAi = capabilities['ai-read'] === true || capabilities['ai-write'] === true
  const adapter: EditorAdapter = {
    format,
    capabilities: readonly ? readingCapabilities(capabilities) : capabilities,
    exposed,
    role,
    getState,
    ready: (signal) => whenEditorReady(exposed, signal),
    subscribe: (listener) => subscribeToState(exposed, getState, listener),
    async export({ format: requested, signal, onPage, requireOriginalFonts, onPdfWarning } = {}) {
      const target = requested && normalizeId(requested)
      // Taken whenever the option is given, even as false. A PDF asked without it goes through
      // `exportFile` like other formats.
      if (requireOriginalFonts !== undefined && format === 'docx' && target === 'pdf') {
        const exportPdf = memberOf(exposed, 'exportPdf')
        if (!exportPdf) throw new Error('This Word surface cannot verify its PDF font programs.')
        const { blob, diagnostics = [] } = (await exportPdf({ requireOriginalFonts, signal })) as PdfExport
        // Warnings are handed over one by one before the blob is returned; `info` entries are
        // dropped.
        for (const { severity, message } of diagnostics) if (severity !== 'info') onPdfWarning?.(message)
        return blob
      }
      const exportFile = exporter()
      if (!exportFile) {
        throw new ArtifactConversionError('conversion-unsupported', `${label} does not expose an export capability.`)
      }
      return (await exportFile(requested || nativeFormat, { signal, ...(onPage && { onPage }) })) as Blob
    },
    ...(servesAi && { execute, getCommandManifest: () => requireActions().manifest(), supportsExecutionIdentity }),
    ...(capabilities.edit === true && { save }),
    ...(undo && { undo }),
    ...(redo && { redo }),
    ...(prepareClone && { prepareClone: async (argument) => prepareClone(argument) }),
    ...(newFile && { newArtifact: newFile }),
  }
  return adapter
}

/**
 * The shape is assumed by a cast, not checked. Missing diagnostics count as an empty list.
 */
interface PdfExport {
  readonly blob: Blob
  readonly diagnostics?: readonly { readonly severity: string; readonly message: string }[]
}

/**
 * 1800 rounds of 16 ms give a limit of about 29 seconds, longer when timers run late.
 */
const surfacePolls = 1800
const surfaceInterval = 16

/** The session of a viewer that loads its document itself and reports it through `getDocument` and `getLoadError`. */
export function createSurfaceAdapter(
  manifest: ArtifactFormatManifest,
  exposed: unknown,
  context: Pick<EditorBindingContext, 'readonly'>,
  nativeExportFormat: string,
): EditorAdapter | undefined {
  const adapter = createEditorAdapter(manifest, exposed, { readonly: context.readonly, nativeExportFormat })
  if (!adapter) return undefined
  adapter.ready = async (signal) => {
    for (let poll = 0; poll < surfacePolls; poll++) {
      if (signal?.aborted) throw new DOMException('Loading cancelled', 'AbortError')
      // Asked before the load error, so a document that is there wins over a reported failure.
      // Both members are looked up in each round because the component may expose them late.
      if (memberOf(adapter.exposed, 'getDocument')?.()) return
      const failure = memberOf(adapter.exposed, 'getLoadError')?.()
      if (failure) throw new Error(String(failure))
      await new Promise((resolve) => setTimeout(resolve, surfaceInterval))
    }
    // The `code` lets a caller recognise the timeout without reading the message.
    throw Object.assign(new Error('文件加载超时，请重新打开。'), { code: 'LoadTimeout' })
  }
  return adapter
}

/**
 * Keeps the flags that are true, less the two that allow writing: `{ edit: true, 'ai-read': true,
 * 'ai-write': true }` becomes `{ 'ai-read': true }`.
 */
function readingCapabilities(capabilities: ArtifactCapabilities): ArtifactCapabilities {
  const kept = Object.entries(capabilities).filter(
    ([name, value]) => value === true && name !== 'edit' && name !== 'ai-write',
  )
  return Object.fromEntries(kept) as Partial<Record<ArtifactCapability, boolean>>
}

function isRevision(value: unknown): value is ArtifactRevision {
  return typeof value === 'number' || typeof value === 'string'
}

/** Follows the editor's own notification, and looks for changes ten times a second until it offers one. */
function subscribeToState(
  exposed: object,
  getState: () => ArtifactState,
  listener: (state: ArtifactState) => void,
): () => void {
  const notify = () => listener(getState())
  let unsubscribe = subscribeToEditor(exposed, notify)
  if (unsubscribe) return unsubscribe
  // The state at subscription is the baseline, so polling calls the listener only once something
  // differs from it.
  let last = getState()
  const timer = setInterval(() => {
    unsubscribe = subscribeToEditor(exposed, notify)
    // Polling ends here, but this round still compares, so a change since the last round isn't
    // lost.
    if (unsubscribe) clearInterval(timer)
    const state = getState()
    // Compared field by field, because `getState` makes a new object each time and identity would
    // never match.
    if (state.revision === last.revision && state.dirty === last.dirty && state.readonly === last.readonly) return
    last = state
    listener(state)
  }, stateInterval)
  // Covers both stages: it stops the timer and, if a notification was found meanwhile, leaves that
  // too.
  return () => {
    clearInterval(timer)
    unsubscribe?.()
  }
}
