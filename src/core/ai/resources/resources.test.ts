/*
 * Checks the life of temporary resources in one manager, between managers and together with a host
 * that stores, writes or fails. Time is faked and starts at zero, so expiry times can be written
 * out in full. Managers are made through `manager`, which collects them so that their timers and
 * their entries in the shared owner map are cleared after each test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AiResourceHost } from './resource-host'
import {
  AiOutputResourceManager,
  createAiFileStore,
  deliverAiOutputResource,
  type AiOutputResourceOptions,
} from './resources'

const minute = 60_000
const png = (text: string) => new Blob([text], { type: 'image/png' })
const managers: AiOutputResourceManager[] = []
const manager = (options: AiOutputResourceOptions = {}) => {
  const made = new AiOutputResourceManager(options)
  managers.push(made)
  return made
}
const code = (name: string) => expect.objectContaining({ code: name })

// Only the date and the timeouts are faked. Hashing and reading blobs still finish by themselves,
// without advancing the clock.
beforeEach(() => void vi.useFakeTimers({ now: 0, toFake: ['Date', 'setTimeout', 'clearTimeout'] }))
// The managers go first, while `clearTimeout` is still the faked one that belongs to their timers.
afterEach(() => {
  for (const made of managers.splice(0)) made.releaseAll()
  vi.useRealTimers()
})

describe('a resource', () => {
  it('is described, read and released', async () => {
    const resources = manager()
    const made = await resources.create(png('abc'), { extension: '.PNG', width: 2 })
    // The extension `.PNG` comes back as `png`, and `height` is absent rather than undefined
    // because it wasn't given.
    expect(made).toEqual({
      kind: 'handle',
      handle: expect.stringMatching(/^resource-[0-9a-f-]{36}$/),
      mimeType: 'image/png',
      extension: 'png',
      bytes: 3,
      sha256: 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
      width: 2,
      temporary: true,
      expiresAt: '1970-01-01T00:30:00.000Z',
    })
    expect(await resources.read(made.handle).blob.text()).toBe('abc')
    // The first release also forgets the owner, so the second finds an unknown handle and answers
    // false instead of throwing.
    expect([resources.release(made.handle).released, resources.release(made.handle).released]).toEqual([true, false])
    expect(() => resources.get(made.handle)).toThrow(code('ResourceNotFound'))
  })

  it('lives half an hour, longer when its bytes come again', async () => {
    const resources = manager()
    const first = await resources.create(png('a'), { extension: 'png' })
    vi.advanceTimersByTime(20 * minute)
    // The same bytes at minute 20 extend the first resource to minute 20 + 30 = 50. The new
    // extension `jpg` plays no part in the match.
    const again = await resources.create(png('a'), { extension: 'jpg' })
    expect([again.handle, again.expiresAt]).toEqual([first.handle, '1970-01-01T00:50:00.000Z'])
    // Without deduplication the same bytes get a handle of their own, which also expires at minute
    // 50.
    const other = await resources.create(png('a'), { extension: 'png', deduplicate: false })
    expect(other.handle).not.toBe(first.handle)
    // This leads to minute 49, the last full minute in which the first handle lives. One minute
    // later its expiry equals the current time, which already counts as expired.
    vi.advanceTimersByTime(29 * minute)
    resources.get(first.handle)
    vi.advanceTimersByTime(minute)
    expect(() => resources.get(first.handle)).toThrow(code('ResourceExpired'))
    // Both resources expired at the same moment, so no record is left that needs a timer.
    expect(vi.getTimerCount()).toBe(0)
  })

  it('belongs to its session', async () => {
    const { handle } = await manager().create(png('a'), { extension: 'png' })
    // Ownership is shared by all managers of the page. `hydrate` therefore leaves a foreign handle
    // alone without an error, and the look-up or release after it refuses.
    const other = manager({ host: { restore: async () => Promise.reject(new Error('asked')) } })
    await other.hydrate(handle)
    expect(() => other.get(handle)).toThrow(code('ResourceAccessDenied'))
    expect(() => other.release(handle)).toThrow(code('ResourceAccessDenied'))
  })

  // The rows are an empty blob, a slash in the extension, no extension at all, and five bytes
  // where `maxBytes` allows four.
  it.each([
    ['UnsupportedResourceType', new Blob([]), 'png'],
    ['UnsupportedResourceType', png('a'), 'a/b'],
    ['UnsupportedResourceType', png('a'), ''],
    ['LimitExceeded', png('12345'), 'png'],
  ])('is refused with %s', async (name, blob, extension) => {
    await expect(manager({ maxBytes: 4 }).create(blob, { extension })).rejects.toThrow(code(name))
  })

  it('counts against the limits while the host still stores it', async () => {
    let release = () => {}
    // The gate holds both creations inside `persist`, where they have reserved their places but
    // aren't stored as records yet.
    const gate = new Promise<void>((resolve) => (release = resolve))
    const persist = vi.fn(() => gate)
    const resources = manager({ maxResources: 2, host: { persist } })
    const slow = [1, 2].map((n) => resources.create(png(`${n}`), { extension: 'png' }))
    // Bytes are read and hashed before the host is asked, so the test must wait until both
    // creations have got that far. The third then finds 0 records and 2 reservations against a
    // limit of 2.
    await vi.waitFor(() => expect(persist).toHaveBeenCalledTimes(2))
    await expect(resources.create(png('3'), { extension: 'png' })).rejects.toThrow(code('LimitExceeded'))
    release()
    await Promise.all(slow)
  })
})

describe('the host', () => {
  // A host that stores in a map. `more` is spread last, so a test can replace single hooks with
  // failing or slow ones.
  const host = (more: AiResourceHost = {}) => {
    const kept = new Map<string, never>()
    return {
      kept,
      persist: async (handle: string, blob: Blob, record: object) => kept.set(handle, { blob, record } as never),
      restore: async (handle: string) => kept.get(handle),
      releasePersisted: vi.fn((handle: string) => kept.delete(handle)),
      releaseMaterialized: vi.fn(),
      ...more,
    }
  }

  it('carries resources over a reload, if they are sound', async () => {
    const storage = host()
    const before = manager({ host: storage })
    const { handle } = await before.create(png('abc'), { extension: 'png' })
    const { handle: broken } = await before.create(png('xyz'), { extension: 'png' })
    // Ends the session as a reload would: the handles lose their owner, but the host's copies
    // stay.
    before.releaseAll()
    const after = manager({ host: storage })
    await after.hydrate(handle)
    expect(after.get(handle)).toMatchObject({ bytes: 3, expiresAt: '1970-01-01T00:30:00.000Z' })
    // The changed bytes are three long as before, so only the digest can tell them apart.
    storage.kept.set(broken, { ...(storage.kept.get(broken) as object | undefined), blob: png('xyZ') } as never)
    await expect(after.hydrate(broken)).rejects.toThrow(code('ResourceCorrupted'))
    // Without this the handle would still be held in memory, and `hydrate` would return before it
    // asks the host. The stored expiry is minute 30, and the clock then moves to 31.
    after.releaseAll()
    vi.advanceTimersByTime(31 * minute)
    await expect(after.hydrate(handle)).rejects.toThrow(code('ResourceExpired'))
    // The host knows nothing of this handle, which `hydrate` passes over in silence; only the
    // look-up reports it.
    await after.hydrate('resource-invented')
    expect(() => after.get('resource-invented')).toThrow(code('ResourceNotFound'))
  })

  it('is asked to tidy up after a failed or cancelled creation', async () => {
    const full = host({ persist: async () => Promise.reject(new Error('disk full')) })
    await expect(manager({ host: full }).create(png('a'), { extension: 'png' })).rejects.toThrow(
      code('TemporaryFileFailed'),
    )
    // Removal is asked for even though storing failed, because a host may have written something
    // before it gave up.
    expect(full.releasePersisted).toHaveBeenCalledOnce()

    let stored = () => {}
    const persist = vi.fn(() => new Promise<void>((resolve) => (stored = resolve)))
    const resources = manager({ host: host({ persist }) })
    const creation = resources.create(png('a'), { extension: 'png' })
    // The creation must be waiting in the host before everything is released. Once `stored` lets
    // it go on, it finds a newer generation and fails.
    await vi.waitFor(() => expect(persist).toHaveBeenCalled())
    resources.releaseAll()
    stored()
    await expect(creation).rejects.toThrow('Resource creation was cancelled by session cleanup.')
  })

  it('writes files and the clipboard', async () => {
    const written: string[] = []
    const storage = host({
      materialize: async (_blob, { extension }) => ({ path: `/tmp/1.${extension}` }),
      copyToClipboard: async (blob) => written.push(blob.type),
    })
    const resources = manager({ host: storage })
    const made = await resources.create(png('a'), { extension: 'png' })
    const deliver = (kind: string) => deliverAiOutputResource(resources, made, kind)
    // For a handle the descriptor itself is returned, hence `toBe`.
    expect(await deliver('handle')).toBe(made)
    expect(await deliver('hostPath')).toMatchObject({ kind: 'hostPath', path: '/tmp/1.png', bytes: 1 })
    expect(await deliver('clipboard')).toMatchObject({ clipboardType: 'image/png', written: true })
    await expect(deliver('mail')).rejects.toThrow('Unsupported resource delivery: mail.')
    // Releasing the resource also has the host remove the file that was written for it.
    resources.release(made.handle)
    expect(storage.releaseMaterialized).toHaveBeenCalledWith('/tmp/1.png')
    expect(written).toEqual(['image/png'])
  })

  it('keeps large answers in files for families that have no resource commands', async () => {
    const materialize = vi.fn(async () => ({ path: '/tmp/answer.json' }))
    // Without a host that writes files there is no store at all, rather than one that fails later.
    expect(createAiFileStore()).toBeUndefined()
    const store = createAiFileStore({ resourceHost: { materialize } })!
    const answer = await store.store(new Blob(['{}'], { type: 'application/json' }))
    expect(answer).toMatchObject({ kind: 'hostPath', path: '/tmp/answer.json', bytes: 2 })
  })

  // An empty `hooks` stands for a host without the ability, which has a code of its own, apart
  // from a hook that fails. A path with a NUL character counts as a failed file.
  it.each([
    ['InvalidDelivery', 'materialize', {}],
    ['TemporaryFileFailed', 'materialize', { materialize: async () => ({ path: 'a\0b' }) }],
    ['TemporaryFileFailed', 'materialize', { materialize: async () => Promise.reject(new Error('no')) }],
    ['ClipboardUnavailable', 'copyToClipboard', {}],
    ['ClipboardWriteFailed', 'copyToClipboard', { copyToClipboard: async () => Promise.reject(new Error('no')) }],
  ] as const)('that cannot deliver is reported as %s', async (name, operation, hooks) => {
    // Creation succeeds in each row, since storing is optional; only the delivery fails.
    const resources = manager({ host: hooks })
    const { handle } = await resources.create(png('a'), { extension: 'png' })
    await expect(resources[operation](handle)).rejects.toThrow(code(name))
  })
})
