/*
 * Builds a small page with a fixture kernel into a temporary folder, then imports the built entry
 * in Node to watch its loading. The digest written into the entry must be that of the emitted
 * kernel. A file swapped after the build must be refused, while a sound one still answers.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { build } from 'vite'
import { expect, test } from 'vitest'
import { kernels } from './kernels'

const source = (path: string) => fileURLToPath(new URL(`../src/${path}`, import.meta.url))

test('a build ships the kernels beside its scripts, which accept exactly those files', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'vornhall-kernels-'))
  try {
    // The strict entry signature keeps the entry's exports, which the import further down needs.
    await build({
      configFile: false,
      logLevel: 'error',
      resolve: { alias: { '@': source('') } },
      plugins: [kernels({ entries: { 'echo-kernel': source('core/kernels/echo.fixture.ts') } })],
      build: {
        outDir: folder,
        modulePreload: false,
        rolldownOptions: {
          input: source('core/kernels/loading.fixture.ts'),
          preserveEntrySignatures: 'strict',
          output: { entryFileNames: 'assets/entry.js' },
        },
      },
    })
    // Read before the overwrite, because the digest in the entry belongs to these bytes. Only the
    // plain name is replaced; the copy with the digest in its name stays as built.
    const kernel = await readFile(join(folder, 'assets/echo-kernel.js'))
    // The next release is put in the same place while the page is open.
    await writeFile(join(folder, 'assets/echo-kernel.js'), 'export {}')
    const entry = join(folder, 'assets/entry.js')
    expect(await readFile(entry, 'utf8')).toContain(createHash('sha256').update(kernel).digest('hex'))
    const { loadSoundAndChangedKernel } = await import(/* @vite-ignore */ pathToFileURL(entry).href)
    expect(await loadSoundAndChangedKernel()).toEqual({
      answer: { value: 'sound' },
      refusal: expect.stringContaining('SHA-256 mismatch'),
    })
  } finally {
    await rm(folder, { recursive: true })
  }
})
