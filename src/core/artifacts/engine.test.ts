/*
 * Runs the engine against sessions held in memory and host ports that only record what they
 * receive, then checks which values count as plain JSON. A small factory makes the sessions, and
 * each test overrides just the part it observes. Much of what is checked is order: what has
 * already happened when an error appears, and what is still tracked or closed afterwards.
 */
import { describe, expect, it } from 'vitest'
import { ArtifactEngine } from './engine'
import { ArtifactValueError, assertArtifactJsonValue } from './json-value'
import type { OpenArtifact } from './session'

/**
 * `more` is spread last, so a test can replace any default.
 */
const session = (artifactId: string, more: Partial<OpenArtifact> = {}): OpenArtifact => ({
  artifactId,
  format: 'docx',
  capabilities: {},
  getState: () => ({ revision: 3, dirty: false, readonly: false }),
  export: async () => new Blob(['docx']),
  close: () => {},
  ...more,
})

describe('the engine', () => {
  it('exports in the own format however it is written, and saves through the host', async () => {
    const saved: unknown[] = []
    const services = { io: { save: async (request: object) => saved.push(request) } }
    const engine = new ArtifactEngine({ context: { services } })
    engine.attach(session('1'))
    // The padded capitals normalize to the session's own format, so its `export` answers and no
    // converter is needed.
    expect(await (await engine.export('1', { format: ' DOCX ' })).text()).toBe('docx')
    await engine.save('1')
    expect(saved).toMatchObject([{ format: 'docx', session: { artifactId: '1' } }])
    // The registry of this engine is empty, so another format must fail.
    await expect(engine.export('1', { format: 'pdf' })).rejects.toThrow('No registered converter turns docx into pdf.')
  })

  it('says which port is missing, after trying the export', async () => {
    let exported = false
    const engine = new ArtifactEngine()
    engine.attach(
      session('1', {
        export: async () => {
          exported = true
          return new Blob()
        },
      }),
    )
    await expect(engine.save('1')).rejects.toThrow('The Host did not provide an artifact I/O port.')
    // `save` exports first and asks for the port afterwards; the flag holds that order fixed.
    expect(exported).toBe(true)
    await expect(engine.checkpoint('1')).rejects.toThrow('The Host did not provide a recovery store.')
    await expect(engine.listVersions('1')).rejects.toThrow('The Host did not provide a version adapter.')
    // The session is looked up before the port, so an unknown id is what gets reported.
    await expect(engine.save('2')).rejects.toThrow('Artifact session 2 is not open.')
  })

  it('sends the version adapter only what is set', async () => {
    const requests: object[] = []
    const versions = { save: async (request: object) => requests.push(request) } as never
    const engine = new ArtifactEngine({ context: { services: { versions } } })
    engine.attach(session('1'))
    await engine.saveVersion('1', { label: '', etag: 'e' })
    // Arrays are compared in order, so the order in which `saveVersion` builds its request counts
    // too. Falsy options leave no key.
    expect(Object.keys(requests[0]!)).toEqual(['artifactId', 'format', 'blob', 'etag'])
  })

  it('closes what it cannot track, and everything at the end', async () => {
    const closed: string[] = []
    // Closing records the label, which shows both which sessions were closed and in what order.
    const opened = (label: string, artifactId: string) => session(artifactId, { close: () => void closed.push(label) })
    const engine = new ArtifactEngine({
      formats: [
        {
          manifest: { id: 'docx', label: '', extensions: ['docx'], mimeTypes: [], capabilities: {} },
          open: async ({ source }) => opened(source as string, 'same'),
        },
      ],
    })
    await engine.open({ source: 'first', fileName: 'a.docx' })
    await expect(engine.open({ source: 'second', fileName: 'a.docx' })).rejects.toThrow(
      'Artifact session same is already open.',
    )
    // Both documents open under the id `same`. The newcomer is closed, while the first stays open
    // and tracked.
    expect(closed).toEqual(['second'])
    engine.attach(session('bad', { close: () => Promise.reject(new Error('stuck')) }))
    engine.attach(opened('third', '3'))
    await expect(engine.closeAll()).rejects.toThrow('stuck')
    // The rejected close of `bad` keeps neither `first` nor `third` from closing, and the list is
    // empty despite the failure.
    expect([closed, engine.listSessions()]).toEqual([['second', 'first', 'third'], []])
    await expect(engine.open({})).rejects.toThrow(new TypeError('Opening an artifact requires a source.'))
  })
})

describe('plain JSON', () => {
  // Used twice side by side below, which is repetition and not a cycle, so it must be accepted.
  const shared = [1]
  const cyclic: Record<string, unknown> = {}
  // `back` leads to the root again, hence the path `$.inner.back` and the reference to `$`.
  cyclic.inner = { back: cyclic }

  it('is what can be written and read back', () => {
    // Undefined is accepted as a property value, but refused as an array element in the table
    // below.
    expect(() => assertArtifactJsonValue({ a: shared, b: shared, c: undefined, d: null })).not.toThrow()
  })

  it.each([
    [[1, undefined], '$[1]', 'unsupported JSON value type `undefined`'],
    [{ a: { 'b c': Infinity } }, '$.a["b c"]', 'numbers must be finite'],
    [{ when: new Date(0) }, '$.when', 'artifact values must use plain JSON objects'],
    [cyclic, '$.inner.back', 'circular reference to $'],
    [1n, '$', 'unsupported JSON value type `bigint`'],
  ])('refuses %#', (value, path, reason) => {
    expect(() => assertArtifactJsonValue(value)).toThrow(new ArtifactValueError(path, reason))
  })
})
