/*
 * Runs the download against a stubbed global `fetch` and checks the progress reports, the
 * resulting blob and the errors. `serve` answers with a real `Response` over a stream, so chunks
 * are read as from a network. The failing cases stub `fetch` directly.
 */
import { afterEach, expect, it, test, vi } from 'vitest'
import { downloadToBlob, type DownloadOptions } from './download'

// Without this, a stubbed `fetch` would leak into the next test.
afterEach(() => vi.unstubAllGlobals())

/** A server that sends these chunks, and announces a length. */
function serve(chunks: readonly string[], length?: number): void {
  const body = new ReadableStream({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(new TextEncoder().encode(chunk))
      controller.close()
    },
  })
  const headers = { 'content-type': 'text/plain', ...(length === undefined ? {} : { 'content-length': `${length}` }) }
  vi.stubGlobal('fetch', () => Promise.resolve(new Response(body, { headers })))
}

// In the second case 2 of 2 bytes keep the total, while 3 are more than announced and drop it. The
// empty chunk in the first case gives no report. A limit of 2 below a total of 3 leaves one report
// at the end.
test.each<[string, readonly string[], number | undefined, DownloadOptions, unknown]>([
  [
    'chunk by chunk',
    ['ab', '', 'c'],
    3,
    {},
    [
      { loaded: 2, total: 3 },
      { loaded: 3, total: 3 },
    ],
  ],
  ['more than announced', ['ab', 'c'], 2, {}, [{ loaded: 2, total: 2 }, { loaded: 3 }]],
  ['of unknown length', ['ab'], undefined, {}, [{ loaded: 2 }]],
  ['in one piece above the limit', ['ab', 'c'], 3, { progressBufferLimitBytes: 2 }, [{ loaded: 3, total: 3 }]],
])('reports a download %s', async (_, chunks, length, options, expected) => {
  serve(chunks, length)
  const reports: unknown[] = []
  const blob = await downloadToBlob('https://a.example/b', { ...options, onProgress: (report) => reports.push(report) })
  expect(reports).toEqual(expected)
  expect([await blob.text(), blob.type]).toEqual([chunks.join(''), 'text/plain'])
})

it('names the address of a failed download, and passes an abort on', async () => {
  vi.stubGlobal('fetch', () => Promise.resolve(new Response('', { status: 404, statusText: 'Not Found' })))
  await expect(downloadToBlob('u')).rejects.toThrow('Failed to download "u": 404 Not Found')
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('offline')))
  await expect(downloadToBlob('u')).rejects.toThrow('Failed to download "u": offline')
  const signal = AbortSignal.abort()
  vi.stubGlobal('fetch', () => Promise.reject(signal.reason as Error))
  // `toBe` asks for the very same object: an abort must not be wrapped in a new error as the
  // offline case is.
  await expect(downloadToBlob('u', { signal })).rejects.toBe(signal.reason)
})
