/*
 * Checks where a kernel's address comes from and how its file is fetched, compared with its digest
 * and kept for later calls. A stubbed fetch serves chosen answers, and its call count shows what
 * came from the kept modules. As those outlive a single test, the compiling tests use different
 * addresses or a compiler of their own.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { compileKernelModule } from './compile'
import { sha256Hex } from '@/ooxml'
import { loadSoundAndChangedKernel } from './loading.fixture'
import { resolveKernelAssetUrl } from './locate'

afterEach(() => {
  vi.unstubAllGlobals()
  // The registry is set directly on the global object, so unstubbing doesn't remove it and the
  // next test would still see it.
  delete (globalThis as Record<symbol, unknown>)[Symbol.for('@pemlo/quarnel/kernel-assets')]
})

test('Node runs a sound kernel and refuses a changed one', async () => {
  expect(await loadSoundAndChangedKernel()).toEqual({
    answer: { value: 'sound' },
    refusal: expect.stringContaining('SHA-256 mismatch'),
  })
})

describe('the address of a kernel', () => {
  // Relative addresses resolve against this one when there is no document: x.js lands in /assets/,
  // while /own.js starts at the root of the host.
  const beside = 'https://office.example/assets/xlsx-kernel.js'
  test.each([
    ['no registry', undefined, undefined, beside],
    ['an empty registry', {}, undefined, beside],
    [
      'a base without final slash',
      { baseUrl: 'https://cdn.example/k' },
      undefined,
      'https://cdn.example/k/xlsx-kernel.js',
    ],
    [
      'an entry before the base',
      { baseUrl: '/k/', urls: { 'xlsx-kernel.js': '/own.js' } },
      undefined,
      'https://office.example/own.js',
    ],
    [
      'an explicit address before all',
      { urls: { 'xlsx-kernel.js': '/own.js' } },
      'x.js',
      'https://office.example/assets/x.js',
    ],
  ])('with %s', (_, registry, explicit, expected) => {
    ;(globalThis as Record<symbol, unknown>)[Symbol.for('@pemlo/quarnel/kernel-assets')] = registry
    expect(resolveKernelAssetUrl(beside, explicit, 'xlsx-kernel.js')).toBe(expected)
  })
})

describe('compiling', () => {
  const encode = (text: string) => new TextEncoder().encode(text)
  const source = encode('export const createKernel = () => ({})')
  const compiler = { compile: vi.fn(async (module) => module) }
  // Gives the answers in turn and repeats the last one for good. A number stands for an empty
  // response with that status.
  const serve = (...answers: (Uint8Array<ArrayBuffer> | number)[]) => {
    const fetch = vi.fn(async (_url: string, _options?: RequestInit) => {
      const answer = answers.length > 1 ? answers.shift()! : answers[0]!
      return typeof answer === 'number' ? new Response(null, { status: answer }) : new Response(answer)
    })
    vi.stubGlobal('fetch', fetch)
    return fetch
  }

  test('shares one fetch, and tries again after a failure', async () => {
    const digest = await sha256Hex(source)
    const fetch = serve(503, source)
    const url = 'https://office.example/a.js'
    await expect(compileKernelModule(url, digest)).rejects.toThrow(`fetch failed: 503 (${url})`)
    const first = compileKernelModule(url, digest)
    // The second call comes before the first has settled and must get the very same promise, not
    // merely an equal module.
    expect(compileKernelModule(url, digest)).toBe(first)
    expect((await first).digest).toBe(digest)
    // One fetch for the 503 and one for the two calls that share a promise; a failure that stayed
    // cached would leave the count at 1.
    expect(fetch).toHaveBeenCalledTimes(2)
  })

  test.each([
    ['a line that broke', false, 'offline'],
    ['a server that is gone', true, undefined],
  ])('says of %s what it was', async (_, onLine, code) => {
    // Fetch rejects with the same TypeError in both cases, so only onLine can tell them apart:
    // false gives the code offline, true gives none.
    vi.stubGlobal('navigator', { onLine })
    vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('Failed to fetch')))
    const compiled = compileKernelModule(`https://office.example/${code}.js`, await sha256Hex(source), compiler)
    await expect(compiled).rejects.toMatchObject({ name: 'KernelFetchError', status: 0, code })
  })

  test('asks past a stale cache before it refuses', async () => {
    // The first answer has the wrong digest and the second the right one, so compiling succeeds
    // only if it fetches again after a mismatch.
    const fetch = serve(encode('last release'), source)
    await compileKernelModule('https://office.example/b.js', await sha256Hex(source), compiler)
    expect(fetch.mock.lastCall![1]).toEqual({ cache: 'reload' })
  })

  test('fetches nothing for a digest that none can have', async () => {
    const fetch = serve(source)
    // ABC can't be the hex form of a SHA-256 digest, which has 64 digits, so it is refused before
    // any request.
    await expect(compileKernelModule('https://office.example/c.js', 'ABC')).rejects.toThrow('SHA-256 mismatch')
    expect(fetch).not.toHaveBeenCalled()
  })

  test('keeps the 32 newest modules', async () => {
    const digest = await sha256Hex(source)
    const fetch = serve(source)
    // Modules are kept per compiler object, so a new one starts with nothing and the counts below
    // are exact.
    const own = { compile: async (module: never) => module }
    // Indexes 0 to 32 make 33 modules, one more than is kept, so the last pushes out index 0.
    // Index 32 then needs no fetch and the count stays 33, while index 0 is fetched again and
    // makes it 34.
    for (let index = 0; index <= 32; index++) await compileKernelModule(`https://office.example/${index}`, digest, own)
    await compileKernelModule('https://office.example/32', digest, own)
    expect(fetch).toHaveBeenCalledTimes(33)
    await compileKernelModule('https://office.example/0', digest, own)
    expect(fetch).toHaveBeenCalledTimes(34)
  })
})
