/*
 * Checks how the adapters turn whatever an editor component exposes into one uniform interface:
 * revisions, commands, export, saving, change notices and readiness. Plain objects stand for the
 * component, and several tests alter them after the adapter is made, since editors may come up
 * late. Time is faked for each test, so polling and timeouts move only when a test advances the
 * clock.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createEditorAdapter, createSurfaceAdapter } from './editor-adapter'
import { probeEditorRevision } from './exposed-editor'
import type { ArtifactFormatManifest } from './format-registry'
import type { ArtifactCapabilities } from './session'

/**
 * `comments` is false on purpose for the viewer test, which expects it to be absent from the
 * adapter's capabilities.
 */
const all: ArtifactCapabilities = { edit: true, search: true, comments: false, 'ai-read': true, 'ai-write': true }
/**
 * The capital in "Demo" matters: the export test expects the editor to be asked for "demo".
 */
const manifest = (capabilities = all, id = 'Demo'): ArtifactFormatManifest => ({
  id,
  label: 'Demo drawing',
  extensions: [id],
  mimeTypes: [],
  capabilities,
})
const adapt = (exposed: object, options = {}, format = manifest()) => createEditorAdapter(format, exposed, options)!

const commands = [
  { type: 'shape.add', effect: 'write' },
  { type: 'shape.get', effect: 'read' },
  { type: 'document.save', effect: 'host' },
]
/**
 * Each call takes the next answer from the list, so a test must supply them in the order of its
 * calls; after the last one the result is undefined.
 */
