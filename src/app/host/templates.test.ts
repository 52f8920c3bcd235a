/*
 * Tests the catalog reader and the download against a stubbed `fetch`, so nothing goes over the
 * network. `serve` answers with a given catalog and returns a `list` call bound to it, together
 * with the stub, whose calls show whether the catalog was kept or fetched again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { downloadTemplate, listTemplates } from './templates'

afterEach(() => void vi.unstubAllGlobals())

let catalogs = 0
/** Each catalog has an address of its own, because addresses are fetched once. */
function serve(templates: unknown, status = 200) {
  const endpoint = `https://catalog.example/${++catalogs}/index.json`
  const fetch = vi.fn(async () => Response.json({ templates }, { status }))
  vi.stubGlobal('fetch', fetch)
  // The format is written with a space, a dot and capitals on purpose: listing has to reduce it to
  // `pptx`.
  const list = () => listTemplates({ endpoint, formats: ['pptx'] }, { format: ' .PPTX', locale: 'zh-CN' })
  return { fetch, list }
}

test('templates are read with the texts and files of the language', async () => {
  // Only the first two entries can be listed. The others have a format that isn't offered, an
  // address that can't be parsed, no id, or aren't objects.
  const { fetch, list } = serve([
    { id: 'a', format: 'PPTX', name: { fr: 'Bonjour' }, files: { en: { url: 'a.pptx', sha256: 'AB' } } },
    { id: 'b', format: 'pptx', name: { en: 'B', zh: '乙' }, file: '/b.pptx', preview: 'b.png' },
    { id: 'c', format: 'docx', file: 'c.docx' },
    { id: 'd', format: 'pptx', file: 'http://[' },
    { format: 'pptx', file: 'e.pptx' },
    null,
    'f.pptx',
  ])
  const [first, second, ...others] = await list()
  // With neither zh-CN, zh nor en among the names, the first one there is taken, here the French.
  expect(first).toMatchObject({ name: 'Bonjour', sha256: 'ab', fileUrl: expect.stringMatching(/\/a\.pptx$/) })
  expect(second).toMatchObject({ name: '乙', fileUrl: 'https://catalog.example/b.pptx' })
  expect(others).toEqual([])
  await list()
  expect(fetch).toHaveBeenCalledOnce()
})

test('a catalog that failed is fetched again', async () => {
  const { fetch, list } = serve([], 503)
  await expect(list()).rejects.toThrow('The template catalog answered 503.')
  await expect(list()).rejects.toThrow()
  expect(fetch).toHaveBeenCalledTimes(2)
})

test('a template must be what its catalog publishes', async () => {
  vi.stubGlobal('fetch', async () => new Response('abc'))
  const template = { id: 'a', format: 'pptx', name: 'A', description: '', category: '', fileUrl: 'https://x/a' }
  // The SHA-256 of the three bytes `abc`.
  const digest = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad'
  expect(await downloadTemplate({ ...template, sha256: digest })).toHaveLength(3)
  // Replaces only the first letter, which is enough to make the digest differ.
  const wrong = downloadTemplate({ ...template, sha256: digest.replace('b', 'c') })
  await expect(wrong).rejects.toThrow('A did not match its published checksum.')
  vi.stubGlobal('fetch', async () => new Response(''))
  await expect(downloadTemplate(template)).rejects.toThrow('A came back empty.')
})
