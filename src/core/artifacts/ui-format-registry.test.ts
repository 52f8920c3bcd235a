/*
 * Checks the registry's lookup, its all-or-nothing registration and the life of a mounted editor,
 * without a page. The factories below build formats, converters and contexts from a few strings,
 * but the adapter comes from the real `createEditorAdapter`, so plain objects can stand as what an
 * editor exposes. The mount tests follow a document's status from `loading` to `ready`, `error` or
 * `closed`, with the epoch counting its mounts. They build a new registry each, since statuses and
 * epochs stay in it after an unmount.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { EditorBindingContext, FormatContribution } from './contributions'
import type { ArtifactConverter } from './converter-registry'
import { createEditorAdapter } from './editor-adapter'
import { UiArtifactFormatRegistry } from './ui-format-registry'

const contribution = (id: string, extensions = [id], converters: ArtifactConverter[] = []): FormatContribution => {
  const manifest = { id, label: id, extensions, mimeTypes: [], capabilities: { edit: true, 'ai-read': true } }
  return {
    plugin: { manifest, open: () => Promise.reject(new Error('headless')) },
    converters,
    createBinding: () => ({ component: {}, props: {} }),
    adaptExposed: (exposed) => createEditorAdapter(manifest, exposed),
  }
}

/**
 * The id comes from the two formats alone, so two converters for the same pair clash.
 */
const converter = (source: string, target: string): ArtifactConverter => ({
  manifest: {
    id: `${source}-to-${target}`,
    label: '',
    source: { format: source, extensions: [source], mimeTypes: [] },
    target: { format: target, extensions: [], mimeTypes: [] },
    accepts: 'bytes',
    environment: 'headless',
    lossiness: '',
  },
  convert: async ({ kind }) => new Blob([kind]),
})

const context = (artifactId: string): EditorBindingContext => ({
  artifactId,
  fileName: 'a.demo',
  role: 'editor',
  readonly: false,
  headerMode: 'compact',
  ribbonMode: 'desktop',
  services: {},
})

const api = { getCommandManifest: () => ({ commands: [] }), executeCommands: () => ({}) }

afterEach(() => void vi.useRealTimers())

describe('formats', () => {
  it('are found by id first, then by extension', () => {
    const registry = new UiArtifactFormatRegistry([contribution('a', ['x', 'pdf']), contribution('X', ['y'])])
    const idOf = (key: string) => registry.get(key)?.plugin.manifest.id
    // `x` is an extension of `a` and also the id of the second format, and the id wins. `.PDF` and
    // ` ..y` match no id, so they lose case, blanks and dots and are found as extensions.
    expect(['x', '.PDF', ' ..y', 'z'].map(idOf)).toEqual(['x', 'a', 'x', undefined])
    expect(() => registry.require('Z')).toThrow('UI artifact format Z is not registered.')
  })

  it('register whole or not at all', () => {
    const registry = new UiArtifactFormatRegistry([contribution('a', ['a'], [converter('tsv', 'a')])])
    // The converter that clashes comes second, so the plugin and `csv-to-b` are already in the
    // engine and have to be taken out again.
    const clash = contribution('b', ['b'], [converter('csv', 'b'), converter('tsv', 'a')])
    expect(() => registry.register(clash)).toThrow('Converter tsv-to-a is already registered.')
    expect([
      registry.list().length,
      registry.engine.formats.get('b'),
      registry.engine.conversions.list().length,
    ]).toEqual([1, undefined, 1])
    const unregister = registry.register({ ...clash, converters: [converter('csv', 'b')] })
    expect(() => registry.register(contribution('B'))).toThrow('UI artifact format b is already registered.')
    unregister()
    registry.register(contribution('b'))
    // The first call removed its own contribution. By now another object is stored under `b`, so
    // this call must leave it alone.
    unregister()
    expect([!!registry.get('b'), registry.engine.conversions.get('csv-to-b')]).toEqual([true, undefined])
  })
})

describe('a mounted editor', () => {
  const registry = () => new UiArtifactFormatRegistry([contribution('demo')])

  it('goes from loading to ready, and its mounts are counted', async () => {
    const formats = registry()
    // A promise runs its executor at once, so `loaded` is the resolver before `mount` sees the
    // object.
    let loaded = () => {}
    const exposed = { api, ready: new Promise<void>((resolve) => (loaded = resolve)) }
    expect(formats.getSurfaceStatus('1')).toBe('closed')
    formats.mount('demo', context('1'), exposed)
    expect(formats.getAgentContext('1')).toMatchObject({ status: 'loading', sessionEpoch: 1 })
    // `api` could answer already, but the manifest is held back until the status is `ready`.
    expect(formats.getAgentContext('1')).not.toHaveProperty('manifest')
    loaded()
    expect(await formats.ready('1')).toMatchObject({
      status: 'ready',
      manifest: { commands: [] },
      state: { revision: 0 },
    })
    // The second mount raises the epoch to 2, and unmounting does not reset it.
    formats.mount('demo', context('1'), { api })
    formats.unmount('1')
    expect([formats.getSurfaceStatus('1'), formats.getSurfaceEpoch('1')]).toEqual(['closed', 2])
    expect(() => formats.getAgentContext('1')).toThrow('Artifact 1 is not open.')
    expect(() => formats.advanceSurfaceEpoch('1')).toThrow('Artifact 1 is not mounted.')
  })

  it('replaces the one before, also when it is of no use', async () => {
    const formats = registry()
    const earlier = { ready: () => Promise.reject(new Error('old')) }
    formats.mount('demo', context('1'), earlier)
    formats.mount('demo', context('1'), {})
    await formats.ready('1')
    // Gives the rejection of the earlier editor time to arrive. It must not turn the status of the
    // newer one into `error`.
    await new Promise((resolve) => setTimeout(resolve))
    expect(formats.getSurfaceStatus('1')).toBe('ready')
    expect(formats.mount('demo', context('1'), undefined)).toBeUndefined()
    expect([formats.getSurfaceStatus('1'), formats.engine.getSession('1')]).toEqual(['error', undefined])
  })

  it('ends what waits for an editor that is closed before it is ready', async () => {
    const formats = new UiArtifactFormatRegistry([contribution('demo')])
    const editor = formats.mount('demo', context('1'), { ready: () => false })!
    // Three ways to wait: on the mount's signal alone, on it joined with the caller's, and through
    // the registry.
    const waits = [editor.ready(), editor.ready(new AbortController().signal), formats.ready('1')]
    formats.unmount('1')
    const ends = await Promise.allSettled(waits)
    expect(ends.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected'])
  })

  it('has thirty seconds', async () => {
    // Comes before `mount`, which starts a thirty-second wait of its own.
    vi.useFakeTimers()
    const formats = registry()
    formats.mount('demo', context('1'), { ready: () => new Promise(() => {}) })
    // The expectation is attached before the clock moves, so the rejection finds a handler when it
    // comes.
    const wait = expect(formats.ready('1')).rejects.toMatchObject({ code: 'RendererTimeout' })
    await vi.advanceTimersByTimeAsync(29_999)
    expect(formats.getSurfaceStatus('1')).toBe('loading')
    await vi.advanceTimersByTimeAsync(1)
    await wait
    expect([formats.getSurfaceStatus('1'), vi.getTimerCount()]).toEqual(['error', 0])
    const reason = new Error('closed')
    // After a timeout the editor is still mounted, so the call gets as far as the signal and
    // rejects with the caller's own reason.
    await expect(formats.ready('1', AbortSignal.abort(reason))).rejects.toBe(reason)
  })
})