const api = (answers: unknown[]) => ({
  getCommandManifest: () => ({ commands }),
  executeCommands: vi.fn(async () => answers.shift()),
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// Each row holds a label, the exposed object and the expected revision. Together they fix the
// order of the search: the component's own reader, then nested readers, then a state. A reader
// that throws is passed over, and text counts as a revision too.
it.each<[string, object, unknown]>([
  ['its own reader', { getRevision: () => 4, api: { getRevision: () => 5 } }, 4],
  ['a reader that throws', { getRevision: () => fail(), api: { getRevision: () => 'v5' } }, 'v5'],
  ['a state', { session: { getContext: () => ({ revision: 6 }) } }, 6],
  ['a reader before any state', { getState: () => ({ revision: 1 }), ai: { getRevision: () => 2 } }, 2],
  ['nothing', { getState: () => null }, undefined],
])('reads a revision from %s', (_, exposed, revision) => expect(probeEditorRevision(exposed)).toBe(revision))

function fail(): never {
  throw new Error('still loading')
}

describe('an adapter', () => {
  // `edit` and `ai-write` go for a viewer, yet `execute` and `save` stay available. The second
  // list reads readonly, execute, save, undo.
  it('takes writing from a viewer, and needs an object', () => {
    const viewer = adapt({ saveFile: () => {} }, { role: 'viewer' })
    expect(viewer.capabilities).toEqual({ search: true, 'ai-read': true })
    expect([viewer.getState().readonly, !!viewer.execute, !!viewer.save, !!viewer.undo]).toEqual([
      true,
      true,
      true,
      false,
    ])
    expect(createEditorAdapter(manifest(), null)).toBeUndefined()
  })

  // The method is added after `adapt`, so this fails if the adapter looks up the editor's methods
  // just once, when it is made.
  it('a component that is there before the editor inside it exports once that one has come', async () => {
    const exposed: { exportFile?(format: string): Promise<Blob> } = {}
    const adapter = adapt(exposed)
    exposed.exportFile = async (format) => new Blob([format])
    expect(await (await adapter.export()).text()).toBe('demo')
  })

  // The count goes 1, 1, 1, 1, 2: the two answers with `noop` don't raise it, and neither does the
  // host command `document.save`, although its answer is as empty as that of a write.
  it('counts the writes of an editor without a revision', async () => {
    const exposed = { api: api([{}, { noop: true }, { wrote: false, noop: true }, {}, {}]) }
    const adapter = adapt(exposed)
    const run = (type: string) => adapter.execute!({ commands: [{ type }] })
    expect(await run('shape.add')).toMatchObject({ revision: 1, wrote: true, noop: false })
    expect(await run('shape.add')).toMatchObject({ revision: 1, wrote: false, noop: true })
    expect(await run('shape.add')).toMatchObject({ revision: 1, wrote: false, noop: true })
    expect(await run('document.save')).toMatchObject({ revision: 1, wrote: false })
    expect(await run('shape.add')).toMatchObject({ revision: 2, wrote: true })
  })

  // `baseRevision` 0 must get through although it is falsy, and `operationId` must not reach the
  // editor. The answer's revision 9 wins over the 8 that the reader gives.
  it('passes on exactly what a request holds', async () => {
    const exposed = { api: api([{ revision: 9 }]), getRevision: () => 8 }
    const answer = await adapt(exposed, { supportsExecutionIdentity: true }).execute!(
      { commands: [{ type: 'shape.get' }], baseRevision: 0, operationId: 'x' },
      { executionIdentity: { actorId: 'a' } },
    )
    expect(answer).toEqual({ result: { revision: 9 }, revision: 9, wrote: true, noop: false })
    const options = { baseRevision: 0, executionIdentity: { actorId: 'a' } }
    expect(exposed.api.executeCommands).toHaveBeenCalledWith([{ type: 'shape.get' }], options)
  })

  // Neither object has a command API, so the second case also shows that the execution identity is
  // checked before the API is looked for.
  it('refuses AI commands that it cannot run', async () => {
    const request = { commands: [] }
    await expect(adapt({}).execute!(request)).rejects.toThrow('Demo drawing is still preparing its action API.')
    await expect(adapt({}).execute!(request, { executionIdentity: { actorId: 'a' } })).rejects.toThrow(
      'Demo drawing cannot write as a Host-bound execution identity.',
    )
  })

  // Without a save method of its own, the editor is saved by an export in the native format, whose
  // name is expected trimmed and in lower case. The mock ignores `deliver`, so its one call has to
  // come from the adapter.
  it('exports and saves through what the editor has', async () => {
    const exportFile = vi.fn(async () => new Blob())
    const deliver = vi.fn()
    const adapter = adapt({ exportFile }, { nativeExportFormat: ' VSDX ' })
    await adapter.export({ format: 'svg' })
    await adapter.save!({ deliver })
    expect(exportFile.mock.calls).toEqual([
      ['svg', {}],
      ['vsdx', { deliver }],
    ])
    expect(deliver).toHaveBeenCalledOnce()
    await expect(adapt({}).export()).rejects.toThrow('Demo drawing does not expose an export capability.')
    await expect(adapt({}).save!()).rejects.toThrow('Demo drawing does not expose a save capability.')
  })

  // Size 3 is the length of "pdf", so the blob was unwrapped from the result. Only the warning is
  // passed on, not the info entry. Without `exportPdf` the request must fail and not fall back to
  // an export with unchecked fonts.
  it('reports the fonts that a Word export could not keep', async () => {
    const diagnostics = [
      { severity: 'info', message: 'fine' },
      { severity: 'warning', message: 'Arimo' },
    ]
    const exportPdf = vi.fn(async () => ({ blob: new Blob(['pdf']), diagnostics }))
    const warnings: string[] = []
    const request = { format: 'PDF', requireOriginalFonts: true, onPdfWarning: (text: string) => warnings.push(text) }
    expect((await adapt({ exportPdf }, {}, manifest(all, 'docx')).export(request)).size).toBe(3)
    expect(warnings).toEqual(['Arimo'])
    await expect(adapt({}, {}, manifest(all, 'docx')).export(request)).rejects.toThrow(
      'This Word surface cannot verify its PDF font programs.',
    )
  })
})

describe('changes', () => {
  // Revision 2 is reported once, although 300 ms allow about three looks. Once `subscribe` exists,
  // 3 is still noticed by looking, but 4 has to wait for `notify`, which proves that polling has
  // stopped.
  it('come from the editor, or from looking ten times a second until it offers them', () => {
    let revision = 0
    let notify: (() => void) | undefined
    const unsubscribe = vi.fn()
    const exposed: Record<string, unknown> = { getRevision: () => revision }
    const seen: unknown[] = []
    const stop = adapt(exposed).subscribe((state) => seen.push(state.revision))
    vi.advanceTimersByTime(300)
    revision = 2
    vi.advanceTimersByTime(300)
    // The comma expression keeps the listener for later and returns `unsubscribe`.
    exposed.subscribe = (listener: () => void) => ((notify = listener), unsubscribe)
    revision = 3
    vi.advanceTimersByTime(300)
    revision = 4
    vi.advanceTimersByTime(300)
    expect(seen).toEqual([2, 3])
    notify!()
    expect(seen).toEqual([2, 3, 4])
    stop()
    // Stopping must end the editor's subscription once and leave no timer behind.
    expect([unsubscribe.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0])
  })
})

describe('readiness', () => {
  // The flag is turned on after the wait has begun, so it has to be read again. The last promise
  // never settles; the wait can end there only through the aborted signal, whose reason becomes
  // the error.
  it('follows a flag, a promise or a function', async () => {
    const flagged = { ready: false }
    const wait = adapt(flagged).ready()
    flagged.ready = true
    await vi.advanceTimersByTimeAsync(20)
    await wait
    await adapt({ ready: Promise.resolve() }).ready()
    await adapt({ ready: async () => {} }).ready()
    const failed = expect(adapt({ ready: false, getLoadError: () => 'Broken file.' }).ready()).rejects
    await failed.toThrow('Broken file.')
    await expect(adapt({ ready: new Promise(() => {}) }).ready(AbortSignal.abort(new Error('gone')))).rejects.toThrow(
      'gone',
    )
  })

  // These objects have no `ready` member: a document that turns up ends the wait, a load error
  // rejects it, and with neither it gives up within 30 seconds.
  it('of a viewer that loads by itself is its document', async () => {
    const surface = (exposed: object) => createSurfaceAdapter(manifest(), exposed, { readonly: false }, 'pdf')!.ready()
    let loaded: object | undefined
    const wait = surface({ getDocument: () => loaded })
    loaded = {}
    await vi.advanceTimersByTimeAsync(16)
    await wait
    await expect(surface({ getLoadError: () => 'Broken file.' })).rejects.toThrow('Broken file.')
    // The expectation is attached before the clock moves. The promise rejects while time advances,
    // and without a handler by then it would count as an unhandled rejection.
    const late = expect(surface({})).rejects.toThrow('文件加载超时，请重新打开。')
    await vi.advanceTimersByTimeAsync(30_000)
    await late
  })
})
